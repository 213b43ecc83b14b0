// Sheets of the carbon footprint's dossier, from rows and columns to an Excel file that can also be printed.
import { showDayTime } from '#utils/dates'
import { freeSheetName, newWorkbook, workbookBytes } from '#utils/papers/excel'
import { wrappedLines } from '#utils/papers/excel-report'

export type Value = string | number | null | undefined
/** How numbers look: whole, with four or six decimals, as a share. */
export type Look = '0' | '4' | '6' | '%' | ''
/** Head, width in characters, value, look. */
export type Column<Row> = [
  head: string,
  width: number,
  value: (row: Row, at: number) => Value,
  look?: Look | ((row: Row) => Look),
]
export interface DossierSheet {
  ten: string
  tieuDe: string
  cot: { nhan: string; rong: number }[]
  dong: { gia: Value; dang: Look }[][]
}

const FORMATS: Record<Look, string> = {
  '0': '#,##0',
  '4': '#,##0.0000',
  '6': '#,##0.000000',
  '%': '0.0%',
  '': 'General',
}

export const dossierSheet = <Row>(
  ten: string,
  tieuDe: string,
  rows: readonly Row[],
  columns: Column<Row>[],
): DossierSheet => ({
  ten,
  tieuDe,
  cot: columns.map(([nhan, rong]) => ({ nhan, rong })),
  dong: rows.map((row, at) =>
    columns.map(([, , value, look = '']) => ({
      gia: value(row, at),
      dang: typeof look === 'function' ? look(row) : look,
    })),
  ),
})

/** A stored time (UTC) as the clock in Vietnam shows it. */
export const vietnamTime = (stored: string | null | undefined) =>
  stored ? showDayTime(new Date(/\dZ$/.test(stored) ? stored : `${stored.replace(' ', 'T')}Z`)) : ''

// ---- the file

/** More is no cell any more. */
const MAX_LENGTH = 32_000
const thin = { style: 'thin', color: { argb: 'FFBFCAC4' } } as const
const border = { top: thin, right: thin, bottom: thin, left: thin }
const FONT = { name: 'Times New Roman', size: 10.5 }
const HEAD = {
  font: { ...FONT, bold: true, color: { argb: 'FFFFFFFF' } },
  fill: { type: 'pattern', pattern: 'solid', fgColor: { argb: 'FF0F5132' } },
  alignment: { vertical: 'middle', horizontal: 'center', wrapText: true },
  border,
} as const
const HEADS_AT = 4

/** Office programs do not measure wrapped texts when they open a file; a row has 409 points at most. */
const height = (lines: number[]) => Math.min(409, 2 + 14 * Math.max(1, ...lines))

function written(value: Value) {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  return value ? (value.length > MAX_LENGTH ? `${value.slice(0, MAX_LENGTH)}…` : value) : null
}

/** `about` stands under the title of each sheet. */
export async function workbookOf(sheets: readonly DossierSheet[], about: string) {
  const book = await newWorkbook()
  const looks = Object.fromEntries(
    Object.entries(FORMATS).map(([look, numFmt]) => [
      look,
      { font: FONT, numFmt, border, alignment: { vertical: 'top' as const, wrapText: !look } },
    ]),
  )
  for (const { ten, tieuDe, cot, dong } of sheets) {
    const page = book.addWorksheet(freeSheetName(ten, []), {
      views: [{ state: 'frozen', ySplit: HEADS_AT }],
      pageSetup: { paperSize: 9, orientation: 'landscape', fitToPage: true, fitToWidth: 1, fitToHeight: 0 },
    })
    page.pageSetup.printTitlesRow = `${HEADS_AT}:${HEADS_AT}`
    cot.forEach(({ rong }, at) => (page.getColumn(at + 1).width = rong))
    page.getCell(1, 1).value = tieuDe
    page.getCell(1, 1).font = { ...FONT, bold: true, size: 14 }
    page.getCell(2, 1).value = about
    page.getCell(2, 1).font = { ...FONT, italic: true }
    cot.forEach(({ nhan }, at) => {
      const cell = page.getCell(HEADS_AT, at + 1)
      cell.value = nhan
      cell.style = HEAD as unknown as typeof cell.style
    })
    page.getRow(HEADS_AT).height = height(cot.map(({ nhan, rong }) => wrappedLines(nhan, rong / 1.15)))
    dong.forEach((row, line) => {
      row.forEach(({ gia, dang }, at) => {
        const cell = page.getCell(HEADS_AT + 1 + line, at + 1)
        cell.value = written(gia)
        cell.style = looks[typeof gia === 'number' ? dang : '']!
      })
      page.getRow(HEADS_AT + 1 + line).height = height(
        row.map(({ gia }, at) => (typeof gia === 'string' ? wrappedLines(gia.slice(0, 3000), cot[at]!.rong) : 1)),
      )
    })
    if (dong.length)
      page.autoFilter = {
        from: { row: HEADS_AT, column: 1 },
        to: { row: HEADS_AT + dong.length, column: cot.length },
      }
    else page.getCell(HEADS_AT + 1, 1).value = 'Không có dòng nào.'
  }
  return workbookBytes(book)
}
