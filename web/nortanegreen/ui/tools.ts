// `TI`: how the footprint's screens read and write numbers, times and files.
import { instantOf, showDay, showDayTime } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { publish } from '#utils/modules'
import { readAmount, showNumber } from '#utils/numbers'
import { saveFile } from '#utils/papers/save-file'
import { csvCell, unaccented } from '#utils/text'
import { maId } from '#nortanegreen/store/entries'

export interface CsvColumn<Row> {
  nhan: string
  lay: (row: Row) => unknown
}

export const tools = {
  /** For markup that is built as text. Templates escape by themselves: there it would show "&amp;". */
  e: escapeHtml,
  $: (selector: string) => document.querySelector<HTMLElement>(selector),
  $$: (selector: string, root: ParentNode = document) => [...root.querySelectorAll<HTMLElement>(selector)],
  /** One element from markup. */
  tu: (markup: string) => {
    const template = document.createElement('template')
    template.innerHTML = markup.trim()
    return template.content.firstElementChild as HTMLElement
  },
  /** A data attribute's text as the id that the lists use. */
  maId: (text: string | null | undefined) => maId(text ?? ''),

  so: (value: unknown, decimals = 0) => showNumber(value, decimals),
  soLuong: (value: unknown, decimals?: number) => showNumber(value, decimals),
  /** A fraction as a percentage: 0.05 → "5,0%". */
  pct: (fraction: number | null | undefined, decimals = 1) =>
    fraction == null ? '' : `${showNumber(fraction * 100, decimals)}%`,
  /** Kilograms of CO2 equivalents per kilogram of product. */
  cfp: (value: unknown) => showNumber(value, 4),
  /** A typed quantity: "1.234,5", "1,234.5" and "1.234" alike are over a thousand. Null for nothing, NaN for no number. */
  docSo: (value: unknown): number | null => {
    if (value == null || (typeof value === 'string' && !value.trim())) return null
    return readAmount(value) ?? NaN
  },
  /** A quantity as the text of a field, from which `docSo` reads the same number. */
  amountText: (value: number | null | undefined) => {
    const text = value == null ? '' : String(value).replace('.', ',')
    return readAmount(text) === (value ?? null) ? text : `${text}0`
  },
  /** A stored time (UTC) as day and time here; a day alone stays one. */
  ngay: (stored: string | null | undefined) => {
    if (!stored) return ''
    return /^\d{4}-\d\d-\d\d \d/.test(stored)
      ? showDayTime(new Date(`${stored.replace(' ', 'T')}Z`))
      : /^\d{4}-\d\d-\d\d$/.test(stored)
        ? showDay(stored)
        : instantOf(stored)
          ? showDayTime(stored)
          : stored
  },
  /** The rows of which one of the fields holds the text; accents and case do not matter. */
  loc: <Row extends object>(rows: readonly Row[], text: string, fields: readonly (keyof Row & string)[]) => {
    const wanted = unaccented(text).trim()
    return wanted ? rows.filter((row) => fields.some((field) => unaccented(row[field]).includes(wanted))) : [...rows]
  },

  /** Numbers stay as they are; the mark in front lets spreadsheets read Vietnamese. */
  sangCSV: <Row>(rows: readonly Row[], columns: readonly CsvColumn<Row>[]) => {
    const lines = [columns.map(({ nhan }) => nhan), ...rows.map((row) => columns.map(({ lay }) => lay(row)))]
    return `\uFEFF${lines.map((line) => line.map(csvCell).join(',')).join('\r\n')}`
  },
  taiXuong: (name: string, text: string) => saveFile(name, text, 'text/csv;charset=utf-8'),
}

publish({ TI: tools })
