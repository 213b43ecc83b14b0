// The formulas of a workbook, worked out anew after a change: those that need no more than our own formulas know.
import type { Cell, CellValue, Workbook, Worksheet } from 'exceljs'
import { fmEval, type Functions } from '#iso/records/core/formula'

const PARTS = /"[^"]*"|([A-Z]{1,3}\d+):([A-Z]{1,3}\d+)|\b[A-Z]{1,3}\d+\b(?!\()|<>|<=|>=|=|[\^&%!{[']/g
const MOST = 5000

/** Of a spreadsheet, beside those of our own forms. */
const more: Functions = {
  AND: (_, values) => values.every(Boolean),
  OR: (_, values) => values.some(Boolean),
  NOT: (_, [value]) => !value,
  COUNT: (numbers) => numbers.length, // of a range only its numbers come
  INT: ([x = NaN]) => Math.floor(x),
  SQRT: ([x = NaN]) => Math.sqrt(x),
}

/** Undefined for what only a spreadsheet program can work out. */
export function resultOf(cell: Cell, above: readonly string[] = []): CellValue | undefined {
  if (above.includes(cell.address)) return undefined // goes round in a circle
  const sheet = cell.worksheet
  const scope: Record<string, unknown> = {}
  let known = true
  const name = (one: Cell) => {
    const value = one.formula ? resultOf(one, [...above, cell.address]) : one.value
    if (value === undefined || (value !== null && typeof value === 'object')) known = false
    scope[one.address] = value ?? undefined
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
  const result = fmEval(formula.replace(/\bAVERAGE\(/gi, 'AVG('), scope, more)
  if (result === '') return formula.includes('""') ? '' : undefined // IF(…, "") means it; else it cannot be worked out
  if (result === 'NaN' || /Infinity/.test(result)) return undefined
  return /^-?\d+(\.\d+)?$/.test(result) ? Number(result) : result
}

function cellsOf(sheet: Worksheet, from: string, to: string) {
  const [first, last] = [sheet.getCell(from), sheet.getCell(to)]
  const cells: Cell[] = []
  for (let row = Number(first.row); row <= Number(last.row) && cells.length < MOST; row++)
    for (let column = Number(first.col); column <= Number(last.col); column++) cells.push(sheet.getCell(row, column))
  return cells
}

/** Whether a formula may say something else after this cell has changed. Other sheets are not looked through. */
function follows(cell: Cell, changed: Cell, seen = new Map<string, boolean>()): boolean {
  const known = seen.get(cell.address)
  if (known !== undefined) return known
  seen.set(cell.address, false) // goes round in a circle
  const sheet = cell.worksheet
  const formula = cell.formula.replaceAll('$', '')
  const found =
    formula.includes('!') ||
    sheet !== changed.worksheet ||
    [...formula.matchAll(PARTS)].some(([part, from, to]) => {
      const cells = from ? cellsOf(sheet, from, to!) : /^[A-Z]+\d+$/.test(part) ? [sheet.getCell(part)] : []
      return cells.some((one) => one.address === changed.address || (one.formula && follows(one, changed, seen)))
    })
  seen.set(cell.address, found)
  return found
}

/**
 * After a change: what rests on the changed cell is worked out anew, all else keeps its result. No result is better than
 * one from before the change: a spreadsheet program fills it in when it opens the file.
 */
export function recalculate(book: Workbook, changed?: Cell) {
  for (const sheet of book.worksheets) {
    const known = new Map<string, boolean>()
    sheet.eachRow((row) =>
      row.eachCell((cell) => {
        if (!cell.formula || (changed && !follows(cell, changed, known))) return
        cell.value = { ...(cell.value as object), result: resultOf(cell) } as CellValue
      }),
    )
  }
  book.calcProperties.fullCalcOnLoad = true
}
