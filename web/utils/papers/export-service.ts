// Lists as Excel files, driven by their columns; tells the outcome by itself. Named `ExportService` for every page.
import { thisMoment } from '#utils/dates'
import type { Cell, PlainSheet } from './excel'
import { fieldAt } from '#utils/documents/field-at'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { saveFile } from './save-file'
import { csvCell } from '#utils/text'

/**
 * One column of a list. `key` finds the value in the row and stands in as the heading; `format`,
 * where given, turns the value into what is shown.
 */
export interface ExportColumn<Row = any> {
  /** Dotted path of the value. */
  key: string
  header?: string
  /** In characters. */
  width?: number
  /**
   * Gets the raw value and the whole row. Its result still goes through the conversion in `cell`,
   * so it may return a date, a list or nothing.
   */
  format?: (value: any, row: Row) => unknown
}

export interface ExportSheet<Row = any> {
  data?: readonly Row[]
  columns: readonly ExportColumn<Row>[]
  sheetName?: string
  title?: string
}

export interface ExportFile<Row = any> extends ExportSheet<Row> {
  fileName?: string
  autoWidth?: boolean
}

/**
 * With `||` an empty header falls back to the key too.
 */
const heading = ({ header, key }: ExportColumn) => header || key

/**
 * Turns a value into something a sheet can hold. The order counts: null and undefined leave an
 * empty cell, while 0, false and '' are kept as values. An object with `toDate` becomes a date
 * before JSON is tried, and the list ['a', 'b'] becomes "a, b".
 */
function cell(row: unknown, { key, format }: ExportColumn): Cell {
  const value = fieldAt(row, key)
  const shown = format ? format(value, row) : value
  if (shown === null || shown === undefined) return null
  if (['string', 'number', 'boolean'].includes(typeof shown) || shown instanceof Date) return shown as Cell
  const time = (shown as { toDate?: () => Date }).toDate?.()
  return time ?? (Array.isArray(shown) ? shown.join(', ') : JSON.stringify(shown))
}

/**
 * A title adds two lines above the heading, itself and an empty one: with a title and 3 rows there
 * are 6 lines, without it 4.
 */
function lines({ data = [], columns, title }: ExportSheet): Cell[][] {
  const above = title ? [[title], []] : []
  return [...above, columns.map(heading), ...data.map((row) => columns.map((column) => cell(row, column)))]
}

// The day in the name is the UTC one.
const dated = (name: string, ending: string) => `${name}_${thisMoment().toISOString().slice(0, 10)}.${ending}`

/**
 * `sheets` is a function so that the rows are built inside the `try`: an error thrown by a
 * column's `format` is then told like a failed write.
 */
async function save(sheets: () => PlainSheet[], file: string, done: string) {
  // The writer itself comes with the first workbook: without it there is nothing to try.
  const [excel] = await Promise.all([import('./excel'), import('exceljs')]).catch((error: unknown) => {
    console.error('[ExportService] XLSX library not loaded', error)
    return []
  })
  // A failed import was turned into an empty list above, which leaves `excel` undefined.
  if (!excel) return notify('Lỗi: Thư viện xuất Excel chưa được tải', 'error')
  try {
    await excel.saveSheets(sheets(), file)
    notify(done, 'success')
  } catch (error) {
    console.error('[ExportService]', error)
    notify(`Lỗi xuất file: ${(error as Error).message}`, 'error')
  }
}

export const ExportService = {
  async toExcel<Row>(config: ExportFile<Row>) {
    const { data = [], columns, fileName = 'export', sheetName = 'Sheet1', title, autoWidth = true } = config
    if (!data.length) return notify('Không có dữ liệu để xuất', 'warning')
    const file = dated(fileName, 'xlsx')
    const longest = (column: ExportColumn) =>
      [heading(column), ...data.map((row) => fieldAt(row, column.key))].reduce<number>(
        (most, value) => Math.max(most, String(value ?? '').length),
        0,
      )
    // A longest text of 12 characters gives a width of 14, one of 60 stops at 50. A column's own
    // width counts only while `autoWidth` is on.
    const width = (column: ExportColumn) =>
      autoWidth ? (column.width ?? Math.min(50, longest(column) + 2)) : USUAL_WIDTH
    // The title stands in the first cell and is merged across all columns; a single column has
    // nothing to merge.
    const sheet = (): PlainSheet => ({
      name: sheetName,
      rows: lines(config),
      widths: columns.map(width),
      merges: title && columns.length > 1 ? [[1, 1, 1, columns.length]] : [],
    })
    await save(() => [sheet()], file, `Đã xuất ${data.length} dòng → ${file}`)
  },

  async toExcelMultiSheet({ sheets, fileName = 'export' }: { sheets: readonly ExportSheet[]; fileName?: string }) {
    const plain = () =>
      sheets.map((sheet) => ({
        name: sheet.sheetName ?? 'Sheet',
        rows: lines(sheet),
        widths: sheet.columns.map(({ width }) => width ?? 15),
      }))
    const count = sheets.reduce((total, { data = [] }) => total + data.length, 0)
    await save(plain, dated(fileName, 'xlsx'), `Đã xuất ${count} dòng (${sheets.length} sheets)`)
  },

  /** For other programs: UTF-8, commas, every text in quotes; a text never becomes a formula. */
  toCSV(config: ExportFile) {
    // Numbers go out bare; everything else, empty cells and dates too, passes through `csvCell`.
    const text = (value: Cell) => (typeof value === 'number' ? String(value) : csvCell(value))
    // The title is dropped so that the heading is the first line, where other programs look for
    // the names of the columns.
    const content = lines({ ...config, title: undefined }).map((line) => line.map(text).join(','))
    saveFile(dated(config.fileName ?? 'export', 'csv'), `\ufeff${content.join('\r\n')}`, 'text/csv;charset=utf-8')
  },
}

/** Excel's own column width. */
const USUAL_WIDTH = 8.43

publish({ ExportService })
declare module '#utils/modules' {
  interface Modules {
    ExportService: typeof ExportService
  }
}
