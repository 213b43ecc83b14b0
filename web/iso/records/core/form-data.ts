// What is typed into an online form: rows of its tables, computed fields, what is missing, and how a value reads.
import type { FormSchemaField } from '#records/iso-documents'
import { showDay } from '#utils/dates'
import { fmEval } from './formula'

/** Values by the keys of their fields; under the key of a table the list of its rows. */
export type FormValues = Record<string, unknown>
type Fields = readonly FormSchemaField[]

export const isTable = ({ type }: FormSchemaField) => type === 'table'
export const labelOf = ({ label, name }: FormSchemaField) => label || name

/** The rows that are stored, or typed, under a table's key. */
export const rowsOf = (values: FormValues | undefined, { name }: FormSchemaField) =>
  Array.isArray(values?.[name]) ? (values[name] as FormValues[]) : []

/** Nothing typed yet: every table has one row. */
export const startForm = (fields: Fields): FormValues =>
  Object.fromEntries(fields.filter(isTable).map(({ name }) => [name, [{}]]))

const valueOf = (field: FormSchemaField, values: FormValues) =>
  field.type === 'checkbox' && !field.computed ? !!values[field.name] : (values[field.name] ?? '')

const scopeOf = (fields: Fields, values: FormValues) =>
  Object.fromEntries(fields.map((field) => [field.name, valueOf(field, values)]))

const isEmpty = (value: unknown) => value === '' || value === null || value === undefined

const MEASURED = ['number', 'date', 'time']
const VERDICTS = ['Đạt', 'Không đạt']

/**
 * The measured fields that a formula rests on, also by way of other computed ones. One that the form no longer has is never
 * filled in.
 */
function measuredBy(formula: string, fields: Fields, seen = new Set<FormSchemaField>()): FormSchemaField[] {
  const names = formula.replace(/'[^']*'|"[^"]*"/g, '').match(/[A-Za-z_]\w*\b(?!\s*\()/g) ?? []
  return names.flatMap((name) => {
    const field = fields.find((one) => one.name === name)
    if (!field) return /^(true|false)$/i.test(name) ? [] : { name }
    if (seen.has(field)) return []
    seen.add(field)
    if (field.computed) return measuredBy(field.formula ?? '', fields, seen)
    return MEASURED.includes(field.type ?? '') ? [field] : []
  })
}

/** Nothing passes or fails of which no figure has been taken; nor does it pass before all are that the form demands. */
function resultOf({ formula = '' }: FormSchemaField, scope: FormValues, fields: Fields) {
  const result = fmEval(formula, scope)
  if (!VERDICTS.includes(result)) return result
  const measured = measuredBy(formula, fields)
  const missing = measured.filter(({ name }) => isEmpty(scope[name]))
  const isOpen = result === VERDICTS[0] && missing.some(({ required }) => required)
  return isOpen || (missing.length && missing.length === measured.length) ? '' : result
}

/** In the order of the form: a formula sees the computed fields before it as they are now, later ones as they were. */
export function fmRecalcAll(fields: Fields, values: FormValues) {
  const compute = (list: Fields, into: FormValues, scope: FormValues) => {
    for (const field of list)
      if (field.computed) into[field.name] = scope[field.name] = resultOf(field, scope, [...list, ...plain])
  }
  const plain = fields.filter((field) => !isTable(field))
  const scope = scopeOf(plain, values)
  compute(plain, values, scope)
  for (const table of fields.filter(isTable))
    for (const row of rowsOf(values, table)) {
      const columns = table.columns ?? []
      compute(columns, row, { ...scope, ...scopeOf(columns, row) })
    }
}

/**
 * The form as it is stored, and the required entries that are missing. Rows in which nobody filled in anything are left
 * out, whatever their formulas made of it.
 */
export function fmCollect(fields: Fields, values: FormValues): { data: FormValues; missing: string[] } {
  const data: FormValues = {}
  const missing: string[] = []
  for (const field of fields) {
    const { name, required, computed, columns = [] } = field
    if (!isTable(field)) {
      data[name] = valueOf(field, values)
      if (required && !computed && (isEmpty(data[name]) || data[name] === false)) missing.push(labelOf(field))
      continue
    }
    const typed = columns.some((column) => !column.computed) ? columns.filter((column) => !column.computed) : columns
    const rows = rowsOf(values, field)
      .map((row) => scopeOf(columns, row))
      .filter((row) => typed.some((column) => !isEmpty(row[column.name]) && row[column.name] !== false))
    for (const column of columns)
      if (column.required && !column.computed && rows.some((row) => isEmpty(row[column.name])))
        missing.push(`${labelOf(field)} → ${labelOf(column)}`)
    if (required && !rows.length) missing.push(labelOf(field))
    data[name] = rows
  }
  return { data, missing }
}

/** Money, weights of goods and counts: their thousands are parted by points. Scales and gauges give decimals. */
const AMOUNT_UNIT = /^(đ|₫|đồng|vn[dđ]|kg|lít|cây|con|cái|chiếc|bao|bành|hộp|thùng|tờ|người|công)(?![\p{L}\d])/iu
const AMOUNT_NAME = /số lượng|số tiền|thành tiền|đơn giá|khối lượng/iu

/** How a number is typed into this field, and read. Goods and money are from 0; a freezer's degrees are below. */
export function numberFormOf({ label, unit = '' }: FormSchemaField) {
  const amount = unit.trim() ? AMOUNT_UNIT.test(unit.trim()) : AMOUNT_NAME.test(label ?? '')
  return { amount, signed: !amount && unit.trim() !== '%', unit: unit.trim() }
}

/** A stored value as people read it; '' for none. */
export function shownValue(field: FormSchemaField, value: unknown): string {
  const { type, computed } = field
  if (type === 'checkbox' && !computed) return value ? '☑' : '☐'
  const text = String(value ?? '')
  if (type === 'date') return showDay(text) || text
  if ((type !== 'number' && !computed) || !/^-?\d+(\.\d+)?$/.test(text)) return text
  const [whole = '', decimals] = text.split('.')
  const parted = numberFormOf(field).amount ? whole.replace(/\B(?=(\d{3})+$)/g, '.') : whole
  return decimals ? `${parted},${decimals}` : parted
}
