// Reads PDF files: their texts, and pictures of their pages.
import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist'
import { download } from '#utils/server/download'
import { fillsGaps, wordsOf } from './pdf-letters'
import { pdfItemsToText, type TextPiece } from './pdf-text'

export type Bytes = Blob | ArrayBuffer | Uint8Array

/** Always a copy: the reader takes what it gets away from the page. */
export const bytesOf = async (file: Bytes) =>
  new Uint8Array(file instanceof Blob ? await file.arrayBuffer() : file instanceof Uint8Array ? file : file.slice(0))

/** Opens a file to read and draw its pages; `destroy()` frees its memory. */
export async function openPdf(file: Bytes): Promise<PDFDocumentProxy> {
  const data = await bytesOf(file)
  const { getDocument, GlobalWorkerOptions } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  if (!GlobalWorkerOptions.workerSrc) {
    const worker = new URL('pdfjs-dist/legacy/build/pdf.worker.min.mjs', import.meta.url).href
    // Without a network it fails here, and can be tried again: the reader itself would open nothing more on this page.
    if ('Worker' in globalThis) await download(worker)
    GlobalWorkerOptions.workerSrc = worker
  }
  // Fonts that a file leaves to the reader are none of our errors.
  return getDocument({ data, BinaryDataFactory: ReaderParts, useWorkerFetch: false, verbosity: 0 }).promise
}

/** What only some files need: the pictures of scanners, and the ticks and signs of forms. */
class ReaderParts {
  private readonly parts: Record<string, string> = {
    'jbig2.wasm': new URL('pdfjs-dist/wasm/jbig2.wasm', import.meta.url).href,
    'openjpeg.wasm': new URL('pdfjs-dist/wasm/openjpeg.wasm', import.meta.url).href,
    'qcms_bg.wasm': new URL('pdfjs-dist/wasm/qcms_bg.wasm', import.meta.url).href,
    'FoxitDingbats.pfb': new URL('pdfjs-dist/standard_fonts/FoxitDingbats.pfb', import.meta.url).href,
    'FoxitSymbol.pfb': new URL('pdfjs-dist/standard_fonts/FoxitSymbol.pfb', import.meta.url).href,
  }
  async fetch({ filename }: { filename: string }) {
    const address = this.parts[filename]
    if (!address) throw new Error(`${filename} is missing`)
    return new Uint8Array(await (await download(address)).arrayBuffer())
  }
}

/** The texts of a page with their places, in reading order. */
export async function pagePieces(page: PDFPageProxy): Promise<TextPiece[]> {
  const items = (await page.getTextContent()).items as TextPiece[]
  return fillsGaps(items) ? wordsOf(page) : items
}

/** Signs of a page; a scan has none, or the stamp of the scanner and of a digital signature. */
const FEW_SIGNS = 150
/** Part of the page that the pictures of a scan cover at least. A cover has its logo, and a last page the stamp and a signature. */
const MOST_OF_IT = 0.25
/** Is it a picture of a page, whose text nobody can read here? */
export async function isScan(page: PDFPageProxy, text: string) {
  if (text.replace(/\s/g, '').length > FEW_SIGNS) return false
  const { OPS } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const pictures: number[] = [OPS.paintImageXObject, OPS.paintInlineImageXObject, OPS.paintImageMaskXObject]
  const { fnArray, argsArray } = await page.getOperatorList()
  const outside: number[] = []
  /** Of a picture, which is drawn as a square of one unit. */
  let area = 1
  let covered = 0
  for (const [at, drawn] of fnArray.entries()) {
    const isForm = drawn === OPS.paintFormXObjectBegin
    if (isForm || drawn === OPS.save) outside.push(area)
    if (drawn === OPS.paintFormXObjectEnd || drawn === OPS.restore) area = outside.pop() ?? 1
    const scale = (isForm ? argsArray[at][0] : drawn === OPS.transform && argsArray[at]) as number[] | null | false
    if (scale) area *= Math.abs(scale[0]! * scale[3]! - scale[1]! * scale[2]!)
    if (pictures.includes(drawn)) covered += area
  }
  const [left = 0, bottom = 0, right = 0, top = 0] = page.view
  return covered > (right - left) * (top - bottom) * MOST_OF_IT
}

export const pageText = async (page: PDFPageProxy) => pdfItemsToText(await pagePieces(page))

/** The text of each page; scanned pages have none, and stand in `scans` by their numbers. */
export async function pageTexts(file: Bytes, scans?: number[]): Promise<string[]> {
  const pdf = await openPdf(file)
  try {
    const texts: string[] = []
    for (let number = 1; number <= pdf.numPages; number++) {
      const page = await pdf.getPage(number)
      const text = await pageText(page)
      texts.push(text)
      if (scans && (await isScan(page, text))) scans.push(number)
    }
    return texts
  } finally {
    await pdf.destroy()
  }
}

export async function drawPage(page: PDFPageProxy, scale = 1.5, canvas = document.createElement('canvas')) {
  const viewport = page.getViewport({ scale })
  canvas.width = Math.floor(viewport.width)
  canvas.height = Math.floor(viewport.height)
  await page.render({ canvas, viewport }).promise
  return canvas
}
