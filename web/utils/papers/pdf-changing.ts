// Changes PDF files: takes pages out, and puts files and pictures together.
import type { PDFDocument, PDFFont } from '@cantoo/pdf-lib'
import { asText, type Face, serifFont } from './pdf'
import { type Bytes, bytesOf, drawPage, openPdf } from './pdf-reading'

/** Opens a file for changes. The pages of a protected one become pictures: copied, they would be empty. */
export async function editPdf(file: Bytes): Promise<PDFDocument> {
  const { PDFDocument } = await import('@cantoo/pdf-lib')
  const bytes = await bytesOf(file)
  const document = await PDFDocument.load(bytes, { ignoreEncryption: true, updateMetadata: false })
  if (!document.isEncrypted) return document
  const readable = await openPdf(bytes)
  try {
    const copy = await PDFDocument.create()
    for (let number = 1; number <= readable.numPages; number++) {
      const source = await readable.getPage(number)
      const { width, height } = source.getViewport({ scale: 1 })
      const picture = await copy.embedJpg((await drawPage(source, 2)).toDataURL('image/jpeg', 0.85))
      copy.addPage([width, height]).drawImage(picture, { width, height })
    }
    return copy
  } finally {
    await readable.destroy()
  }
}

export const savePdf = async (document: PDFDocument) => (await document.save()) as Uint8Array<ArrayBuffer>

/** Our font in a file that is being changed; only the letters that are used come in. */
export async function embedSerif(document: PDFDocument, face: Face = 'normal'): Promise<PDFFont> {
  const [{ default: fontkit }, font] = await Promise.all([import('@cantoo/fontkit'), serifFont(face)])
  document.registerFontkit(fontkit)
  return document.embedFont(font, { subset: true })
}

/** Some pages, counted from 0, as a file of their own. */
export async function takePages(source: PDFDocument, pages: readonly number[]) {
  const { PDFDocument } = await import('@cantoo/pdf-lib')
  const part = await PDFDocument.create()
  for (const page of await part.copyPages(source, [...pages])) part.addPage(page)
  return savePdf(part)
}

export interface MergedFile {
  name: string
  /** Reads it when its turn has come. */
  content: () => Promise<Blob>
}

/**
 * PDF files and pictures, in their order, as one PDF. What cannot be read is left out and named in `failed`; without any
 * page `document` is empty.
 */
export async function mergeFiles(files: readonly MergedFile[], turn?: (number: number, count: number) => void) {
  const { PDFDocument } = await import('@cantoo/pdf-lib')
  const document = await PDFDocument.create()
  const failed: string[] = []
  for (const [at, { name, content }] of files.entries()) {
    turn?.(at + 1, files.length)
    try {
      await append(document, await content(), name)
    } catch (error) {
      console.error('[pdf]', name, error)
      failed.push(name)
    }
  }
  return { document, failed }
}

const A4 = [595.28, 841.89] as const
const MARGIN = 28.35

async function append(document: PDFDocument, file: Blob, name: string) {
  const bytes = await bytesOf(file)
  if (asText(bytes.subarray(0, 5)) === '%PDF-' || file.type.includes('pdf') || /\.pdf$/i.test(name)) {
    const source = await editPdf(bytes)
    for (const page of await document.copyPages(source, source.getPageIndices())) document.addPage(page)
    return
  }
  const png = bytes[0] === 0x89 && bytes[1] === 0x50
  const upright = bytes[0] === 0xff && bytes[1] === 0xd8 && jpegTurn(bytes) === 1
  const picture = png
    ? await document.embedPng(bytes)
    : await document.embedJpg(upright ? bytes : await redrawn(new Blob([bytes], { type: file.type })))
  const scale = Math.min((A4[0] - 2 * MARGIN) / picture.width, (A4[1] - 2 * MARGIN) / picture.height, 1)
  const [width, height] = [picture.width * scale, picture.height * scale]
  const page = document.addPage([...A4])
  page.drawImage(picture, { x: (A4[0] - width) / 2, y: A4[1] - MARGIN - height, width, height })
}

async function redrawn(picture: Blob) {
  const { shrinkPicture } = await import('#utils/offline/evidence')
  return (await shrinkPicture(picture, { longest: Infinity, quality: 0.9 })).arrayBuffer()
}

/** How a phone held the camera: 1 is upright. A PDF shows the photo as it was stored, so others are drawn anew. */
export function jpegTurn(bytes: Uint8Array): number {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  for (let at = 2; at + 10 < view.byteLength && view.getUint8(at) === 0xff; at += 2 + view.getUint16(at + 2)) {
    if (view.getUint16(at) !== 0xffe1 || view.getUint32(at + 4) !== 0x45786966) continue // "Exif"
    const head = at + 10
    if (head + 8 > view.byteLength) break
    const little = view.getUint16(head) === 0x4949
    const list = head + view.getUint32(head + 4, little)
    if (list + 2 > view.byteLength) break
    for (let entry = list + 2, left = view.getUint16(list, little); left > 0; left--, entry += 12) {
      if (entry + 10 > view.byteLength) break
      if (view.getUint16(entry, little) === 0x0112) return view.getUint16(entry + 8, little)
    }
  }
  return 1
}
