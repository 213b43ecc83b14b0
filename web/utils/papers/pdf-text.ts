// The text of a PDF page from its pieces. Many files keep each accented letter as a piece of its own: joined by blanks,
// words would fall apart and no search would find them.
import { publish } from '#utils/modules'
import { typedText } from '#utils/text'

/** As the PDF reader gives them, in reading order; entries without a text are marks. */
export interface TextPiece {
  str?: string
  /** Scale, skew and place; the last two are where the baseline begins. */
  transform?: readonly number[]
  width?: number
  height?: number
  hasEOL?: boolean
}

export function pdfItemsToText(items?: readonly TextPiece[] | null): string {
  let text = ''
  let before: { x: number; y: number; width: number; size: number } | undefined
  const endLine = () => {
    if (!text.endsWith('\n')) text += '\n'
  }
  for (const { str, transform = [1, 0, 0, 1, 0, 0], width = 0, height = 0, hasEOL } of items ?? []) {
    if (typeof str !== 'string') continue
    const [, , , scale = 0, x = 0, y = 0] = transform
    const size = Math.abs(scale) || Math.abs(height) || 10
    if (str) {
      if (before && Math.abs(y - before.y) > 0.5 * Math.max(size, before.size)) endLine()
      else if (before) {
        const gap = x - (before.x + before.width)
        if (gap > 0.15 * Math.min(size, before.size) && !/\s$/.test(text) && !/^\s/.test(str)) text += ' '
      }
      text += str
      before = { x, y, width, size }
    }
    if (hasEOL) {
      endLine()
      before = undefined
    }
  }
  return typedText(text)
}

publish({ pdfItemsToText })
