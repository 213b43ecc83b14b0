// The formulas of a workbook, worked out anew after a change: those that need no more than our own formulas know.
import type { Cell, CellValue, Workbook, Worksheet } from 'exceljs'
import { fmEval } from '#iso/records/core/formula'

const PARTS = /"[^"]*"|([A-Z]{1,3}\d+):([A-Z]{1,3}\d+)|\b[A-Z]{1,3}\d+\b(?!\()|<>|<=|>=|=|[\^&%!{[']/g
const MOST = 5000

/** Undefined for what only a spreadsheet program can work out. */
export function resultOf(cell: Cell, above: readonly string[] = []): CellValue | undefined {
  if (above.includes(cell.address)) return undefined // goes round in a circle
  const sheet = cell.worksheet
  const scope: Record<string, unknown> = {}
  let known = true
  const name = (one: Cell) => {
    const value = one.formula ? resultOf(one, [...above, cell.address]) : one.value
    if (value === undefined || (value !== null && typeof value === 'object')) known = false
    scope[one.address] = value ?? 0
    return one.address
  }
  const formula = cell.formula.replaceAll('$', '').replace(PARTS, (part, from?: string, to?: string) => {
    if (part.startsWith('"') || part === '<=' || part === '>=') return part
    if (part === '=') return '=='
    if (part === '<>') return '!='
    if (/^\W$/.test(part)) known = false
    else if (from)
      return cellsOf(sheet, from, to!)
        .filter((one) => one.formula || typeof one.value === 'number') // texts in a range do not count
        .map(name)
        .join(',')
    else name(sheet.getCell(part))
    return part
  })
  if (!known) return undefined
  const result = fmEval(formula.replace(/\bAVERAGE\(/gi, 'AVG('), scope)
  if (result === '' || result === 'NaN' || /Infinity/.test(result)) return undefined
  return /^-?\d+(\.\d+)?$/.test(result) ? Number(result) : result
}

function cellsOf(sheet: Worksheet, from: string, to: string) {
  const [first, last] = [sheet.getCell(from), sheet.getCell(to)]
  const cells: Cell[] = []
  for (let row = Number(first.row); row <= Number(last.row) && cells.length < MOST; row++)
    for (let column = Number(first.col); column <= Number(last.col); column++) cells.push(sheet.getCell(row, column))
  return cells
}

/** No result is better than one from before the change: a spreadsheet program fills it in when it opens the file. */
export function recalculate(book: Workbook) {
  for (const sheet of book.worksheets)
    sheet.eachRow((row) =>
      row.eachCell((cell) => {
        if (cell.formula) cell.value = { ...(cell.value as object), result: resultOf(cell) } as CellValue
      }),
    )
  book.calcProperties.fullCalcOnLoad = true
}
