// Where a signature goes: within the box that the sheet keeps for it.
import type { SignatureBox } from '#records/supervision-minutes'
import type { PdfBox } from '#utils/papers/pdf'

const points = (mm: number) => Math.round(((mm * 72) / 25.4) * 100) / 100
const A4_HEIGHT = 841.89

/** 1 mm inside the box, centred, at least 10 × 6 mm and not wider than 3.5 times its height. */
export function signatureBox({ page, x, y, width, height }: PdfBox): SignatureBox {
  const high = Math.max(6, height - 2)
  const wide = Math.max(10, Math.min(width - 2, 3.5 * high))
  return {
    pageNumber: page,
    isPtBased: true,
    x: points(x + (width - wide) / 2),
    y: points(y + (height - high) / 2),
    widthPt: points(wide),
    heightPt: points(high),
    pageHeightPt: A4_HEIGHT,
  }
}
