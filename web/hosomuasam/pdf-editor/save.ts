// The new PDF: its pages copied from their documents, with what was placed on them.
import type { PDFDocument, PDFFont, PDFImage, PDFPage } from '@cantoo/pdf-lib'
import { showToast } from '#components/toast'
import { embedSerif, savePdf } from '#utils/papers/pdf-changing'
import { saveFile } from '#utils/papers/save-file'
import { fileName } from '#utils/text'
import { type Annotation, turnedPoint, HIGHLIGHT_OPACITY, baselineOf, HIGHLIGHT_COLOUR } from './core/annotations'
import { displayedFrame, editor, type EditedPage } from './state'

/**
 * A copy of each page, by its place. Those of a document are copied together, or each would bring the document's fonts and
 * pictures along; only a page that comes again is copied by itself: what is drawn on one would stand on the other.
 */
async function copyPages(output: PDFDocument, pages: readonly EditedPage[]) {
  const { PDFDocument } = await import('@cantoo/pdf-lib')
  const copies: PDFPage[] = []
  // Documents may be taken in any order, since each copy is stored by its place in `pages`.
  for (const sourceNo of new Set(pages.map((page) => page.source))) {
    const source = await PDFDocument.load(editor.sources[sourceNo]!.bytes, { updateMetadata: false })
    let left = [...pages.keys()].filter((at) => pages[at]!.source === sourceNo)
    while (left.length) {
      // For a page that comes again the Map keeps the last place only; the others wait for the
      // next round. With source pages 1, 0, 1, 1 the first round fills places 3 and 1, the second
      // place 2, the third place 0. Each round fills at least one place, so the loop ends.
      const places = new Map(left.map((at) => [pages[at]!.pageOfSource, at]))
      const copied = await output.copyPages(source, [...places.keys()])
      for (const [n, at] of [...places.values()].entries()) copies[at] = copied[n]!
      left = left.filter((at) => !copies[at])
    }
  }
  return copies
}

export async function buildPdf(pages: readonly EditedPage[]): Promise<Uint8Array<ArrayBuffer>> {
  const { degrees, LineCapStyle, PDFDocument, rgb } = await import('@cantoo/pdf-lib')
  const output = await PDFDocument.create()
  // Needs the long form `#rrggbb`: `#ff0000` gives 1, 0, 0.
  const color = (colour: string) => {
    const part = (at: number) => parseInt(colour.slice(at, at + 2), 16) / 255
    return rgb(part(1), part(3), part(5))
  }
  // Fonts are embedded only when some page has text; the order, regular then bold, is what `draw`
  // counts on.
  const written = pages.some(({ annotations }) => annotations.some(({ kind }) => kind === 'text'))
  const fonts: PDFFont[] = written ? [await embedSerif(output), await embedSerif(output, 'bold')] : []
  // By source string, so a signature placed on many pages is embedded once.
  const pictures = new Map<string, PDFImage>()
  const copies = await copyPages(output, pages)

  for (const [n, page] of pages.entries()) {
    const copy = copies[n]!
    output.addPage(copy)
    const view = displayedFrame(page)
    // The frame's rotation already includes the page's own, so it replaces that one and is not
    // added to it.
    copy.setRotation(degrees(view.rotation))
    // Annotations count from the top left of the page as displayed, PDF from the bottom left of
    // the unturned paper. On a 600 × 800 page (50, 142) becomes (50, 658); with the page turned by
    // 90 it becomes (142, 50).
    const at = (x: number, y: number) => {
      const [left, top] = view.convertToPdfPoint(x, y) as [number, number]
      return { x: left, y: top }
    }
    // One after the other, as later annotations lie on top: text typed over a cover must be drawn
    // after it.
    for (const one of page.annotations) await draw(one)

    async function draw(one: Annotation) {
      if (one.kind === 'pen') {
        // The first point has no predecessor and only starts the stroke; round caps close the
        // joints between the separate lines.
        for (const [n, point] of one.points.entries())
          if (n)
            copy.drawLine({
              start: at(...one.points[n - 1]!),
              end: at(...point),
              thickness: one.lineWidth,
              color: color(one.colour),
              lineCap: LineCapStyle.Round,
            })
      } else if (one.kind === 'text') {
        const look = { size: one.fontSize, font: fonts[one.isBold ? 1 : 0]!, color: color(one.colour) }
        // PDF turns counter-clockwise, the page and the annotation's angle clockwise. Adding the
        // page's rotation keeps the text upright for the reader; subtracting the angle tilts it as
        // placed.
        const rotate = degrees(view.rotation - (one.angle ?? 0))
        // Empty lines are skipped but still counted in `n`, so the lines below keep their height.
        for (const [n, line] of one.text.normalize('NFC').replaceAll('\t', '  ').split('\n').entries())
          if (line)
            copy.drawText(line, { ...look, ...at(...turnedPoint(one, 0, one.fontSize * baselineOf(n))), rotate })
      } else if (one.kind === 'picture') {
        const rotate = degrees(view.rotation - (one.angle ?? 0))
        // `drawImage` places and turns a picture by its lower left corner, hence the point at full
        // height `one.h`.
        const place = at(...turnedPoint(one, 0, one.h))
        const picture = pictures.get(one.src) ?? (await output.embedPng(one.src))
        pictures.set(one.src, picture)
        copy.drawImage(picture, { ...place, width: one.w, height: one.h, rotate })
      } else {
        // On a turned page the two corners swap roles, so the smaller values and the distances are
        // taken. With the page at 90, x 50, y 100, w 200, h 30 becomes a box at (100, 50), 30 wide
        // and 200 high.
        const [a, b] = [at(one.x, one.y), at(one.x + one.w, one.y + one.h)]
        const place = {
          x: Math.min(a.x, b.x),
          y: Math.min(a.y, b.y),
          width: Math.abs(a.x - b.x),
          height: Math.abs(a.y - b.y),
        }
        if (one.kind === 'frame')
          copy.drawRectangle({ ...place, borderColor: color(one.colour), borderWidth: one.lineWidth })
        else if (one.kind === 'cover') copy.drawRectangle({ ...place, color: rgb(1, 1, 1) })
        else copy.drawRectangle({ ...place, color: color(HIGHLIGHT_COLOUR), opacity: HIGHLIGHT_OPACITY })
      }
    }
  }
  return savePdf(output)
}

interface SaveDialog {
  showSaveFilePicker?: (options: object) => Promise<{
    name: string
    createWritable: () => Promise<{ write: (content: BlobPart) => Promise<void>; close: () => Promise<void> }>
  }>
}

/** False when the person left the browser's dialog. */
export async function taiVe(bytes: Uint8Array<ArrayBuffer>, name: string): Promise<boolean> {
  const { showSaveFilePicker } = window as SaveDialog
  if (showSaveFilePicker)
    try {
      const types = [{ description: 'PDF', accept: { 'application/pdf': ['.pdf'] } }]
      // Taken off `window`, the function has lost its `this`; the browser refuses it without
      // `call`.
      const file = await showSaveFilePicker.call(window, { suggestedName: fileName(name), types })
      const writable = await file.createWritable()
      await writable.write(bytes)
      // The browser puts the content in place only on `close`, so the message has to wait for it.
      await writable.close()
      showToast(`Đã lưu ${file.name}`, 'info')
      return true
    } catch (error) {
      if ((error as Error).name === 'AbortError') return false
      console.warn('[pdf]', error) // some browsers have the dialog, but not here
    }
  // Reached when the browser has no dialog, and also when the dialog or the writing failed.
  saveFile(name, bytes, 'application/pdf')
  showToast(`Đã tải về ${name}`, 'info')
  return true
}
