// Cells of a workbook as people type them.
import type { Cell, CellValue } from 'exceljs'
import { dayOf, isDay } from '#utils/dates'
import { readShown } from '#utils/numbers'
import { dateOf, isDated, serialOfDate } from '#utils/papers/cell-format'
import { DAY_FORMAT } from '#utils/papers/excel'

/** What is worked out, and the rest of a merged area, is not typed over. */
export const isFixed = (cell: Cell) => !!cell.formula || (cell.isMerged && cell.master !== cell)

/** "7:30" as a part of a day; null for what is no time. */
function partOfDay(typed: string) {
  const [, hours, minutes, seconds = 0] = /^(\d+):([0-5]\d)(?::([0-5]\d))?$/.exec(typed) ?? []
  return hours ? (+hours * 3600 + +minutes! * 60 + +seconds) / 86_400 : null
}

/** Numbers, days and times stay what they are; "007" and texts stay texts. */
export function typedCell(text: string, before: CellValue, format = ''): CellValue {
  const typed = text.trim()
  if (!typed) return null
  const [date = '', time] = typed.split(/\s+/)
  const day = /^\d{1,2}\/\d{1,2}\/\d{4}$/.test(date) ? dayOf(date) : ''
  const since = time ? partOfDay(time) : 0
  if (isDay(day) && since !== null) return dateOf(serialOfDate(new Date(day)) + since)
  if (typeof before === 'string' && before.trim()) return text
  const part = partOfDay(typed)
  if (part !== null) return part
  if (/^0\d/.test(typed) || !/^-?[\d.,]+%?$/.test(typed)) return text
  // As the cells show them: a dot parts thousands, a comma decimals.
  const number = readShown(typed)
  return number === null ? text : /%/.test(typed + format) ? number / 100 : number
}

/** What was typed goes into the cell, which shows it so unless its own format does. */
export function typeInto(cell: Cell, text: string) {
  const value = typedCell(text, cell.value, cell.numFmt)
  cell.value = value
  const isTime = text.includes(':')
  let format = ''
  if (value instanceof Date) format = isTime ? `${DAY_FORMAT} hh:mm` : DAY_FORMAT
  else if (typeof value === 'number') format = isTime ? 'hh:mm' : text.includes('%') ? '0.00%' : ''
  const fits = format === '0.00%' ? cell.numFmt?.includes('%') : isDated(cell.numFmt)
  if (format && !fits) cell.style = { ...cell.style, numFmt: format } // cells share their style
}
