// The new PDF: its pages copied from their documents, with what was placed on them.
import type { PDFDocument, PDFFont } from 'pdf-lib'
import { toast } from '#hosomuasam/messages'
import { embedSerif, savePdf } from '#utils/pdf'
import { saveFile } from '#utils/save-file'
import { fileName } from '#utils/text'
import { type ChuThich, diemXoay, DO_MO_TO_SANG, dongChu, MAU_TO_SANG } from './core/annotations'
import { khungNhin, T, type Trang } from './state'

export async function taoPdf(pages: readonly Trang[]): Promise<Uint8Array<ArrayBuffer>> {
  const { degrees, LineCapStyle, PDFDocument, rgb } = await import('pdf-lib')
  const ra = await PDFDocument.create()
  const color = (mau: string) => {
    const part = (at: number) => parseInt(mau.slice(at, at + 2), 16) / 255
    return rgb(part(1), part(3), part(5))
  }
  const written = pages.some(({ chu }) => chu.some(({ loai }) => loai === 'chu'))
  const fonts: PDFFont[] = written ? [await embedSerif(ra), await embedSerif(ra, 'bold')] : []
  const sources = new Map<number, PDFDocument>()

  for (const page of pages) {
    const { bytes } = T.nguon[page.nguon]!
    const source = sources.get(page.nguon) ?? (await PDFDocument.load(bytes, { updateMetadata: false }))
    sources.set(page.nguon, source)
    const [copy] = await ra.copyPages(source, [page.so])
    ra.addPage(copy!)
    const view = khungNhin(page)
    copy!.setRotation(degrees(view.rotation))
    const at = (x: number, y: number) => {
      const [left, top] = view.convertToPdfPoint(x, y) as [number, number]
      return { x: left, y: top }
    }
    for (const one of page.chu) await draw(one)

    async function draw(one: ChuThich) {
      if (one.loai === 've') {
        for (const [n, point] of one.diem.entries())
          if (n)
            copy!.drawLine({
              start: at(...one.diem[n - 1]!),
              end: at(...point),
              thickness: one.day,
              color: color(one.mau),
              lineCap: LineCapStyle.Round,
            })
      } else if (one.loai === 'chu') {
        const look = { size: one.co, font: fonts[one.dam ? 1 : 0]!, color: color(one.mau) }
        const rotate = degrees(view.rotation - (one.goc ?? 0))
        for (const [n, line] of one.noi.normalize('NFC').replaceAll('\t', '  ').split('\n').entries())
          if (line) copy!.drawText(line, { ...look, ...at(...diemXoay(one, 0, one.co * dongChu(n))), rotate })
      } else if (one.loai === 'anh') {
        const rotate = degrees(view.rotation - (one.goc ?? 0))
        const place = at(...diemXoay(one, 0, one.h))
        copy!.drawImage(await ra.embedPng(one.src), { ...place, width: one.w, height: one.h, rotate })
      } else {
        const [a, b] = [at(one.x, one.y), at(one.x + one.w, one.y + one.h)]
        const place = {
          x: Math.min(a.x, b.x),
          y: Math.min(a.y, b.y),
          width: Math.abs(a.x - b.x),
          height: Math.abs(a.y - b.y),
        }
        if (one.loai === 'khung') copy!.drawRectangle({ ...place, borderColor: color(one.mau), borderWidth: one.day })
        else if (one.loai === 'che') copy!.drawRectangle({ ...place, color: rgb(1, 1, 1) })
        else copy!.drawRectangle({ ...place, color: color(MAU_TO_SANG), opacity: DO_MO_TO_SANG })
      }
    }
  }
  return savePdf(ra)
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
      const file = await showSaveFilePicker.call(window, { suggestedName: fileName(name), types })
      const writable = await file.createWritable()
      await writable.write(bytes)
      await writable.close()
      toast(`Đã lưu ${file.name}`)
      return true
    } catch (error) {
      if ((error as Error).name === 'AbortError') return false
      console.warn('[pdf]', error) // some browsers have the dialog, but not here
    }
  saveFile(name, bytes, 'application/pdf')
  toast(`Đã tải về ${name}`)
  return true
}
