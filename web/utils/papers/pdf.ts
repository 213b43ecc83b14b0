// PDF files: written with tables and our serif font, made from the screen, read, put together and stamped.
// Each library is loaded when first needed.
import type { jsPDF, jsPDFOptions } from 'jspdf'
import type { CellHookData, UserOptions } from 'jspdf-autotable'
import type { PDFDocument, PDFFont, PDFPage } from '@cantoo/pdf-lib'
import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist'
import { download } from '#utils/server/download'
import { fillsGaps, wordsOf } from './pdf-letters'
import { pdfItemsToText, type TextPiece } from './pdf-text'

export type Bytes = Blob | ArrayBuffer | Uint8Array

/** Always a copy: the reader takes what it gets away from the page. */
const bytesOf = async (file: Bytes) =>
  new Uint8Array(file instanceof Blob ? await file.arrayBuffer() : file instanceof Uint8Array ? file : file.slice(0))

// ---- the font: Times with all Vietnamese letters

const faces = { normal: '/fonts/times.ttf', bold: '/fonts/timesbd.ttf', italic: '/fonts/timesi.ttf' }
export type Face = keyof typeof faces

/** How a font is read by its address. The server puts its own way here. */
export const fontSource = {
  async read(address: string): Promise<Uint8Array> {
    const file = await download(address).catch(() => undefined)
    if (!file) throw new Error(`không tải được phông ${address}`)
    return new Uint8Array(await file.arrayBuffer())
  },
}

const loaded = new Map<Face, Promise<Uint8Array>>()

export function serifFont(face: Face): Promise<Uint8Array> {
  let font = loaded.get(face)
  if (!font) {
    font = fontSource.read(faces[face])
    font.catch(() => loaded.delete(face)) // the next one tries again
    loaded.set(face, font)
  }
  return font
}

// ---- writing

/** An empty file, A4 in millimetres unless told otherwise, that writes Vietnamese: its font is `times`. */
export async function newPdf(options: jsPDFOptions = {}): Promise<jsPDF> {
  const { jsPDF } = await import('jspdf')
  const pdf = new jsPDF({ unit: 'mm', format: 'a4', compress: true, ...options })
  await addSerif(pdf)
  return pdf
}

/** Makes our font known to a file under this name and chooses it. */
export async function addSerif(pdf: jsPDF, family = 'times') {
  const fonts = await Promise.all((['normal', 'bold', 'italic'] as const).map(serifFont))
  for (const [at, style] of (['normal', 'bold', 'italic', 'bolditalic'] as const).entries()) {
    const name = `${family}-${style}.ttf`
    pdf.addFileToVFS(name, asText(fonts[at] ?? fonts[1]!))
    pdf.addFont(name, family, style)
  }
  pdf.setFont(family, 'normal')
}

/** One character for each byte, in slices: a call takes only so many arguments. */
function asText(bytes: Uint8Array) {
  let text = ''
  for (let at = 0; at < bytes.length; at += 8192) text += String.fromCharCode(...bytes.subarray(at, at + 8192))
  return text
}

/** "X̄", the sign of a mean, is an X with a mark that the writer would put elsewhere. */
const MACRON = '\u0304'

/** Draws the mark above the first letter of a cell that has one line. */
function overline(pdf: jsPDF, cell: CellHookData['cell']) {
  const { raw, text, styles, x, y, width, height } = cell
  const written = String((raw as { content?: unknown } | null)?.content ?? raw)
  if (written[1] !== MACRON || text.length !== 1) return
  const size = styles.fontSize / pdf.internal.scaleFactor
  const letter = pdf.getTextWidth(text[0]![0]!)
  const free = width - pdf.getTextWidth(text[0]!)
  const left =
    { center: free / 2, right: free - cell.padding('right') }[styles.halign as string] ?? cell.padding('left')
  const top = styles.valign === 'middle' ? y + (height - size) / 2 : y + cell.padding('top')
  const ink = styles.textColor || 0
  pdf.setLineWidth(size * 0.06)
  if (Array.isArray(ink)) pdf.setDrawColor(...ink)
  else pdf.setDrawColor(ink as string)
  pdf.line(x + left + letter * 0.12, top, x + left + letter * 0.88, top)
}

/** Writes a table in the look of our paper forms and answers where it ends. */
export async function pdfTable(pdf: jsPDF, options: UserOptions): Promise<number> {
  const { autoTable } = await import('jspdf-autotable')
  const line = { lineColor: 0, lineWidth: 0.1 } as const
  autoTable(pdf, {
    theme: 'grid',
    ...options,
    didParseCell(hook) {
      hook.cell.text = hook.cell.text.map((text) => text.replaceAll(MACRON, ''))
      options.didParseCell?.(hook)
    },
    didDrawCell(hook) {
      overline(pdf, hook.cell)
      options.didDrawCell?.(hook)
    },
    styles: { font: 'times', textColor: 0, ...line, ...options.styles },
    headStyles: { fillColor: 242, textColor: 0, halign: 'center', valign: 'middle', ...line, ...options.headStyles },
    footStyles: { fillColor: [255, 230, 153], textColor: 0, ...line, ...options.footStyles },
  })
  return (pdf as jsPDF & { lastAutoTable: { finalY: number } }).lastAutoTable.finalY
}

// ---- pages from the screen

interface Part {
  x?: number
  y?: number
  width?: number
  height?: number
}

/** A picture of an element, or of a part of it, on white. */
export async function snapshot(element: HTMLElement, scale = 2, part: Part = {}): Promise<HTMLCanvasElement> {
  const { default: html2canvas } = await import('html2canvas-pro')
  return html2canvas(element, { scale, backgroundColor: '#fff', useCORS: true, logging: false, ...part })
}

export interface PdfBox {
  /** From 1. */
  page: number
  /** In millimetres from the page's upper left corner. */
  x: number
  y: number
  width: number
  height: number
}

export interface SheetOptions {
  /** Stands on the sheet while its picture is taken. */
  className?: string
  /** Elements with this attribute are found again on the pages, by its value. */
  boxes?: string
  /** Refuses a longer sheet before it is drawn. */
  mostPages?: number
  /** Called between the steps; may throw to stop. */
  step?: () => void
}

const MARGIN = 10
const WIDTH = 210 - 2 * MARGIN
const HEIGHT = 297 - 2 * MARGIN

/** The classes by which tables are cards on a phone: on paper they are tables. */
const CARDS = ['k-stack', 'k-led', 'k-named']

/** An element of the page as a PDF on standing A4, cut between its rows and paragraphs. */
export async function sheetPdf(
  sheet: HTMLElement,
  { className = '', boxes: name, mostPages = Infinity, step }: SheetOptions = {},
) {
  const { jsPDF } = await import('jspdf')
  const names = className.split(' ').filter(Boolean)
  const pdf = new jsPDF({ unit: 'mm', format: 'a4', compress: true })
  const boxes: Record<string, PdfBox> = {}
  const cards = [...sheet.querySelectorAll('.k-stack')].map(({ classList }) => ({
    classList,
    own: CARDS.filter((name) => classList.contains(name)),
  }))
  for (const { classList, own } of cards) classList.remove(...own)
  sheet.classList.add(...names)
  try {
    const outer = sheet.getBoundingClientRect()
    const mm = WIDTH / outer.width
    const ends = [...sheet.querySelectorAll('tr, p, table, div')]
      .map((element) => element.getBoundingClientRect())
      .filter(({ height }) => height > 0.5)
      .map(({ bottom }) => Math.round(bottom - outer.top))
    const slices = cutPages(outer.height, HEIGHT / mm, ends)
    if (slices.length > mostPages)
      throw new Error(`Nội dung dài ${slices.length} trang, nhiều nhất là ${mostPages} trang. Hãy rút gọn rồi làm lại.`)
    for (const element of name ? sheet.querySelectorAll(`[${name}]`) : []) {
      const box = element.getBoundingClientRect()
      const top = box.top - outer.top
      const page = pageOf(top, top + box.height, slices)
      const [from, to] = slices[page]!
      boxes[element.getAttribute(name!)!] = {
        page: page + 1,
        x: MARGIN + (box.left - outer.left) * mm,
        y: MARGIN + Math.max(0, top - from) * mm,
        width: box.width * mm,
        height: Math.min(box.height, to - from) * mm,
      }
    }
    // A canvas has a greatest size, and beyond it stays empty without a word: a few pages at a time.
    const TOGETHER = 5
    const SCALE = 1.6
    for (let first = 0; first < slices.length; first += TOGETHER) {
      step?.()
      const some = slices.slice(first, first + TOGETHER)
      const top = some[0]![0]
      const height = some[some.length - 1]![1] - top
      const picture = await snapshot(sheet, SCALE, { y: top, height })
      for (const [at, [from, to]] of some.entries()) {
        const page = document.createElement('canvas')
        page.width = picture.width
        page.height = Math.max(1, Math.round((to - from) * SCALE))
        const context = page.getContext('2d')!
        context.fillStyle = '#fff'
        context.fillRect(0, 0, page.width, page.height)
        context.drawImage(picture, 0, -Math.round((from - top) * SCALE))
        if (first + at) pdf.addPage()
        pdf.addImage(page.toDataURL('image/jpeg', 0.85), 'JPEG', MARGIN, MARGIN, WIDTH, (to - from) * mm)
      }
    }
  } finally {
    sheet.classList.remove(...names)
    for (const { classList, own } of cards) classList.add(...own)
  }
  return { pdf, file: pdf.output('blob'), pages: pdf.getNumberOfPages(), boxes }
}

/** From where to where each page goes: it ends at the last of the `ends` that leaves it more than half full. */
export function cutPages(height: number, page: number, ends: readonly number[]): [from: number, to: number][] {
  const slices: [number, number][] = []
  for (let from = 0; from < height - 1 || !slices.length;) {
    let to = Math.min(from + page, height)
    if (to < height - 1) {
      const best = Math.max(...ends.filter((end) => end > from + 0.55 * page && end <= to))
      if (best > 0) to = best
    }
    slices.push([from, to])
    from = to
  }
  return slices
}

/** On which page a box stands, from 0: cut in two, it goes to the top of the next. Pages end at whole pixels, rows do not. */
export function pageOf(top: number, bottom: number, slices: readonly (readonly [from: number, to: number])[]) {
  const found = slices.findIndex(([from, to]) => top >= from - 1 && bottom <= to + 1)
  if (found >= 0) return found
  const cut = slices.findIndex(([, to]) => top < to)
  return cut < 0 ? slices.length - 1 : Math.min(cut + 1, slices.length - 1)
}

// ---- reading

/** Opens a file to read and draw its pages; `destroy()` frees its memory. */
export async function openPdf(file: Bytes): Promise<PDFDocumentProxy> {
  const data = await bytesOf(file)
  const { getDocument, GlobalWorkerOptions } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  GlobalWorkerOptions.workerSrc ||= new URL('pdfjs-dist/legacy/build/pdf.worker.min.mjs', import.meta.url).href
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

// ---- changing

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

export interface Stamping {
  page: PDFPage
  /** From 1. */
  number: number
  count: number
  font: PDFFont
  bold: PDFFont
}

/** Writes or draws on every page: `stampPdf(file, ({ page, font }) => page.drawText('Bản sao', { font, x: 30, y: 20 }))`. */
export async function stampPdf(file: Bytes, stamp: (on: Stamping) => unknown) {
  const document = await editPdf(file)
  const font = await embedSerif(document)
  const bold = await embedSerif(document, 'bold')
  const pages = document.getPages()
  for (const [at, page] of pages.entries()) await stamp({ page, number: at + 1, count: pages.length, font, bold })
  return savePdf(document)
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
const EDGE = 28.35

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
  const scale = Math.min((A4[0] - 2 * EDGE) / picture.width, (A4[1] - 2 * EDGE) / picture.height, 1)
  const [width, height] = [picture.width * scale, picture.height * scale]
  const page = document.addPage([...A4])
  page.drawImage(picture, { x: (A4[0] - width) / 2, y: A4[1] - EDGE - height, width, height })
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
