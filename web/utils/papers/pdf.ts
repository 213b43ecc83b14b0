// New PDF files: written with tables and our serif font, or made from the screen. Each library is loaded when first needed.
import type { jsPDF, jsPDFOptions } from 'jspdf'
import type { CellHookData, UserOptions } from 'jspdf-autotable'
import { download } from '#utils/server/download'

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
export function asText(bytes: Uint8Array) {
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
