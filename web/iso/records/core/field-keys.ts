// The keys of form fields: made from their labels once, and kept for ever, because filled-in values lie under them.
import type { FormSchemaField } from '#records/iso-documents'
import { unaccented } from '#utils/text'

const VALID = /^[a-z][a-z0-9_]*$/i
/** What a new field has until the form is saved. */
const PLACEHOLDER = /^field_\d+$/

/** "Ngày áp dụng" → `ngayApDung`; the key is taken from then on. */
export function keyFromLabel(label: string, taken: Set<string>): string {
  const words = unaccented(label)
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()
    .split(' ')
  const upper = (word: string) => word.charAt(0).toUpperCase() + word.slice(1)
  let key = words[0]! + words.slice(1).map(upper).join('')
  if (!/^[a-z]/.test(key)) key = `truong${upper(key)}`
  let free = key
  for (let n = 2; taken.has(free); n++) free = `${key}${n}`
  taken.add(free)
  return free
}

const labelled = ({ label }: FormSchemaField) => !!label?.trim()
const isKept = ({ name }: FormSchemaField) => VALID.test(name) && !PLACEHOLDER.test(name)
const keptKeys = (fields: readonly FormSchemaField[]) => new Set(fields.filter(isKept).map(({ name }) => name))

/** A field has its key from the moment that a formula names it. */
export function keyOf(field: FormSchemaField, fields: readonly FormSchemaField[]): string {
  if (!isKept(field)) field.name = keyFromLabel(field.label ?? '', keptKeys(fields))
  return field.name
}

/** Gives each field that has none its key; tells what is wrong with the form, or ''. */
export function keyFields(fields: FormSchemaField[]): string {
  const taken = keptKeys(fields)
  for (const field of fields) {
    if (!labelled(field)) continue
    if (!isKept(field)) field.name = keyFromLabel(field.label!, taken)
    if (field.type !== 'table') continue
    const columns = keptKeys(field.columns ?? [])
    const seen = new Set<string>()
    for (const column of field.columns ?? []) {
      if (!isKept(column) || seen.has(column.name)) column.name = keyFromLabel(column.label ?? '', columns)
      seen.add(column.name)
    }
  }
  if (!fields.every(labelled)) return 'Trường nào cũng cần có tên'
  const nameless = fields.find(({ type, columns = [] }) => type === 'table' && !columns.every(labelled))
  if (nameless) return `Bảng "${nameless.label}": cột nào cũng cần có tên`
  if (new Set(fields.map(({ name }) => name)).size < fields.length) return 'Khóa các trường phải duy nhất'
  return fields.every(({ name }) => VALID.test(name)) ? '' : 'Khóa phải bắt đầu bằng chữ, chỉ dùng chữ/số/_'
}

export interface FormProposal {
  headerFields?: FormSchemaField[]
  tableColumns?: FormSchemaField[]
  signatures?: { name: string; label: string }[]
  title?: string
  notes?: string
}

/** Single fields, then one table, then the signatures. */
export function fieldsOfProposal({ headerFields = [], tableColumns = [], signatures = [], title }: FormProposal) {
  const fields: FormSchemaField[] = [...headerFields]
  if (tableColumns.length) {
    const label = `Bảng theo dõi${title ? ` — ${title}` : ''}`
    fields.push({ name: 'bang_theo_doi', label, type: 'table', columns: tableColumns })
  }
  for (const { name, label } of signatures) fields.push({ name, label, type: 'signature' })
  return fields
}
