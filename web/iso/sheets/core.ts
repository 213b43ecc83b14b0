// Cells of a workbook as people read and type them.
import type { Cell, CellValue } from 'exceljs'
import { dayOf, isDay, showDay } from '#utils/dates'
import { readNumber, showNumber } from '#utils/numbers'

const isFormula = (value: CellValue) =>
  !!value && typeof value === 'object' && ('formula' in value || 'sharedFormula' in value)
/** What is worked out, and the rest of a merged area, is not typed over. */
export const isFixed = (cell: Cell) => isFormula(cell.value) || (cell.isMerged && cell.master !== cell)

export function shownCell(cell: Cell): string {
  if (cell.isMerged && cell.master !== cell) return ''
  let { value } = cell
  if (isFormula(value)) value = cell.result // in `value` a result of 0 is missing
  if (value instanceof Date) return showDay(value.toISOString().slice(0, 10)) // workbooks know no time zone
  if (typeof value === 'number') return showNumber(value)
  if (value === null || value === undefined) return ''
  if (typeof value !== 'object') return String(value)
  if ('error' in value) return value.error
  return 'richText' in value ? value.richText.map(({ text }) => text).join('') : cell.text
}

/** Numbers and days stay what they are; "007" and texts stay texts. */
export function typedCell(text: string, before: CellValue): CellValue {
  const typed = text.trim()
  if (!typed) return null
  const day = /^\d{1,2}\/\d{1,2}\/\d{4}$/.test(typed) ? dayOf(typed) : ''
  if (isDay(day)) return new Date(`${day}T00:00:00Z`)
  if (
    (typeof before === 'string' && before.trim()) ||
    /^0\d/.test(typed) ||
    !/^-?[\d.,]+%?$/.test(typed) ||
    typed.endsWith('%')
  )
    return text
  // As the cells show them: a dot parts thousands, a comma decimals.
  const grouped = /^-?\d{1,3}(\.\d{3})+(,\d+)?$/.test(typed)
  return readNumber(grouped ? typed.replaceAll('.', '') : typed) ?? text
}
