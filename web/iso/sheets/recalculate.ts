// The formulas of a workbook, worked out anew after a change.
import type { Cell, CellErrorValue, Workbook, Worksheet } from 'exceljs'
import { dateOf, evaluate, type One, referencesOf, SheetError, serialOf } from './formula'

const MOST = 20_000

type Result = One | Date | CellErrorValue | undefined

/** Days are numbers to a formula; what stands in a cell in several colours is its text. */
function plain(value: unknown): One {
  if (value === undefined || value === null) return null
  if (value instanceof Date) return serialOf(value)
  if (typeof value !== 'object') return value as One
  if ('error' in value) throw new SheetError(String(value.error))
  if ('richText' in value) return (value.richText as { text: string }[]).map(({ text }) => text).join('')
  if ('text' in value) return String(value.text)
  throw new Error('Unknown kind of cell')
}

function cellsOf(sheet: Worksheet, from: string, to: string): Cell[][] {
  const [first, last] = [sheet.getCell(from), sheet.getCell(to)]
  const [top, left, bottom, right] = [first.row, first.col, last.row, last.col].map(Number) as [
    number,
    number,
    number,
    number,
  ]
  if ((bottom - top + 1) * (right - left + 1) > MOST) throw new Error('Too many cells')
  return Array.from({ length: bottom - top + 1 }, (_, row) =>
    Array.from({ length: right - left + 1 }, (__, column) => sheet.getCell(top + row, left + column)),
  )
}

/**
 * After a change: what rests on the changed cell is worked out anew, all else keeps its result. No result is better than
 * one from before the change: a spreadsheet program fills it in when it opens the file.
 */
export function recalculate(book: Workbook, changed?: Cell) {
  const sheetOf = (own: Worksheet, name?: string) => (name === undefined ? own : book.getWorksheet(name))
  const key = (cell: Cell) => `${cell.worksheet.id}!${cell.address}`

  const following = new Map<string, boolean>()
  function follows(cell: Cell): boolean {
    if (!changed) return true
    const known = following.get(key(cell))
    if (known !== undefined) return known
    following.set(key(cell), false) // goes round in a circle
    const references = referencesOf(cell.formula)
    const found =
      !references ||
      references.some(({ sheet, from, to }) => {
        const page = sheetOf(cell.worksheet, sheet)
        if (!page) return true
        try {
          return cellsOf(page, from, to).some((row) =>
            row.some((one) => key(one) === key(changed) || (!!one.formula && follows(one))),
          )
        } catch {
          return true
        }
      })
    following.set(key(cell), found)
    return found
  }

  const results = new Map<string, Result>()
  /** Undefined for what only a spreadsheet program can work out. */
  function resultOf(cell: Cell): Result {
    if (cell.result !== undefined && !follows(cell)) return cell.result // of empty texts the file keeps none
    if (results.has(key(cell))) return results.get(key(cell))
    results.set(key(cell), undefined) // goes round in a circle
    let result: Result
    try {
      const value = evaluate(cell.formula, ({ sheet, from, to }) => {
        const page = sheetOf(cell.worksheet, sheet)
        if (!page) throw new SheetError('#REF!')
        return cellsOf(page, from, to).map((row) =>
          row.map((one) => {
            if (!one.formula) return one.isMerged && one.master !== one ? null : plain(one.value)
            const worked = resultOf(one)
            if (worked === undefined) throw new Error(`${one.address} is not known`)
            return plain(worked)
          }),
        )
      })
      const isDay =
        typeof value === 'number' && /[dy]/i.test((cell.numFmt ?? '').replace(/"[^"]*"|\[[^\]]*\]|\\./g, ''))
      result = isDay ? dateOf(value) : (value ?? 0)
    } catch (error) {
      result = error instanceof SheetError ? ({ error: error.message } as CellErrorValue) : undefined
    }
    results.set(key(cell), result)
    return result
  }

  const cells: Cell[] = []
  for (const sheet of book.worksheets)
    sheet.eachRow((row) =>
      row.eachCell((cell) => {
        if (cell.formula && follows(cell)) cells.push(cell)
      }),
    )
  // In the model: a result of 0, or of no text, is lost on its way through `value`.
  for (const [cell, result] of cells.map((one) => [one, resultOf(one)] as const)) cell.model.result = result
  book.calcProperties.fullCalcOnLoad = true
}
