// The formulas of a workbook, worked out anew after a change.
import type { Cell, CellErrorValue, Workbook, Worksheet } from 'exceljs'
import { dateOf, isDated, serialOfDate } from '#utils/papers/cell-format'
import { evaluate, type CellValue, type Reference, referencesOf, SheetError } from './formula'

const MAX_CELLS = 20_000

type Result = CellValue | Date | CellErrorValue | undefined

/** Days are numbers to a formula; what stands in a cell in several colours is its text. */
function plain(value: unknown): CellValue {
  if (value === undefined || value === null) return null
  if (value instanceof Date) return serialOfDate(value)
  if (typeof value !== 'object') return value as CellValue
  if ('error' in value) return new SheetError(String(value.error))
  if ('richText' in value) return (value.richText as { text: string }[]).map(({ text }) => text).join('')
  if ('text' in value) return String(value.text)
  throw new Error('Unknown kind of cell')
}

interface Area {
  page: Worksheet
  top: number
  left: number
  bottom: number
  right: number
}
const isWithin = ({ page, top, left, bottom, right }: Area, cell: Cell) =>
  cell.worksheet === page && +cell.row >= top && +cell.row <= bottom && +cell.col >= left && +cell.col <= right

/**
 * After a change: what rests on the changed cell is worked out anew, all else keeps its result. No result is better than
 * one from before the change: a spreadsheet program fills it in when it opens the file.
 */
export function recalculate(book: Workbook, changed?: Cell) {
  const formulas: Cell[] = []
  for (const sheet of book.worksheets)
    sheet.eachRow((row) =>
      row.eachCell((cell) => {
        if (cell.formula) formulas.push(cell)
      }),
    )

  /** Undefined for a sheet that there is not. */
  function areaOf(own: Worksheet, { sheet, from, to }: Reference): Area | undefined {
    const page = sheet === undefined ? own : book.getWorksheet(sheet)
    if (!page) return undefined
    const [first, last] = [page.getCell(from), page.getCell(to)]
    return { page, top: +first.row, left: +first.col, bottom: +last.row, right: +last.col }
  }

  const following = new Map<Cell, boolean>()
  function follows(cell: Cell): boolean {
    if (!changed) return true
    const known = following.get(cell)
    if (known !== undefined) return known
    following.set(cell, false) // goes round in a circle
    const references = referencesOf(cell.formula)
    const found =
      !references ||
      references.some((reference) => {
        const area = areaOf(cell.worksheet, reference)
        if (!area || isWithin(area, changed)) return true
        if (reference.from !== reference.to) return formulas.some((one) => isWithin(area, one) && follows(one))
        const one = area.page.getCell(reference.from)
        return !!one.formula && follows(one)
      })
    following.set(cell, found)
    return found
  }

  /** Tables that many formulas look into are read once. */
  const read = new Map<string, CellValue[][]>()
  function valuesOf(own: Worksheet, reference: Reference): CellValue[][] {
    const area = areaOf(own, reference)
    if (!area) throw new SheetError('#REF!')
    const { page, top, left, bottom, right } = area
    const key = `${page.id}!${reference.from}:${reference.to}`
    const known = read.get(key)
    if (known) return known
    if ((bottom - top + 1) * (right - left + 1) > MAX_CELLS) throw new Error('Too many cells')
    const values = Array.from({ length: bottom - top + 1 }, (_, row) =>
      Array.from({ length: right - left + 1 }, (__, column) => valueOf(page.getCell(top + row, left + column))),
    )
    read.set(key, values)
    return values
  }
  function valueOf(cell: Cell): CellValue {
    if (!cell.formula) return cell.isMerged && cell.master !== cell ? null : plain(cell.value)
    const result = resultOf(cell)
    if (result === undefined) throw new Error(`${cell.address} is not known`)
    return plain(result)
  }

  const results = new Map<Cell, Result>()
  /** Undefined for what only a spreadsheet program can work out. */
  function resultOf(cell: Cell): Result {
    if (cell.result !== undefined && !follows(cell)) return cell.result // of empty texts the file keeps none
    if (results.has(cell)) return results.get(cell)
    results.set(cell, undefined) // goes round in a circle
    let result: Result
    try {
      const value = evaluate(cell.formula, (reference) => valuesOf(cell.worksheet, reference))
      // A time alone stays a number: books that count from 1904 know no day before.
      result = typeof value === 'number' && value >= 1 && isDated(cell.numFmt) ? dateOf(value) : (value ?? 0)
    } catch (error) {
      result = error instanceof SheetError ? ({ error: error.message } as CellErrorValue) : undefined
    }
    results.set(cell, result)
    return result
  }

  // In the model, and all at once: a result of 0, or of no text, is lost on its way through `value`.
  for (const [cell, result] of formulas.filter(follows).map((one) => [one, resultOf(one)] as const))
    cell.model.result = result
  book.calcProperties.fullCalcOnLoad = true
}
