// Excel reports laid out like the company's paper forms: heading, bordered table, notes and signatures on A4, with the
// page breaks set in advance, so that no page begins with a lonely heading over the signatures.
import type { Cell as SheetCell, Row, Style, Workbook, Worksheet } from 'exceljs'
import { dayOf, showDay } from '#utils/dates'
import { DAY_FORMAT, freeSheetName, isDayText, newWorkbook, saveWorkbook, storableCell, type Cell } from './excel'
import { publish } from '#utils/modules'
import { settings } from '#utils/settings'

/** `stt` running number, `ma` code or date, `chu` text, `so` … `so3` numbers by their decimals, `pt` percent (87.4). */
export type ColumnKind = 'stt' | 'ma' | 'chu' | 'so' | 'so1' | 'so2' | 'so3' | 'pt'

export interface ReportColumn {
  ten: string
  /** Neighbours of one group share a heading above their own. */
  nhom?: string
  /** In characters. */
  rong?: number
  kieu?: ColumnKind
  /** Long texts wrap, and their row grows. */
  xuong?: boolean
}

/** A row of values in the order of the columns, or a subtotal; without any value it is a heading inside the table. */
export type ReportRow = readonly Cell[] | { cong: string; gia?: readonly Cell[] }

export interface ReportSheet {
  sheet?: string
  huong?: 'ngang' | 'doc'
  /** Without the two lines the company's own heading stands there. */
  coQuanTren?: string
  congTy?: string
  /** Appendix label and code of the form. */
  maBM?: string | readonly string[]
  tieuDe: string
  phuDe?: string
  donVi?: string
  /** Least height in points of the columns' own headings. */
  caoTieuDe2?: number
  cot: readonly ReportColumn[]
  dong: readonly ReportRow[]
  tong?: { nhan: string; gia?: readonly Cell[] }
  ghiChu?: readonly string[]
  /** Over the signatures; without it the day is left open for those who sign, `false` leaves out the line. */
  ngay?: Date | string | false
  /** Titles of the signatures from the left; '' leaves a place empty, [] leaves out the signatures. */
  ky?: readonly string[]
  kyTen?: readonly string[]
  /** Height in points of subtotal rows. */
  caoDong?: number
}

export interface PrintedSheet {
  /** The first rows of new pages, counted from 0. */
  rowBreaks: number[]
  ngang: boolean
}

const FONT = 'Times New Roman'
/**
 * Points in a unit of the file's column widths: a digit of the workbook's normal font. So many characters of our own
 * font take 5.5 points each and 4.5 for the margins; page breaks and wrapped lines are counted by that.
 */
const POINTS_PER_WIDTH = 5.25
const MISSING = 'Thư viện Excel chưa nạp xong, thử lại sau vài giây.'

// ---- how wide a text is

/** Width of a character in units of an average small letter, for Times New Roman at 10.5 points. */
export function letterWidth(ch: string): number {
  const letter = ch.normalize('NFD').charAt(0) // đ and Đ stay whole
  if (letter === ' ') return 0.55
  if (/[.,;:'"!|()[\]/\-·]/.test(letter)) return 0.6
  if (/[MW]/.test(letter)) return 1.7
  if (/[A-ZĐ]/.test(letter)) return 1.35
  if (/[mw]/.test(letter)) return 1.45
  return /[iljtf]/.test(letter) ? 0.6 : 1
}

const measure = (text: string) => Array.from(text.normalize('NFC'), letterWidth).reduce((sum, width) => sum + width, 0)
/** What a cell of so many characters has room for, its margins taken off. */
const room = (width: number) => Math.max(3, width * 1.15 - 0.6)

/** The lines that a text takes in a cell of `rong` characters when it wraps by words. */
export function wrappedLines(text: unknown, rong: number): number {
  const usable = room(rong)
  let lines = 0
  for (const line of String(text ?? '').split('\n')) {
    let used = 0
    lines++
    line.split(' ').forEach((word, at) => {
      let width = measure(word)
      const gap = at && used ? 0.55 : 0
      if (used && used + gap + width > usable) {
        lines++
        used = 0
      } else used += gap
      for (; width > usable; width -= usable) lines++
      used += width
    })
  }
  return Math.max(1, lines)
}

/** Height of a row whose longest cell has so many lines; Excel knows no row above 409 points. */
const high = (lines: number, one: number) => Math.min(409, one + (lines - 1) * 13)

// ---- where pages end

export interface PageParts {
  /** First row of the body, of the closing block, and after the end; all rows are counted from 0. */
  than: number
  khoi: number
  het: number
  /** First and last row of the headings that every page repeats. */
  tieuDe: readonly [first: number, last: number]
  ngang: boolean
}

/** The first rows of new pages on A4, one page wide. */
export function pageBreaks(ws: Worksheet, { than, khoi, het, tieuDe, ngang }: PageParts): number[] {
  const { left = 0.7, right = 0.7, top = 0.75, bottom = 0.75 } = ws.pageSetup.margins ?? {}
  const [width, height] = ngang ? [297, 210] : [210, 297]
  const table = (ws.columns ?? []).reduce((sum, { width = 9 }) => sum + width * POINTS_PER_WIDTH, 0) || 1
  // Excel scales by whole percents and draws rows in whole pixels.
  const scale = Math.floor(100 * Math.min(1, ((width / 25.4 - left - right) * 72) / table)) / 100
  const capacity = (((height / 25.4 - top - bottom) * 72) / scale) * 0.96
  const rowHeight = (row: number) => Math.ceil((ws.getRow(row + 1).height || 15) / 0.75) * 0.75
  const heights = (from: number, to: number) => {
    let sum = 0
    for (let row = from; row < to; row++) sum += rowHeight(row)
    return sum
  }
  const headings = heights(tieuDe[0], tieuDe[1] + 1)
  const breaks: number[] = []
  let used = heights(0, than)
  for (let row = than; row < khoi; row++) {
    const own = rowHeight(row)
    if (used + own > capacity) {
      breaks.push(row)
      used = headings
    }
    used += own
  }
  if (used + heights(khoi, het) > capacity) breaks.push(Math.max(khoi - 3, (breaks[breaks.length - 1] ?? than) + 1))
  return breaks
}

// ---- the look of a cell

type RowKind = 'thuong' | 'cong' | 'tong'

const thin = { style: 'thin' } as const
const medium = { style: 'medium' } as const
const box = { top: thin, left: thin, bottom: thin, right: thin }
const fill = (argb: string) => ({ type: 'pattern', pattern: 'solid', fgColor: { argb } }) as const
const looks = {
  thuong: { font: { name: FONT, size: 10.5 }, border: box },
  cong: { font: { name: FONT, size: 10.5, bold: true }, border: box, fill: fill('FFE2EFDA') },
  tong: {
    font: { name: FONT, size: 11.5, bold: true },
    border: { ...box, top: medium, bottom: medium },
    fill: fill('FFFFE699'),
  },
}
const formats: Partial<Record<ColumnKind, string>> = {
  so: '#,##0',
  so1: '#,##0.0',
  so2: '#,##0.00',
  so3: '#,##0.000',
  pt: '#,##0.0#"%"',
}

const styles = new Map<string, Partial<Style>>()

/** Cells of one kind share one style: large sheets are written much faster. */
function cellStyle(
  columnKind: ColumnKind,
  kind: RowKind,
  more: Style['alignment'] = {},
  isDay = false,
): Partial<Style> {
  const key = JSON.stringify([columnKind, kind, more, isDay])
  let style = styles.get(key)
  if (!style) {
    const horizontal = formats[columnKind] ? 'right' : columnKind === 'chu' ? 'left' : 'center'
    style = {
      ...looks[kind],
      numFmt: isDay ? DAY_FORMAT : (formats[columnKind] ?? 'General'),
      alignment: { vertical: 'middle', horizontal, ...more },
    }
    styles.set(key, style)
  }
  return style
}

/** People sort and subtract the days of a report: they are dates also where the caller wrote DD/MM/YYYY. */
function written(value: Cell): string | number | boolean | Date | null {
  const plain = value instanceof Date ? showDay(value) : value
  if (plain === '') return null
  return isDayText(plain) ? new Date(dayOf(plain)) : storableCell(plain) // Excel has no time zones
}

// ---- one sheet

interface Built extends PrintedSheet {
  ws: Worksheet
}

/** Adds the sheet to the workbook, with its page set-up. */
function addReportSheet(wb: Workbook, o: ReportSheet): Built {
  const { cot, dong, tong, ghiChu = [], ngay, caoDong = 14 } = o
  // One signature alone stands at the right, under the day.
  const alone = o.ky?.length === 1 ? [''] : []
  const signers = [...alone, ...(o.ky ?? ['NGƯỜI DUYỆT', 'NGƯỜI LẬP BIỂU'])]
  const signing = [...alone, ...(o.kyTen ?? [])]
  const taken = wb.worksheets.map(({ name }) => name)
  const ws = wb.addWorksheet(freeSheetName(o.sheet || 'BaoCao', taken, 'BaoCao'))
  const widths = cot.map(({ rong }) => rong ?? 8.43)
  const count = Math.max(1, cot.length)
  const upTo = widths.map((_, at) => widths.slice(0, at + 1).reduce((sum, width) => sum + width, 0))
  const total = upTo[count - 1] ?? 8.43
  widths.forEach((width, at) => (ws.getColumn(at + 1).width = (5.5 * width + 4.5) / POINTS_PER_WIDTH))
  const ngang = o.huong === 'ngang'

  const rowOf = (height: number): Row => {
    const row = ws.getRow(ws.rowCount + 1)
    row.height = height
    return row
  }
  const merge = (row: Row, from: number, to: number, last = row.number) => {
    if (to > from || last > row.number) ws.mergeCells(row.number, from, last, to)
  }
  const say = (cell: SheetCell, text: string, font: Style['font'] | object, alignment: Partial<Style['alignment']>) => {
    cell.value = text
    cell.style = { font: { name: FONT, size: 11, ...font }, alignment: { vertical: 'middle', ...alignment } }
  }
  /** A text over the whole width, on as many lines as it needs. */
  const line = (
    text: string,
    { size = 11, ...font }: Partial<Style['font']>,
    horizontal: 'left' | 'center' | 'right',
  ) => {
    const lines = wrappedLines(text, (total * 10.5) / size / (font.bold ? 1.08 : 1))
    const row = rowOf(Math.min(409, lines * Math.ceil(size * 1.25 + 1)))
    merge(row, 1, count)
    say(row.getCell(1), text, { size, ...font }, { horizontal, wrapText: true })
  }
  /** The columns in so many neighbouring parts of about equal width. */
  const parts = (number: number) => {
    const ends: number[] = []
    for (let part = 1; part <= number; part++) {
      const wanted = (total * part) / number
      let end = (ends[part - 2] ?? 0) + 1
      while (end < count - (number - part) && Math.abs(upTo[end]! - wanted) <= Math.abs(upTo[end - 1]! - wanted)) end++
      ends.push(part === number ? count : end)
    }
    return ends.map((end, part) => [(ends[part - 1] ?? 0) + 1, end] as const)
  }

  // Who issues the report, and the form's code at the right.
  const own = o.coQuanTren === undefined && o.congTy === undefined
  const issuer = own
    ? [settings.groupName.toUpperCase(), settings.companyName.toUpperCase()]
    : [o.coQuanTren, o.congTy].filter((text): text is string => !!text)
  const code = (typeof o.maBM === 'string' ? [o.maBM] : (o.maBM ?? [])).filter(Boolean)
  const needed = Math.max(...issuer.map((text) => (measure(text) * 1.12 + 0.6) / 1.15), 0)
  const last = upTo.findIndex((width) => width >= needed) + 1
  // Centred where the first columns have room for it; else it runs on to the right from the first cell.
  const centred = last > 0 && upTo[last - 1]! <= total * 0.65
  for (let at = 0; at < Math.max(issuer.length, code.length); at++) {
    const row = rowOf(15)
    if (centred) merge(row, 1, last)
    const bold = at === issuer.length - 1
    const [left, right] = [issuer[at], code[at]]
    if (left) say(row.getCell(1), left, { bold }, { horizontal: centred ? 'center' : 'left' })
    if (right) say(row.getCell(count), right, { size: 10.5 }, { horizontal: 'right' })
  }
  if (ws.rowCount) rowOf(8)
  line(o.tieuDe, { size: 14, bold: true }, 'center')
  if (o.phuDe) line(o.phuDe, { italic: true }, 'center')
  if (o.donVi) line(o.donVi, { italic: true, size: 10.5 }, 'right')
  else rowOf(6)

  // Headings: with groups on two rows, where a column without one fills both.
  const head = looks.cong.font
  const heading: Partial<Style> = {
    font: head,
    border: box,
    fill: fill('FFF2F2F2'),
    alignment: { horizontal: 'center', vertical: 'middle', wrapText: true },
  }
  const groups: { text: string; from: number; to: number }[] = []
  cot.forEach(({ nhom }, at) => {
    const before = groups[groups.length - 1]
    if (nhom && before?.to === at && before.text === nhom) before.to++
    else if (nhom) groups.push({ text: nhom, from: at + 1, to: at + 1 })
  })
  const need = (text: string, width: number) => high(wrappedLines(text, width / 1.08), 15)
  const most = (all: number[]) => Math.max(15, ...all)
  const lower = Math.max(
    o.caoTieuDe2 ?? 0,
    most(cot.map(({ ten, nhom }, at) => (nhom || !groups.length ? need(ten, widths[at]!) : 0))),
  )
  const both = most(cot.map(({ ten }, at) => need(ten, widths[at]!)))
  const over = most(groups.map(({ text, from, to }) => need(text, upTo[to - 1]! - (upTo[from - 2] ?? 0))))
  const upperRow = groups.length ? rowOf(Math.max(18, over, both - lower)) : undefined
  const lowerRow = rowOf(Math.max(18, lower))
  cot.forEach(({ ten, nhom }, at) => {
    for (const row of [upperRow, lowerRow]) if (row) row.getCell(at + 1).style = heading
    if (nhom || !upperRow) lowerRow.getCell(at + 1).value = ten
    else {
      upperRow.getCell(at + 1).value = ten
      merge(upperRow, at + 1, at + 1, lowerRow.number)
    }
  })
  for (const { text, from, to } of groups) {
    upperRow!.getCell(from).value = text
    merge(upperRow!, from, to)
  }
  const heads = [(upperRow ?? lowerRow).number, lowerRow.number] as const

  // The table.
  const than = ws.rowCount
  const sumRow = (kind: 'cong' | 'tong', label: string, values: readonly Cell[], height: number) => {
    const row = rowOf(height)
    const first = cot.findIndex(({ kieu = 'chu' }, at) => at > 0 && (formats[kieu] || written(values[at]) !== null))
    // A line without any value is a heading: it has the whole row.
    const to = first < 0 || values.every((value) => written(value) === null) ? count : first
    cot.forEach(({ kieu = 'chu' }, at) => {
      const cell = row.getCell(at + 1)
      const value = at < to ? null : written(values[at])
      cell.style = cellStyle(at >= to ? kieu : kind === 'tong' ? 'ma' : 'chu', kind, SHRINK, value instanceof Date)
      cell.value = value
    })
    row.getCell(1).value = label
    merge(row, 1, to)
  }
  for (const values of dong) {
    if ('cong' in values) {
      sumRow('cong', values.cong, values.gia ?? [], caoDong)
      continue
    }
    const row = rowOf(14)
    let lines = 1
    cot.forEach(({ kieu = 'chu', xuong }, at) => {
      const cell = row.getCell(at + 1)
      const value = written(values[at])
      cell.value = value
      if (value instanceof Date) {
        cell.style = cellStyle(kieu, 'thuong', SHRINK, true)
        return
      }
      if (xuong) lines = Math.max(lines, wrappedLines(value, widths[at]!))
      // A figure that does not fit would print as ####, a code without its end; a sentence may be cut.
      const tight = kieu !== 'chu' || measure(String(value ?? '')) < 1.4 * room(widths[at]!)
      cell.style = cellStyle(kieu, 'thuong', xuong ? WRAP : tight ? SHRINK : undefined)
    })
    row.height = high(lines, 14)
  }
  if (tong) sumRow('tong', tong.nhan, tong.gia ?? [], 20)

  // Notes, day and signatures.
  const khoi = ws.rowCount
  const notes = ghiChu.filter(Boolean)
  if (notes.length) rowOf(6)
  for (const note of notes) line(note, { size: 10.5, italic: true }, 'left')
  const day = ngay === false || (!ngay && !signers.length) ? '' : dayLine(ngay)
  if (day || signers.length) rowOf(8)
  if (day) {
    const row = rowOf(16)
    const [from, to] = parts(Math.min(count, 2)).pop()!
    merge(row, from, to)
    say(row.getCell(from), day, { italic: true }, { horizontal: 'center', shrinkToFit: true })
  }
  // More signatures than columns go on below.
  for (let at = 0; at < signers.length; at += count) {
    const titles = signers.slice(at, at + count)
    const names = titles.map((_, place) => signing[at + place] ?? '')
    const places = parts(titles.length)
    const across = (texts: readonly string[], font: object, height: number) => {
      const row = rowOf(height)
      texts.forEach((text, place) => {
        const [from, to] = places[place]!
        merge(row, from, to)
        if (text) say(row.getCell(from), text, font, { horizontal: 'center', wrapText: true })
      })
    }
    const tallest = titles.map((text, place) => {
      const [from, to] = places[place]!
      return wrappedLines(text, (upTo[to - 1]! - (upTo[from - 2] ?? 0)) / 1.14)
    })
    across(titles, { bold: true }, 16 * Math.max(...tallest))
    across(
      titles.map((title) => title && '(Ký, ghi rõ họ tên)'),
      { italic: true, size: 10 },
      14,
    )
    rowOf(54)
    if (names.some(Boolean)) across(names, { bold: true }, 16)
  }

  ws.pageSetup = {
    ...ws.pageSetup,
    paperSize: 9,
    orientation: ngang ? 'landscape' : 'portrait',
    fitToPage: true,
    fitToWidth: 1,
    fitToHeight: 0,
    horizontalCentered: true,
    printTitlesRow: heads.join(':'),
  }
  const rowBreaks = pageBreaks(ws, { than, khoi, het: ws.rowCount, tieuDe: [heads[0] - 1, heads[1] - 1], ngang })
  ;(ws as unknown as { rowBreaks: object[] }).rowBreaks = rowBreaks.map((id) => ({ id, max: 16383, man: 1 }))
  return { ws, rowBreaks, ngang }
}

const SHRINK = { shrinkToFit: true }
const WRAP = { wrapText: true }

function dayLine(day: Date | string | undefined) {
  const [date, month, year] = day ? showDay(day).split('/') : []
  return year ? `Ngày ${date} tháng ${month} năm ${year}` : 'Ngày ...... tháng ...... năm 20....'
}

// ---- the file

async function xuat({ tenTep, ...sheet }: ReportSheet & { tenTep: string }) {
  const done = await xuatNhieu({ tenTep, trang: [sheet] })
  // Whoever awaits the report must not go on to say that it was exported.
  if (!done) throw new Error(MISSING)
}

async function xuatNhieu({ tenTep, trang }: { tenTep: string; trang: readonly ReportSheet[] }) {
  if (!trang.length) return null
  let wb: Workbook
  try {
    wb = await newWorkbook()
  } catch (error) {
    console.error('[BaoCaoExcel]', error)
    alert(MISSING)
    return null
  }
  const built = trang.map((sheet) => addReportSheet(wb, sheet))
  await saveWorkbook(wb, tenTep)
  return { wb, trang: built.map(({ rowBreaks, ngang }): PrintedSheet => ({ rowBreaks, ngang })) }
}

export const BaoCaoExcel = {
  /** Downloads one sheet. Fails when nothing was saved. */
  xuat,
  /** Downloads one workbook with a sheet for each entry; null when nothing was saved. */
  xuatNhieu,
}

publish({ BaoCaoExcel })
