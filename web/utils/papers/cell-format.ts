// What a cell of a workbook shows: its number by the cell's format, as spreadsheet programs write it in this country.
import type { Cell } from 'exceljs'
import { showDay } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'

const DAY = 86_400_000
const FIRST = Date.UTC(1899, 11, 30)
/** Days since the end of 1899, as workbooks keep them. */
export const serialOfDate = (day: Date) => (+day - FIRST) / DAY
export const dateOf = (serial: number) => new Date(Math.round(FIRST + serial * DAY))

type Format = string | number | undefined

/** Without words, colours and widths that stand in the format, and of its cases the first. */
const signs = (format: Format = '') =>
  String(format)
    .replace(/"[^"]*"|\\.|[_*].|\[(?!(?:h+|m+|s+)\])[^\]]*\]/gi, '')
    .split(';', 1)[0]!

/** Is a number with this format a day or a time? */
export const isDated = (format: Format) => /[dyhms]/i.test(signs(format))

const countOf = (text: string, sign: RegExp) => text.match(sign)?.length ?? 0

/** Days as "30/12/2026" and times as "07:30", however the format orders them: so they are typed, too. */
export function shownAs(value: number, format: Format): string {
  if (!Number.isFinite(value)) return ''
  const form = signs(format)
  if (isDated(format)) {
    const isTime = /[hs]|:m/i.test(form)
    return [!isTime || /[dy]/i.test(form) ? showDay(value) : '', isTime ? clock(value, form) : ''].join(' ').trim()
  }
  const isGeneral = !/[0#]/.test(form) || /[E/]/.test(form)
  const [whole = '', part = ''] = isGeneral ? [] : form.split('.')
  const number = round(form.includes('%') ? value * 100 : value, isGeneral ? 9 : countOf(part, /[0#?]/g))
  const text = showNumber(number, Math.max(countOf(part, /0/g), String(number).split('.')[1]?.length ?? 0))
  const digits = whole.includes(',') ? text : text.replaceAll('.', '')
  return digits.replace(/\d+/, (first) => first.padStart(countOf(whole, /0/g), '0')) + (form.includes('%') ? '%' : '')
}

/** "[h]" counts the hours of all days. */
function clock(value: number, form: string) {
  const seconds = Math.round((form.includes('[') ? value : value - Math.floor(value)) * 86_400)
  const parts = [seconds / 3600, (seconds / 60) % 60, seconds % 60]
  return parts
    .slice(0, /s/i.test(form) ? 3 : 2)
    .map((part) => String(Math.floor(part)).padStart(2, '0'))
    .join(':')
}

/** The rest of a merged area shows nothing. */
export function shownCell(cell: Cell): string {
  if (cell.isMerged && cell.master !== cell) return ''
  let value = cell.formula ? cell.result : cell.value // in `value` a formula's result of 0 is missing
  if (value instanceof Date) value = serialOfDate(value)
  if (typeof value === 'number') return shownAs(value, cell.numFmt)
  if (value === null || value === undefined) return ''
  if (typeof value !== 'object') return String(value)
  if ('error' in value) return value.error
  return 'richText' in value ? value.richText.map(({ text }) => text).join('') : cell.text
}
