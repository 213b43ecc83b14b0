// Scanners store pages lying and say how a viewer turns them. The signing service draws by the stored page: boxes and
// pictures are turned back for it, so that signatures stand upright where people placed them.
import type { SignatureImage } from '#utils/papers/signing'
import type { SignContext } from './context'
import type { SignBox } from './core/sign-box'

/** `turn`: clockwise, as the viewer shows the page; `page`: as shown. */
export function onStoredPage(
  box: Pick<SignBox, 'x' | 'y' | 'widthPt' | 'heightPt'>,
  turn: number,
  page: { width: number; height: number },
) {
  const { x, y, widthPt, heightPt } = box
  const lying = { widthPt: heightPt, heightPt: widthPt, pageHeightPt: page.width }
  if (turn === 90) return { ...lying, x: y, y: page.width - x - widthPt }
  if (turn === 180)
    return { ...box, x: page.width - x - widthPt, y: page.height - y - heightPt, pageHeightPt: page.height }
  if (turn === 270) return { ...lying, x: page.height - y - heightPt, y: x }
  return { ...box, pageHeightPt: page.height }
}

/** The picture turned back by as much as the viewer turns the page. */
async function turnedBack(imageBase64: string, turn: number) {
  const image = new Image()
  image.src = `data:image/png;base64,${imageBase64}`
  await image.decode()
  const { naturalWidth: width, naturalHeight: height } = image
  const canvas = document.createElement('canvas')
  ;[canvas.width, canvas.height] = turn === 180 ? [width, height] : [height, width]
  const pen = canvas.getContext('2d')!
  pen.translate(canvas.width / 2, canvas.height / 2)
  pen.rotate((-turn * Math.PI) / 180)
  pen.drawImage(image, -width / 2, -height / 2)
  return canvas.toDataURL('image/png').replace(/^data:[^,]*,/, '')
}

/** The placed boxes as the service takes them. */
export async function signatureImages({ pdfDoc, signatures }: SignContext, imageBase64: string) {
  const pictures = new Map<number, string>([[0, imageBase64]])
  const images: SignatureImage[] = []
  for (const { pageNumber, x, y, widthPt, heightPt } of signatures) {
    const page = await pdfDoc.getPage(pageNumber)
    const turn = ((page.rotate % 360) + 360) % 360
    if (!pictures.has(turn)) pictures.set(turn, await turnedBack(imageBase64, turn))
    const place = onStoredPage({ x, y, widthPt, heightPt }, turn, page.getViewport({ scale: 1 }))
    images.push({ type: 'signature', pageNumber, ...place, isPtBased: true, imageBase64: pictures.get(turn)! })
  }
  return images
}
