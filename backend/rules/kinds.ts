// Of which kind each member of a record is: text, number, list … Pages search, join and add what records hold, so one
// value of another kind would stop a screen for everybody. `npm run kinds` reads the kinds from the records' types.
import { readFileSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/contract'
import type { Change, Fields, StoredDocument, Value } from '#backend/documents/contract'
import { fromFields, toFields } from '#backend/documents/plain'
import { dayOf, timeOf } from '#utils/dates'
import { LONGEST_TEXT } from '#utils/documents/declared'

/** "text", "none|number", "any"; or with the texts that it may be, or the kinds within lists and maps. */
export type Kind = string | { is?: string; of?: string[]; list?: Kind; map?: Record<string, Kind>; each?: Kind }

const kinds = JSON.parse(readFileSync(`${import.meta.dirname}/kinds.json`, 'utf8')) as Record<string, Kind>
const byPattern = new Map(
  Object.entries(kinds).map(([collection, kind]) => [collection.replace(/\{\w+\}/g, '*'), kind] as const),
)

const OF_VALUE: Record<string, string> = {
  stringValue: 'text',
  integerValue: 'number',
  doubleValue: 'number',
  booleanValue: 'flag',
  timestampValue: 'time',
  nullValue: 'none',
}
const WORDS: Record<string, string> = { text: 'chữ', number: 'số', flag: 'có/không', time: 'thời điểm', none: 'trống' }
const wordsOf = (kind: Kind) => {
  const { is = '', list, map, each } = typeof kind === 'string' ? { is: kind } : kind
  const words = is.split('|').flatMap((one) => WORDS[one] ?? [])
  return [...words, ...(list ? ['danh sách'] : []), ...(map || each ? ['nhóm mục'] : [])].join(' hoặc ')
}

/** Written as text, a record with such a member is an error: whoever shows it gets no screen. */
const UNREADABLE = ['toString', 'valueOf', 'toJSON', '__proto__']
function isReadable(value: Value): boolean {
  if ('arrayValue' in value) return (value.arrayValue.values ?? []).every(isReadable)
  if (!('mapValue' in value)) return true
  const { fields = {} } = value.mapValue
  return !UNREADABLE.some((name) => Object.hasOwn(fields, name)) && Object.values(fields).every(isReadable)
}

/**
 * Where a value is of another kind, and what belongs there; undefined when all fits. Pages look words up in their tables: what
 * is none of them, or "constructor", would stop a screen, too.
 */
function misfit(kind: Kind, value: Value, at: string): string | undefined {
  if (kind === 'any') return isReadable(value) ? undefined : `${at}: không phải là số hoặc chữ`
  const { is = '', of, list, map, each } = typeof kind === 'string' ? { is: kind } : kind
  const wrong = `${at}: không phải là ${wordsOf(kind)}`
  if ('arrayValue' in value) {
    if (!list) return wrong
    for (const [row, one] of (value.arrayValue.values ?? []).entries()) {
      const found = misfit(list, one, `${at} ${row + 1}`)
      if (found) return found
    }
    return undefined
  }
  if ('mapValue' in value) {
    if (!map && !each) return wrong
    for (const [name, one] of Object.entries(value.mapValue.fields ?? {})) {
      const inner = (map && Object.hasOwn(map, name) ? map[name] : undefined) ?? each
      const found = inner && misfit(inner, one, `${at}.${name}`)
      if (found) return found
    }
    return undefined
  }
  if ('doubleValue' in value && !Number.isFinite(Number(value.doubleValue))) return wrong
  if ('stringValue' in value && value.stringValue && is.includes('text')) {
    const { stringValue: word } = value
    // A single word is what records begin with.
    if (of && of.length > 1 ? !of.includes(word) : word in Object.prototype)
      return `${at}: không có "${word.slice(0, 40)}"`
  }
  const fits = is.split('|')
  // An emptied field for a number is stored as null.
  if ('nullValue' in value && fits.includes('number')) return undefined
  const own = OF_VALUE[Object.keys(value)[0]!] // bytes, places and links to documents have none
  return own && fits.includes(own) ? undefined : wrong
}

/** Texts that hold a whole paper, picture, way, notice or record; and a year's yields. */
const MAY_BE_LONG =
  /(json|base64|dataurl|encoded| (image|fullText|extractedText|content|truoc|sau))$|^sanluong_theodoi_sl /i
const lettersOf = (value: Value | undefined) => (value && 'stringValue' in value ? value.stringValue.length : 0)

/**
 * What a change writes that its collection's records never hold. What stood there before is no reason to refuse.
 * `pattern`: of the collection; some documents with settings have kinds of their own.
 */
export function ofOtherKind(pattern: string, { before, after }: Change): string | undefined {
  const kind = byPattern.get(pattern) ?? byPattern.get(after?.path ?? '')
  if (!after || typeof kind !== 'object' || !kind.map) return undefined
  const old: Fields = before?.fields ?? {}
  for (const [name, value] of Object.entries(after.fields)) {
    const member = Object.hasOwn(kind.map, name) ? kind.map[name] : kind.each
    if (old[name] && isDeepStrictEqual(old[name], value)) continue
    // Lists bring it to everybody's device.
    if (lettersOf(value) > Math.max(LONGEST_TEXT, lettersOf(old[name])) && !MAY_BE_LONG.test(`${pattern} ${name}`))
      return `${name}: dài hơn ${LONGEST_TEXT} chữ, hãy rút gọn`
    const found = member && misfit(member, value, name)
    if (found && !(old[name] && misfit(member, old[name], name))) return found
  }
  return undefined
}

/** A time at midnight, here or in London, is a day that some program stored so. */
const textOf = (time: Date) =>
  timeOf(time) === '00:00' || time.toISOString().endsWith('T00:00:00.000Z') ? dayOf(time) : time.toISOString()

/** A list that an older edition wrote out as text is read by those who know it. */
const isWritten = (value: string) => /^\s*[[{]/.test(value)

/** A change of "rows.0.name" makes a map of the list: its rows, where it is one. */
const rowsOf = (fields: object) => {
  const names = Object.keys(fields)
  return names.length && names.every((name) => /^\d+$/.test(name)) ? Object.values(fields) : undefined
}

const kindOf = new Map<string, Kind | undefined>()
function kindIn(collection: string) {
  if (!kindOf.has(collection)) {
    if (kindOf.size > 5000) kindOf.clear() // some lie under a record each
    kindOf.set(collection, byPattern.get(collection.replace(/\/[^/]+\//g, '/*/')))
  }
  return kindOf.get(collection)
}

function fitting(kind: Kind, value: Value): Value | undefined {
  const { is = '', list, map, each } = typeof kind === 'string' ? { is: kind } : kind
  if (is === 'text' && !(list || map || each) && ('arrayValue' in value || 'mapValue' in value)) return undefined
  if ('arrayValue' in value) {
    const { values = [] } = value.arrayValue
    const all = list ? values.flatMap((one) => fitting(list, one) ?? []) : values // null for a row is none
    return all.length === values.length && all.every((one, i) => one === values[i])
      ? value
      : { arrayValue: { values: all } }
  }
  if ('mapValue' in value) {
    const { fields = {} } = value.mapValue
    if (list && !(map || each)) {
      const values = rowsOf(fields) as Value[] | undefined
      return values && fitting(kind, { arrayValue: { values } })
    }
    const all = fittingFields(kind, fields)
    return all === fields ? value : { mapValue: { fields: all } }
  }
  if (is.includes('text') && !/number|time/.test(is)) {
    if ('nullValue' in value) return is === 'text' ? undefined : value
    if ('timestampValue' in value) return { stringValue: textOf(fromFields({ value }).value as Date) }
    const number = 'integerValue' in value ? value.integerValue : 'doubleValue' in value ? value.doubleValue : undefined
    return number === undefined ? value : { stringValue: String(number) }
  }
  if (is || !(list || map || each)) return value
  if (!('stringValue' in value) || !value.stringValue) return undefined
  if (isWritten(value.stringValue)) return value
  return (typeof list === 'object' ? list.is : list) === 'text' ? { arrayValue: { values: [value] } } : undefined
}
/** What fits already stays the same object. */
function fittingFields(kind: Kind, fields: Fields): Fields {
  if (typeof kind === 'string' || !(kind.map || kind.each)) return fields
  let changed: Fields | undefined
  for (const name in fields) {
    const member = (kind.map && Object.hasOwn(kind.map, name) ? kind.map[name] : undefined) ?? kind.each
    const value = member === undefined ? fields[name] : fitting(member, fields[name]!)
    if (value === fields[name]) continue
    changed ??= { ...fields }
    if (value) changed[name] = value
    else delete changed[name]
  }
  return changed ?? fields
}
/**
 * A stored record as pages, rules and jobs read it: other programs left null for a list, row or text that is not there, a time
 * where a day is a text, a number for a code, and a text for a list of one. One such member would stop the screen for
 * everybody, or fail the rule, and nobody could correct the record. What is stored stays as it is.
 */
export const shownFields = (path: string, fields: Fields): Fields =>
  fittingFields(kindIn(path.slice(0, path.lastIndexOf('/'))) ?? byPattern.get(path) ?? 'any', fields)

/** The change as pages will read it. */
export const asShown = ({ after, ...change }: Change): Change => ({
  ...change,
  after: after && { ...after, fields: shownFields(after.path, after.fields) },
})

export const typedData = ({ path, fields }: Pick<StoredDocument, 'path' | 'fields'>): Data =>
  fromFields(shownFields(path, fields))

/** Does a value of the real-time tree hold what those of its branch hold? */
export function isOfKind(branch: string, data: Data) {
  const after = { path: '', fields: toFields(data), created: 0, updated: 0 }
  return ofOtherKind(branch, { path: '', before: null, after }) === undefined
}
