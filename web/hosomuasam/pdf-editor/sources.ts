// Files that are opened become pages; so do photos and blank sheets.
import { showToast } from '#components/toast'
import { editPdf, savePdf } from '#utils/papers/pdf-changing'
import { openPdf } from '#utils/papers/pdf-reading'
import { keepForUndo, idMoi, editor } from './state'

/** PDF library and renderer; said in the person's words when one of them cannot be fetched. */
export async function taiThuVien() {
  try {
    await Promise.all([import('@cantoo/pdf-lib'), import('pdfjs-dist/legacy/build/pdf.mjs')])
  } catch (cause) {
    throw new Error('không tải được thư viện PDF — kiểm tra mạng', { cause })
  }
}

/**
 * Adds the document only, not its pages to `editor.pages`; the caller does that with the index
 * returned. Pages and undo steps refer to sources by this index, so entries must not move while
 * they are in use.
 */
async function addSource(name: string, bytes: Uint8Array) {
  const document = await openPdf(bytes)
  // The renderer counts pages from 1, `pageOfSource` from 0.
  const pages = await Promise.all(Array.from({ length: document.numPages }, (_, at) => document.getPage(at + 1)))
  editor.sources.push({ name, bytes, document, pages })
  return editor.sources.length - 1
}

/** A picture as PNG at its own size; `change` may work on its points. */
export async function toPng(picture: Blob, change?: (pixels: Uint8ClampedArray) => void) {
  const address = URL.createObjectURL(picture)
  try {
    const image = new Image()
    image.src = address
    await image.decode()
    const canvas = document.createElement('canvas')
    canvas.width = image.naturalWidth
    canvas.height = image.naturalHeight
    const context = canvas.getContext('2d')!
    context.drawImage(image, 0, 0)
    if (change) {
      const points = context.getImageData(0, 0, canvas.width, canvas.height)
      // `change` has to alter the array in place; what it returns is ignored.
      change(points.data)
      context.putImageData(points, 0, 0)
    }
    return { src: canvas.toDataURL('image/png'), width: canvas.width, height: canvas.height }
  } finally {
    // Also after a failed decode, or the browser would hold the picture's memory until the page is
    // left.
    URL.revokeObjectURL(address)
  }
}

/**
 * Both sides together, in points: 24 on each.
 */
const MARGIN = 48

/** One A4 page that lies as the picture does. */
async function pdfOfPicture(picture: Blob) {
  const { PDFDocument } = await import('@cantoo/pdf-lib')
  const image = await toPng(picture)
  const pdf = await PDFDocument.create()
  const [width, height] = image.width > image.height ? [842, 595] : [595, 842]
  // Shrinks to fit but never enlarges, one pixel being at most one point. A 3000 × 2000 photo lies
  // on 842 × 595: the smaller of 794 / 3000 and 547 / 2000 is 0.265, so it is drawn about 794 ×
  // 529.
  const scale = Math.min((width - MARGIN) / image.width, (height - MARGIN) / image.height, 1)
  const [w, h] = [image.width * scale, image.height * scale]
  pdf
    .addPage([width, height])
    .drawImage(await pdf.embedPng(image.src), { x: (width - w) / 2, y: (height - h) / 2, width: w, height: h })
  return savePdf(pdf)
}

export async function trangTrang() {
  const { PDFDocument } = await import('@cantoo/pdf-lib')
  const pdf = await PDFDocument.create()
  pdf.addPage([595.28, 841.89])
  return addSource('Trang trắng', await savePdf(pdf))
}

/**
 * The name counts too, since a browser may leave `type` empty.
 */
const isPdf = ({ type, name }: File) => type.endsWith('pdf') || /\.pdf$/i.test(name)

async function bytesOf(file: File) {
  if (!isPdf(file)) return pdfOfPicture(file)
  const { PDFDocument } = await import('@cantoo/pdf-lib')
  const bytes = new Uint8Array(await file.arrayBuffer())
  try {
    // Loaded only as a test, the result is dropped: a protected file throws here and takes the way
    // below, any other failure goes on to `themFile`.
    await PDFDocument.load(bytes, { updateMetadata: false })
    return bytes
  } catch (error) {
    if (!/encrypt/i.test(String(error))) throw error
    // Copied, its pages would be empty: they go on as pictures.
    const readable = await savePdf(await editPdf(bytes))
    showToast(`"${file.name}" có khoá bảo vệ — vẫn mở, nhưng file lưu ra có thể không đúng`, 'warning')
    return readable
  }
}

/** Whoever calls it draws the editor anew. */
export async function themFile(files: readonly File[]) {
  // Remembered to notice, after the waiting, that the editor was closed or opened anew; the source
  // just added is then taken back and the remaining files are left alone.
  const { overlay } = editor
  let first = true
  for (const file of files) {
    if (!isPdf(file) && !file.type.startsWith('image/')) {
      showToast(`Bỏ qua "${file.name}" — chỉ nhận PDF hoặc ảnh`, 'error')
      continue
    }
    try {
      const source = await addSource(file.name, await bytesOf(file))
      if (editor.overlay !== overlay) return void editor.sources.pop()?.document.destroy() // closed meanwhile
      // Once per call, before the first page is added: one undo takes back all the files, and a
      // call in which every file fails leaves no step.
      if (first) keepForUndo()
      first = false
      for (const pageOfSource of editor.sources[source]!.pages.keys())
        editor.pages.push({ id: idMoi(), source, pageOfSource, rotation: 0, annotations: [], isTicked: false })
      // The first document gives the name, later ones only while the default still stands. Just
      // the last ending goes: `a.b.pdf` becomes `a.b`.
      if (source === 0 || editor.fileName === 'tai-lieu')
        editor.fileName = file.name.replace(/\.[^.]*$/, '') || 'tai-lieu'
    } catch (error) {
      console.error(error)
      const why = /password/i.test(String(error)) ? 'file đặt mật khẩu mở' : (error as Error).message
      showToast(`Không mở được "${file.name}": ${why}`, 'error')
    }
  }
}
