// Excel: plain sheets out, sheets in with a search for the heading row. Both libraries are loaded when first needed.
import type { CellObject, WorkBook, WorkSheet } from '@e965/xlsx'
import type { Workbook, Worksheet } from 'exceljs'
import { dayOf } from '#utils/dates'
import { readNumber } from '#utils/numbers'
import { isDated, shownAs } from './cell-format'
import { saveFile } from './save-file'
import { unaccented } from '#utils/text'

export type Cell = string | number | boolean | Date | null | undefined
/** Rows of cells in their order, or records whose first keys are the headings. */
export type SheetRows = readonly (readonly Cell[])[] | readonly Readonly<Record<string, Cell>>[]

export interface PlainSheet {
  name: string
  rows: SheetRows
  /** In characters. Without them a column is as wide as its longest text, up to 50. */
  widths?: readonly (number | undefined)[]
  /** Texts that are longer than their column go on in the next line. */
  wrap?: boolean
  /** Merged cells: [first row, first column, last row, last column], counted from 1. */
  merges?: readonly [number, number, number, number][]
}

const XLSX = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'

// ---- writing

/** Downloads one plain sheet: `saveSheet(rows, 'DanhMucLo', 'Danh-muc-lo.xlsx')`. */
export const saveSheet = (rows: SheetRows, name: string, file: string) => saveSheets([{ name, rows }], file)

export async function saveSheets(sheets: readonly PlainSheet[], file: string) {
  const book = await newWorkbook()
  for (const sheet of sheets) addSheet(book, sheet)
  await saveWorkbook(book, file)
}

export async function newWorkbook(): Promise<Workbook> {
  const { default: ExcelJS } = await import('exceljs')
  return new ExcelJS.Workbook()
}

/** What still can be read when it is made as narrow as a standing A4, in characters. */
const MAX_PORTRAIT_WIDTH = 120

/** Excel prints what is wider than the paper in pieces. A sheet that chose its paper keeps it, one page wide. */
function fitPaper({ pageSetup, columns }: Worksheet) {
  if (pageSetup.fitToPage) return
  const width = (columns ?? []).reduce((all, column) => all + (column.width ?? 9), 0)
  if (!pageSetup.paperSize) pageSetup.orientation = width > MAX_PORTRAIT_WIDTH ? 'landscape' : 'portrait'
  Object.assign(pageSetup, { paperSize: pageSetup.paperSize ?? 9, fitToPage: true, fitToWidth: 1, fitToHeight: 0 })
}

export async function saveWorkbook(book: Workbook, file: string) {
  book.worksheets.forEach(fitPaper)
  saveFile(/\.xlsx$/i.test(file) ? file : `${file}.xlsx`, await workbookBytes(book), XLSX)
}

export async function workbookBytes(book: Workbook): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = new Uint8Array((await book.xlsx.writeBuffer()) as ArrayBuffer)
  if (!book.worksheets.some(({ name, pageSetup }) => name.includes("'") && pageSetup.printTitlesRow)) return bytes
  // The writer leaves the quote of "Ea H'Leo" single where print titles name the sheet: Excel calls the file damaged.
  const { strFromU8, strToU8, unzipSync, zipSync } = await import('fflate')
  const parts = unzipSync(bytes)
  const names = strFromU8(parts['xl/workbook.xml']!).replace(
    />&apos;([^<]*)&apos;!/g,
    (_, name: string) => `>&apos;${name.replace(/&apos;/g, '&apos;&apos;')}&apos;!`,
  )
  return zipSync({ ...parts, 'xl/workbook.xml': strToU8(names) }) as Uint8Array<ArrayBuffer>
}

/** Letters that a cell holds. */
const MAX_LENGTH = 32_767
/** Excel calls a file damaged in which something that is no number stands as one, or a text is longer than a cell. */
export function storableCell(cell: string | number | boolean | null | undefined) {
  if (typeof cell === 'number' && !Number.isFinite(cell)) return null
  return typeof cell === 'string' && cell.length > MAX_LENGTH ? `${cell.slice(0, MAX_LENGTH - 1)}…` : (cell ?? null)
}

/** Excel has no time zones: a time is written as the clock in Vietnam showed it. */
function written(cell: Cell) {
  if (cell instanceof Date) return Number.isNaN(+cell) ? null : new Date(+cell + 7 * 3_600_000)
  return isDayText(cell) ? new Date(dayOf(cell)) : storableCell(cell)
}

export const DAY_FORMAT = 'dd/mm/yyyy'
/** Excel sorts and filters a day only where it is no text. It knows none before 1900. */
export const isDayText = (cell: Cell): cell is string =>
  typeof cell === 'string' && /^(\d\d\/\d\d\/(19|2\d)\d\d|(19|2\d)\d\d-\d\d-\d\d)$/.test(cell) && !!dayOf(cell)

export function addSheet(book: Workbook, { name, rows, widths, wrap, merges = [] }: PlainSheet) {
  const lines = asCells(rows)
  const sheet = book.addWorksheet(
    freeSheetName(
      name,
      book.worksheets.map((other) => other.name),
    ),
  )
  for (const line of lines) sheet.addRow(line.map(written))
  const count = lines.reduce((most, line) => Math.max(most, line.length), 0)
  for (let at = 0; at < count; at++) {
    const column = sheet.getColumn(at + 1)
    column.width = widths?.[at] ?? textWidth(lines.map((line) => line[at]))
    if (wrap) column.alignment = { wrapText: true, vertical: 'top' }
    if (lines.some((line) => line[at] instanceof Date)) column.numFmt = 'dd/mm/yyyy hh:mm'
  }
  lines.forEach((line, row) =>
    line.forEach((cell, at) => isDayText(cell) && (sheet.getCell(row + 1, at + 1).numFmt = DAY_FORMAT)),
  )
  for (const merge of merges) sheet.mergeCells(merge)
  return sheet
}

/** The width that shows the longest of these values, at most 50 characters. */
export const textWidth = (values: readonly unknown[]) =>
  Math.min(50, values.reduce((most: number, value) => Math.max(most, String(value ?? '').length), 0) + 2)

function asCells(rows: SheetRows): (readonly Cell[])[] {
  const isLine = (row: unknown): row is readonly Cell[] => Array.isArray(row)
  if (rows.every(isLine)) return [...rows]
  const records = rows as readonly Readonly<Record<string, Cell>>[]
  const keys = [...new Set(records.flatMap((record) => Object.keys(record)))]
  return [keys, ...records.map((record) => keys.map((key) => record[key]))]
}

/** A name that Excel takes and that the workbook does not have yet: at most 31 characters, other case is the same. */
export function freeSheetName(name: string, taken: readonly string[], instead = 'Sheet') {
  const clean =
    name
      .replace(/[\\/?*[\]:]/g, '-')
      .replace(/^'+|(?<!')'+$/g, '')
      .trim() || instead
  const used = new Set(['history', ...taken.map((other) => other.toLowerCase())]) // Excel keeps this one for itself
  let free = clean.slice(0, 31)
  for (let count = 2; used.has(free.toLowerCase()); count++) {
    const ending = ` (${count})`
    free = clean.slice(0, 31 - ending.length) + ending
  }
  return free
}

// ---- reading

export interface ReadSheet {
  name: string
  /** Texts, numbers and truth values as stored; dates are serial numbers, which `dayOf` and `timeOf` read. */
  rows: unknown[][]
  /** Empty columns on the left, which the rows leave out: for who names columns by their letter. */
  left?: number
  /** Numbers of filled rows that Excel does not show. */
  hidden?: number[]
}

/** For whoever chose the file: a filter that was left on hides rows from him, not from the import. */
export const hiddenRows = ({ hidden = [] }: Partial<ReadSheet>): string[] =>
  hidden.length
    ? [
        `${hidden.length} dòng đang ẩn trong Excel vẫn được đọc: ${hidden.slice(0, 8).join(', ')}${hidden.length > 8 ? '…' : ''}`,
      ]
    : []

/**
 * A .csv without a mark of its encoding would be read as Western letters: "Họ" as "Há». Where Excel does not save it as
 * UTF-8, it takes the device's old letters: here the Vietnamese ones, elsewhere "?" for what these lack. Undefined for
 * workbooks, and for texts with a mark of their own.
 */
function plainText(bytes: ArrayBuffer | Uint8Array) {
  const [first, second] = new Uint8Array(bytes.slice(0, 2))
  const isWorkbook = (first === 0x50 && second === 0x4b) || first === 0xd0 || first === 0x09
  if (isWorkbook || first === 0xff || first === 0xfe) return undefined
  let text: string
  try {
    text = new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    text = new TextDecoder('windows-1258').decode(bytes)
  }
  if (/\p{L}\?\p{L}/u.test(text.replace(/\w+:\/\/[^\s;]+/g, '')))
    throw new Error('Tệp đã mất dấu tiếng Việt ("Nguy?n"). Lưu lại dạng .xlsx hoặc "CSV UTF-8" rồi chọn lại.')
  return text
}

/** Programs that fill in workbooks leave formulas to Excel, which reckons them when somebody opens and saves the file. */
const NOT_RECKONED = '#CHƯA TÍNH!'

/**
 * Has the formula of this cell failed ("#N/A"), or not been reckoned yet, or did a .csv keep only the beginning of a long
 * number ("7,9087E+10")? Such a cell is neither empty nor a text.
 */
export const isFailed = (cell: unknown): cell is string =>
  typeof cell === 'string' && /^\s*(#(N\/A|DIV\/0!|CHƯA TÍNH!|[A-Z_]+[!?])|\d([.,]\d+)?E\+\d\d)\s*$/.test(cell)

/** May this number, where a code or a name belongs, be a day? Table programs make one of "3-4" and "1.2". */
export const maybeDay = (cell: unknown) =>
  typeof cell === 'number' && Number.isInteger(cell) && cell > 30_000 && cell < 60_000

/**
 * All sheets of a workbook (also .xls and .csv); rows keep their place; empty cells are '', an empty row may be []. A
 * formula without a result is a text that `isFailed` knows: who took it for an empty cell would take from people what they
 * have. With `merged` a text, a day or a year that stands beside several rows at once is in each of them; with `shown`
 * numbers are the texts that people see. Hidden sheets, often last year's, come last.
 */
export async function readSheets(
  file: Blob | ArrayBuffer | Uint8Array,
  { merged = false, shown = false } = {},
): Promise<ReadSheet[]> {
  const { read, utils } = await import('@e965/xlsx')
  // `raw` leaves the texts of a .csv alone: else "22,5" becomes 225, and 05/01 the first of May.
  const bytes = file instanceof Blob ? await file.arrayBuffer() : file
  const text = plainText(bytes)
  let book: WorkBook | undefined
  let cause: unknown
  try {
    book = read(text ?? bytes, {
      dense: true,
      raw: true,
      cellNF: true,
      cellStyles: true, // else neither hidden rows nor formulas without a result are told
      ...(text !== undefined && { type: 'string' }),
    })
  } catch (error) {
    cause = error
  }
  // Of a damaged file only the names of its sheets may be left.
  if (!book?.SheetNames.every((name) => book.Sheets[name]))
    throw new Error('Không đọc được tệp này. Mở bằng Excel, bỏ mật khẩu nếu có, lưu lại dạng .xlsx rồi thử lại.', {
      cause,
    })
  const since1904 = book.Workbook?.WBProps?.date1904 // files that began on an older Mac
  for (const sheet of Object.values(book.Sheets)) {
    sheet['!data']?.forEach(dropDrawnDown)
    const cells = (sheet['!data'] ?? []).flat().filter(Boolean)
    for (const cell of cells)
      if (cell.t === 'e') Object.assign(cell, { t: 's', v: cell.w || '#ERROR!' })
      else if (cell.t === 'z' && cell.f) Object.assign(cell, { t: 's', v: NOT_RECKONED })
      else if (typeof cell.v === 'string') cell.v = cell.v.normalize('NFC') // some devices write letters and accents apart
      else if (since1904 && typeof cell.v === 'number' && isDated(cell.z)) cell.v += 1462
    if (merged) fillDown(sheet)
    if (shown)
      for (const cell of cells)
        if (typeof cell.v === 'number') Object.assign(cell, { t: 's', v: shownAs(cell.v, cell.z) })
    for (const cell of cells) delete cell.z // with it a day would come as a Date
  }
  const isHidden = (name: string) => !!book.Workbook?.Sheets?.[book.SheetNames.indexOf(name)]?.Hidden
  const names = [...book.SheetNames].sort((one, other) => Number(isHidden(one)) - Number(isHidden(other)))
  return names.map((name) => {
    const sheet = book.Sheets[name]!
    const isFilled = (at: number) => sheet['!data']?.[at]?.some((cell) => cell && cell.t !== 'z' && cell.v !== '')
    const hidden = (sheet['!rows'] ?? []).flatMap((row, at) => (row?.hidden && isFilled(at) ? at + 1 : []))
    // From the first row on, also where that is empty: people are told the numbers that Excel shows.
    const how = { header: 1, raw: true, defval: '', blankrows: true, range: 0 } as const
    return {
      name,
      rows: utils.sheet_to_json<unknown[]>(sheet, how),
      left: utils.decode_range(sheet['!ref'] ?? 'A1').s.c,
      ...(hidden.length && { hidden }),
    }
  })
}

/** Look-ups are often drawn down far below a table: a row of "#N/A" with its running number is an empty one. */
function dropDrawnDown(row: CellObject[]) {
  const isFilled = ({ t, v, f }: CellObject) => (t === 'z' ? !!f : v !== '' && !(f && v === 0))
  const filled = row.filter((cell) => cell && isFilled(cell))
  if (!filled.some(({ t }) => t === 'e')) return
  const [first, ...others] = filled
  const isNumbered = first!.t === 'n' && Number.isInteger(first!.v) && !maybeDay(first!.v)
  if ((first!.t === 'e' || isNumbered) && others.every(({ t }) => t === 'e'))
    for (const cell of filled) Object.assign(cell, { t: 's', v: '' })
}

/** Writes texts, days and years into each row that they stand beside; a measure counts once, for all rows together. */
function fillDown(sheet: WorkSheet) {
  const data = sheet['!data'] ?? []
  const filled = data.map((row) => row?.some((cell) => cell && cell.t !== 'z' && cell.v !== '')) // an empty row stays one
  for (const { s, e } of sheet['!merges'] ?? []) {
    const cell = data[s.r]?.[s.c]
    const number = readNumber(cell?.v)
    const isYear = number !== null && Number.isInteger(number) && number > 1900 && number < 2100
    if (s.c !== e.c || !cell?.v || !(number === null || isYear || isDated(cell.z))) continue
    for (let at = s.r + 1; at <= e.r; at++) if (filled[at]) data[at]![s.c] = { ...cell, z: undefined }
  }
}

/** The first sheet that has all these words in one of its first rows, each in a heading: before it may stand a cover. */
export function sheetWith(sheets: readonly ReadSheet[], ...words: readonly string[]): ReadSheet | undefined {
  const isHeading = (row: readonly unknown[]) => {
    const heads = row.map(unaccented)
    const places = words.map((word) => heads.findIndex((head) => head.includes(unaccented(word))))
    return places.every((place) => place >= 0) && new Set(places).size === places.length
  }
  return sheets.find(({ rows }) => rows.slice(0, 40).some(isHeading)) ?? sheets[0]
}

export interface Table<Key extends string> {
  /** Place of the heading row, from 0; in Excel it has the next number. */
  heading: number
  /** The keys whose headings were found, with their column. */
  columns: Partial<Record<Key, number>>
  /** The rows under the headings that hold something, with their number in Excel. */
  records: ({ line: number } & Record<Key, unknown>)[]
}

/**
 * Finds a table by its headings, in any order and below any title:
 * `readTable(rows, { lot: ['Mã lô', 'Lô'], area: ['Diện tích'] }, ['lot'])`. A heading fits when it reads like one of
 * the names, or else begins with it ("Diện tích (ha)"); accents and case do not matter. Undefined when no row among the
 * first 40 has the needed ones. Of a heading in two lines the lower one counts ("DT 2024", "DT 2026" below "Diện tích"),
 * if the sheet was read with `merged`; the numbers of the columns below it are no record.
 */
export function readTable<Key extends string>(
  rows: readonly (readonly unknown[])[],
  names: Record<Key, readonly string[]>,
  needed: readonly NoInfer<Key>[] = Object.keys(names) as Key[],
): Table<Key> | undefined {
  const keys = Object.keys(names) as Key[]
  let best: Partial<Record<Key, number>> = {}
  let heading = -1
  rows.slice(0, 40).forEach((row, place) => {
    const found = headings(row, names)
    if (needed.some((key) => found[key] === undefined)) return
    const more = Object.keys(found).length - Object.keys(best).length
    if (more > 0 || (!more && place === heading + 1)) [best, heading] = [found, place]
  })
  if (heading < 0) return undefined
  const first = belowHeading(rows, heading)
  const heads = rows[heading]!.map(unaccented)
  const records = rows.flatMap((row, place) => {
    if (place < first || row.every((cell) => cell === '' || cell == null) || isHeadAgain(row, heads)) return []
    const cells = keys.map((key) => [key, best[key] === undefined ? '' : (row[best[key]] ?? '')])
    return [{ line: place + 1, ...Object.fromEntries(cells) } as Table<Key>['records'][number]]
  })
  return { heading, columns: best, records }
}

/** Below a heading "5" (of a day, of a month) a 5 is a value. */
const isWord = (text: string) => /[a-z]/.test(text)

/** The first row below the headings that is no more of them, nor 1, 2, 3 … or (1), (2), (3) … as printed forms have it. */
export function belowHeading(rows: readonly (readonly unknown[])[], heading: number) {
  const names = (rows[heading] ?? []).map(unaccented)
  const belongs = (row: readonly unknown[]) => {
    if (row.some((cell, at) => isWord(unaccented(cell)) && unaccented(cell) === names[at])) return true
    const cells = row.map((cell) => String(cell ?? '').replace(/[\s()]/g, '')).filter(Boolean)
    return cells.length > 3 && cells.every((cell, at) => cell === String(at + 1))
  }
  let first = heading + 1
  while (rows[first] && belongs(rows[first]!)) first++
  return first
}

/** Long lists have their headings on each page. `heads`: folded, as `headingTexts` gives them. */
export function isHeadAgain(row: readonly unknown[], heads: readonly string[]) {
  const texts = row.map(unaccented)
  const same = texts.filter((text, at) => isWord(text) && heads[at]?.split('\n').includes(text)).length
  return same > 0 && same * 2 >= texts.filter(Boolean).length
}

/**
 * The headings of each column, folded, with their lines ("dia chi\nthon"), and the first row below them. For who looks for
 * words in a heading; the sheet was read with `merged`.
 */
export function headingTexts(rows: readonly (readonly unknown[])[], heading: number) {
  const first = belowHeading(rows, heading)
  const lines = rows.slice(heading, first).map((row) => row.map(unaccented))
  const width = Math.max(0, ...lines.map((line) => line.length))
  const heads = Array.from({ length: width }, (_, at) => {
    const texts = lines.map((line) => line[at] ?? '').filter((text) => /[a-z]/.test(text))
    return [...new Set(texts)].join('\n')
  })
  return { heads, first }
}

/**
 * Does the text name a row that adds up others? "Tổng cộng", "Cộng (1 + 2)", "TỔNG ĐỘI 3". By its accents: "Tống Văn An"
 * is a person, "Công tơ" and "Tổng đài" are goods.
 */
export const isTotal = (text: unknown) =>
  /^\P{L}*([ivx]+(?!\p{L})\P{L}*)?((tổng cộng|tổng số|tong cong|tong so|grand total)(?!\p{L})|(tổng|cộng|total)(\P{L}*$| *[:(]| +(toàn|đội|nhóm|trang|tháng|ngày|mục|phần|cả)(?!\p{L})))/u.test(
    String(text ?? '')
      .normalize('NFC')
      .trim()
      .toLowerCase(),
  )

function headings<Key extends string>(row: readonly unknown[], names: Record<Key, readonly string[]>) {
  const texts = row.map(unaccented)
  const found: Partial<Record<Key, number>> = {}
  const taken = new Set<number>()
  const fits = [(text: string, name: string) => text === name, (text: string, name: string) => text.startsWith(name)]
  for (const fit of fits)
    for (const [key, wanted] of Object.entries(names) as [Key, readonly string[]][]) {
      if (found[key] !== undefined) continue
      for (const name of wanted.map(unaccented)) {
        const column = texts.findIndex((text, at) => !taken.has(at) && fit(text, name))
        if (column < 0) continue
        found[key] = column
        taken.add(column)
        break
      }
    }
  return found
}
