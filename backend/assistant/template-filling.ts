// Fills a person's own workbook with the rows of a report: as many rows as there are, the rest moves along.
import type { Cell, CellValue, Style, Worksheet } from 'exceljs'
import type { TemplateDefinition } from '#utils/assistant/protocol'
import { round, sum } from '#utils/numbers'
import { notAdded, type Row } from './report-form'
import { filledText, type TitlePeriod } from './template-reading'

/**
 * Gives the new number of a row that a formula names. `place` tells whether it stands alone or is
 * the first or last row of a range.
 */
type Refer = (row: number, fixed: boolean, place: 'alone' | 'first' | 'last') => number

/** Changes the rows that a formula names. Texts in it, and cells of other sheets, stay. */
export function withRows(formula: string, refer: Refer) {
  // Texts and cells of other sheets come first in the pattern, so they are matched whole and
  // returned unchanged. Ranges come before single cells so that their ends are told apart. The
  // lookahead keeps function names such as LOG10( from being read as cells.
  const cell = String.raw`(\$?[A-Z]{1,3})(\$?)(\d+)`
  const form = new RegExp(
    String.raw`"[^"]*"|(?:'[^']*'|[\w.]+)![$A-Z\d:]+|\b${cell}:${cell}\b|(?<![\w.$])${cell}(?![\w(.])`,
    'g',
  )
  return formula.replace(form, (all, ...parts: (string | undefined)[]) => {
    const [a, aFixed, aRow, b, bFixed, bRow, c, cFixed, cRow] = parts
    if (aRow) return `${a}${aFixed}${refer(+aRow, !!aFixed, 'first')}:${b}${bFixed}${refer(+bRow!, !!bFixed, 'last')}`
    return cRow ? `${c}${cFixed}${refer(+cRow, !!cFixed, 'alone')}` : all
  })
}

interface Kept {
  height?: number
  cells: { value: CellValue; formula?: string; style: Partial<Style> }[]
}

/**
 * Copies what a row holds before `fillSheet` writes over it.
 */
function keep(sheet: Worksheet, row: number, width: number): Kept {
  const { height } = sheet.getRow(row)
  const cells = Array.from({ length: width }, (_, at) => {
    const cell = sheet.getCell(row, at + 1)
    return { value: cell.value, formula: cell.formula || undefined, style: cell.style }
  })
  return { height, cells }
}

export interface Filling extends TitlePeriod {
  rows: readonly Row[]
  /** Of all that was bought, where the template has a row for it. */
  purchases: Row
  /** Names of all production teams: titles hold one. */
  teams: readonly string[]
}

const ofRow = (address: string) => Number(/\d+$/.exec(address)![0])

/**
 * Works in a fixed order: remember the rows, undo merges, write data and lower rows, merge again,
 * then fill in totals and titles. Nothing may be written before it is remembered, because new rows
 * can land on old ones.
 */
export function fillSheet(
  sheet: Worksheet,
  definition: TemplateDefinition,
  { rows, purchases, teams, ...period }: Filling,
) {
  const { hangDuLieu: first, hangCuoiDuLieu: last, cot, dongDacBiet, oSo, oChu } = definition
  const width = Math.max(sheet.columnCount, 1)
  const height = Math.max(sheet.rowCount, last)
  // At least one data row stays, even for a report without rows. With data rows 8 to 9 and five
  // records, `end` is 12 and `moved` 3; with no record they are 8 and -1.
  const end = first + Math.max(1, rows.length) - 1
  const moved = end - last
  // With those numbers SUM(E8:E9) becomes SUM(E8:E12), because a range that ends at the last data
  // row has to grow with the data. Row 10 becomes 13. Rows inside the data keep their number, but
  // never go past `end`.
  const moves: Refer = (row, _, place) => {
    if (place === 'last' && row >= last) return row + moved
    return row > last ? row + moved : Math.min(row, end)
  }
  const written = ({ value, formula }: Kept['cells'][number], refer: Refer): CellValue =>
    formula ? { formula: withRows(formula, refer) } : value

  const model = [first, last].map((row) => keep(sheet, row, width)) as [Kept, Kept]
  const below = Array.from({ length: height - last }, (_, at) => keep(sheet, last + 1 + at, width))
  // Merges are undone before cells move, since a value written to a covered cell would land in the
  // top left one.
  const merged = (sheet.model.merges as unknown as string[]).filter((range) => ofRow(range.split(':')[0]!) >= first)
  for (const range of merged) sheet.unMergeCells(range)

  const fieldAt = new Map(cot.flatMap(({ cot: letters, truong }) => (truong ? [[letters, truong] as const] : [])))
  const put = (row: number, { height: tall, cells }: Kept, valueOf: (cell: Cell, at: number) => CellValue) => {
    if (tall) sheet.getRow(row).height = tall
    for (const [at, { style }] of cells.entries()) {
      const cell = sheet.getCell(row, at + 1)
      cell.value = valueOf(cell, at)
      cell.style = style
    }
  }
  const letters = Array.from({ length: width }, (_, at) => sheet.getColumn(at + 1).letter)
  const shown = (value: string | number | undefined) => (typeof value === 'number' ? round(value, 2) : (value ?? null))

  // What lies above may name rows that move.
  for (let row = 1; row < first; row++)
    for (let column = 1; column <= width; column++) {
      const cell = sheet.getCell(row, column)
      if (cell.formula) cell.value = { formula: withRows(cell.formula, moves) }
    }
  for (let row = first; row <= end; row++) {
    const record = rows[row - first]
    // The last row takes the look of the template's last data row, which may have a closing
    // border.
    const like = row === end && last > first ? model[1] : model[0]
    put(row, like, (_, at) => {
      const field = fieldAt.get(letters[at]!)
      if (field) return record ? (field === 'stt' ? row - first + 1 : shown(record[field])) : null
      // Columns without a field repeat the formula of the first data row; plain values there are
      // not copied.
      const { formula } = model[0].cells[at]!
      if (!formula || !record) return null
      // =E8*2 from the first data row 8 becomes =E10*2 in row 10, while $E$8 still points to row
      // 8.
      return {
        formula: withRows(formula, (named, fixed) => (named === first && !fixed ? row : moves(named, fixed, 'alone'))),
      }
    })
  }
  for (const [at, kept] of below.entries()) put(end + 1 + at, kept, (_, column) => written(kept.cells[column]!, moves))
  // Runs only when the sheet got shorter, and empties the old rows left at the bottom.
  for (let row = height + moved + 1; row <= height; row++)
    put(row, { cells: below.at(-1)?.cells.map(() => ({ value: null, style: {} })) ?? [] }, () => null)
  for (const range of merged) {
    const [from, to] = range.split(':') as [string, string]
    // Merges inside the data are not restored, as the number of rows has changed. Those below move
    // along.
    if (ofRow(from) > last)
      sheet.mergeCells([from, to].map((address) => address.replace(/\d+$/, String(ofRow(address) + moved))).join(':'))
  }

  // Totals
  const total = (field: string) => {
    const values = rows.flatMap((row) => (typeof row[field] === 'number' ? row[field] : []))
    // Undefined means no total: no numbers, a field that must not be added up, or the running
    // number.
    return values.length && !notAdded.includes(field) && field !== 'stt' ? sum(values) : undefined
  }
  const bought = (field: string) => (typeof purchases[field] === 'number' ? purchases[field] : undefined)
  const withPurchases = dongDacBiet.some(({ loai }) => loai === 'thu_mua')
  for (const { hang, loai } of dongDacBiet)
    for (const [column, field] of fieldAt) {
      const own = total(field)
      if (own === undefined || hang <= last) continue
      // With 1200 of its own and 300 bought, 'tong' shows 1200, 'thu_mua' 300 and 'tong_cong'
      // 1500. Without a purchase row in the template 'tong_cong' stays 1200, so that no sum
      // includes an amount that is not shown.
      const value =
        loai === 'thu_mua' ? bought(field) : own + ((loai === 'tong_cong' && withPurchases && bought(field)) || 0)
      sheet.getCell(`${column}${hang + moved}`).value = shown(value)
    }
  // Addresses in the definition are those of the template, so they are moved like the rows.
  const placeOf = (address: string) => address.replace(/\d+$/, String(moves(ofRow(address), false, 'alone')))
  for (const { o, truong } of oSo) sheet.getCell(placeOf(o)).value = shown(total(truong))
  for (const { o } of oChu) {
    const cell = sheet.getCell(placeOf(o))
    cell.value = filledText(cell.text, period, teams)
  }
}
