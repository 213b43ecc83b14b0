// Of which kind each member of a record is: text, number, list … Pages search, join and add what records hold, so one
// value of another kind would stop a screen for everybody. `npm run kinds` reads the kinds from the records' types.
import { readFileSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/contract'
import type { Change, Fields, StoredDocument, Value } from '#backend/documents/contract'
import { fromFields, toFields } from '#backend/documents/plain'
import { catalogNames } from '#records/catalogs'
import { FINISHED_LOTS } from '#records/finished-lots'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { LINE_RECORDS } from '#records/line-records'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { SUPERVISION_MINUTES } from '#records/supervision-minutes'
import { dayOf, timeOf } from '#utils/dates'
import { LONGEST } from '#utils/documents/declared'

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

/** Letters of one member, as it is sent: lists bring their records to all who open them, and one fills no telephone. */
const HEAVIEST = 300_000
/** Members that hold whole papers, pictures, outlines or results, and records that are a year's book. */
const MAY_BE_HEAVY = /json$|base64$|^(image|dataUrl|fullText|extractedText)$/i
const BOOKS = ['sanluong_theodoi_sl', 'qualityEquipmentPlans']
/**
 * Ways are one text, what waits on a device lies in the place of its address, notices are written at length, and a log has whole
 * records as one text.
 */
const MAY_BE_LONG = /(url|encoded)$|^(content|truoc|sau)$/i
const isTooHeavy = (pattern: string, name: string, value: Value) => {
  if (BOOKS.includes(pattern) || MAY_BE_HEAVY.test(name)) return false
  if ('stringValue' in value && value.stringValue.length > LONGEST && !MAY_BE_LONG.test(name)) return true
  return JSON.stringify(value).length > HEAVIEST
}

/**
 * Letters of a whole record of a catalog, many times over: every device has them all, and many fields, or made-up ones, would fill
 * it as well as one.
 */
const HEAVIEST_ENTRY = 50_000
const TOO_HEAVY = 'Mục này quá dài, hãy rút gọn'
/** The factory's pages read these by the thousand; the longest of a year has a tenth of it. */
const HEAVIEST_SHEET = 250_000
const mostOf: Record<string, number> = {
  ...Object.fromEntries(catalogNames.map((name) => [name, HEAVIEST_ENTRY])),
  ...Object.fromEntries([FINISHED_LOTS, PRODUCTION_BATCHES, LINE_RECORDS].map((name) => [name, HEAVIEST_SHEET])),
}
const weightOf = (fields: Fields) => JSON.stringify(fields).length

/** Minutes have their blocks under numbers, which no type names: `m7` is the latex of all tappers of a point. */
const UNPADDED: readonly string[] = [...BOOKS, SUPERVISION_MINUTES]
/**
 * Letters of the texts that people type into a record, and of what its collection's records never hold: each may be short, and
 * many of them fill every device that reads the list.
 */
function paddingOf(pattern: string, kind: Exclude<Kind, string>, fields: Fields) {
  if (UNPADDED.includes(pattern)) return 0
  let letters = 0
  for (const [name, value] of Object.entries(fields)) {
    const isKnown = !!kind.each || Object.hasOwn(kind.map ?? {}, name)
    if (!isKnown) letters += JSON.stringify(value).length
    else if ('stringValue' in value && !MAY_BE_HEAVY.test(name) && !MAY_BE_LONG.test(name))
      letters += value.stringValue.length
  }
  return letters
}

/**
 * What a change writes that its collection's records never hold. What stood there before is no reason to refuse.
 * `pattern`: of the collection; some documents with settings have kinds of their own.
 */
export function ofOtherKind(pattern: string, { before, after }: Change): string | undefined {
  const kind = byPattern.get(pattern) ?? byPattern.get(after?.path ?? '')
  if (!after || typeof kind !== 'object' || !kind.map) return undefined
  const old: Fields = before?.fields ?? {}
  const most = mostOf[pattern]
  const weight = most ? weightOf(after.fields) : 0
  if (most && weight > most && weight > weightOf(old)) return TOO_HEAVY
  for (const [name, value] of Object.entries(after.fields)) {
    const member = Object.hasOwn(kind.map, name) ? kind.map[name] : kind.each
    if (old[name] && isDeepStrictEqual(old[name], value)) continue
    if (isTooHeavy(pattern, name, value) && !(old[name] && isTooHeavy(pattern, name, old[name])))
      return `${name}: quá dài, hãy rút gọn`
    const found = member && misfit(member, value, name)
    if (found && !(old[name] && misfit(member, old[name], name))) return found
  }
  const padding = paddingOf(pattern, kind, after.fields)
  return padding > HEAVIEST_ENTRY && padding > paddingOf(pattern, kind, old) ? TOO_HEAVY : undefined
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

function typed(kind: Kind, value: unknown): unknown {
  if (kind === 'any') return value
  const { is = '', list, map, each } = typeof kind === 'string' ? { is: kind } : kind
  const isOne = typeof value === 'boolean' || typeof value === 'number' || value instanceof Date
  if (isOne && !is && (list || map || each)) return undefined
  if (typeof value === 'boolean') return value
  if (typeof value === 'number') return is.includes('text') && !/number|time/.test(is) ? String(value) : value
  if (typeof value === 'string') {
    if (is || !(list || map || each) || isWritten(value)) return value
    return value && list && (typeof list === 'string' ? list : list.is) === 'text' ? [value] : undefined
  }
  if (value === null) return is.includes('none') || is.includes('number') ? null : undefined
  if (value instanceof Date) return is.includes('text') && !is.includes('time') ? textOf(value) : value
  if (!(list || map || each)) return is === 'text' ? undefined : value
  if (Array.isArray(value)) {
    if (!list) return value
    const rows = value.map((one) => typed(list, one))
    return rows.includes(undefined) ? rows.filter((one) => one !== undefined) : rows // null for a row is none
  } else if (!(map || each)) {
    const rows = rowsOf(value as Data)
    return rows && typed(kind, rows)
  } else {
    const data = value as Data
    for (const name in data) {
      const member = (map && Object.hasOwn(map, name) ? map[name] : undefined) ?? each
      const meant = member === undefined ? data[name] : typed(member, data[name])
      if (meant === undefined) delete data[name]
      else data[name] = meant
    }
  }
  return value
}

const kindOf = new Map<string, Kind | undefined>()
function kindIn(collection: string) {
  if (!kindOf.has(collection)) {
    if (kindOf.size > 5000) kindOf.clear() // some lie under a record each
    kindOf.set(collection, byPattern.get(collection.replace(/\/[^/]+\//g, '/*/')))
  }
  return kindOf.get(collection)
}

/**
 * A stored record as the server reads it, by the type of its collection: other programs left null for a list, row or text that
 * is not there, a time where a day is a text, a number for a code, and a text for a list of one. One such member would fail the
 * rule, and nobody could correct the record; or it would end a job or a server function for all others.
 */
export function asTyped(collection: string, data: Data): Data {
  const kind = kindIn(collection)
  if (kind !== undefined) typed(kind, data)
  // The bin holds records of many types.
  const { originalCollection, originalData } = data
  if (collection === TRASH_COLLECTION && originalData && typeof originalData === 'object')
    asTyped(String(originalCollection), originalData as Data)
  return data
}
export const typedData = ({ path, fields }: Pick<StoredDocument, 'path' | 'fields'>): Data =>
  asTyped(path.slice(0, path.lastIndexOf('/')), fromFields(fields))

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
  if (is === 'text') {
    if ('nullValue' in value) return undefined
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
 * A stored record as pages get it: null for a text or list, a number for a code, a text for a list of one would stop the
 * screen that searches or joins them, for everybody. What is stored stays as it is.
 */
export const shownFields = (path: string, fields: Fields): Fields =>
  fittingFields(kindIn(path.slice(0, path.lastIndexOf('/'))) ?? byPattern.get(path) ?? 'any', fields)

/** Does a value of the real-time tree hold what those of its branch hold? */
export function isOfKind(branch: string, data: Data) {
  const after = { path: '', fields: toFields(data), created: 0, updated: 0 }
  return ofOtherKind(branch, { path: '', before: null, after }) === undefined
}
