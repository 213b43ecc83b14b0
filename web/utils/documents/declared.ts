// What a declaration (`records/declaration`) says of values: for forms, workbooks, the server and readers alike.
import type { DeclaredCode, Declaration, Held } from '#records/declaration'
import { addDays, dayOf, isDay, showDay, type StoredDate, today } from '#utils/dates'
import { readNumber, showNumber } from '#utils/numbers'
import { codeKey, plainCode } from '#utils/text'

export interface Fault {
  field: string
  /** In words for the person: "Diện tích: từ 0 đến 300 ha". */
  text: string
  /** It can be, but hardly is: ask once. */
  unlikely?: true
}

type Helds = Record<string, Held | undefined>
type End = string | number | undefined
type Range = readonly [least?: End, most?: End]

const outside = (value: string | number, [least, most]: Range) =>
  (least !== undefined && value < least) || (most !== undefined && value > most)

function possible(held: Held, now: string): Range {
  if (held.is === 'number') return [held.min, held.max]
  if (held.is === 'year') return [held.from, Number(now.slice(0, 4)) + held.ahead]
  return held.is === 'day' ? [held.from, addDays(now, held.ahead)] : []
}

function usual(held: Held, now: string): Range {
  if (held.is === 'number') return held.usual ?? []
  if (held.is !== 'day') return []
  const { usual, usualPast } = held
  return [usualPast && addDays(now, -usualPast), usual === undefined ? undefined : addDays(now, usual)]
}

function show(held: Held, value: End) {
  if (held.is === 'day') return showDay(value)
  return held.is === 'year' ? String(value) : showNumber(value)
}

function words(held: Held, [least, most]: Range) {
  const unit = held.is === 'number' && held.unit ? ` ${held.unit}` : ''
  if (least === undefined) return `không quá ${show(held, most)}${unit}`
  return most === undefined
    ? `${held.is === 'day' ? 'từ' : 'không dưới'} ${show(held, least)}${unit}`
    : `từ ${show(held, least)} đến ${show(held, most)}${unit}`
}

/** Entries of a list: whoever judges or shows a record looks at each of them. */
const MAX_ENTRIES = 5000
const tooMany = `nhiều hơn ${showNumber(MAX_ENTRIES)} dòng`

const WRITTEN_DAY = /^\s*\d{1,4}[-/.]\d{1,2}[-/.]\d{1,4}\s*$/

/** The server hands over whatever somebody sent, and `dayOf` trusts its types. */
function dayIn(value: unknown) {
  try {
    return dayOf(value as StoredDate)
  } catch {
    return ''
  }
}

const spelt = {
  capitals: (code: unknown) => plainCode(code).toUpperCase(),
  joined: codeKey,
  number: (code: unknown) => codeKey(code).replace(/^0+(?=\d)/, ''),
}
const plainAs = ({ written }: DeclaredCode, typed: unknown) => (written ? spelt[written] : plainCode)(typed)
/** What somebody typed, as the collection keeps its codes: "0107 " as "107". What stood there stays as it is. */
export function codeIn({ holds }: Declaration, field: string, typed: string, stored?: unknown) {
  const held = (holds as Helds)[field]
  return held?.is === 'code' && typed !== stored ? plainAs(held, typed) : typed
}
/** Letters of other alphabets look like ours: a second "TT-KT-01" would pass for the first. */
const FOREIGN = /[^\p{Script=Latin}\p{Script=Han}\p{Script=Common}\p{Script=Inherited}]/u
function codeFault(held: DeclaredCode, code: unknown) {
  if (typeof code === 'number') return '' // of which kind a member is says the record's type
  const plain = plainAs(held, code)
  const [foreign] = FOREIGN.exec(plain) ?? []
  if (foreign) return `chữ "${foreign}" không phải chữ Latinh`
  return code === plain ? '' : `viết là "${plain}"`
}

/** Undefined: nothing is wrong. An empty value never is: what is required, the form says. */
export function faultOf(declaration: Declaration, field: string, value: unknown, now = today()): Fault | undefined {
  const held = (declaration.holds as Helds)[field]
  if (!held || value === null || value === undefined || value === '') return undefined
  const wrong = (text: string): Fault => ({ field, text: `${held.label}: ${text}` })
  if (held.is === 'choice') return held.of.includes(value) ? undefined : wrong(`chỉ nhận ${held.of.join(', ')}`)
  if (held.is === 'code') {
    const fault = codeFault(held, value)
    return fault ? wrong(fault) : undefined
  }
  if ((held.is === 'number' || held.is === 'reference') && held.many && Array.isArray(value)) {
    if (value.length > MAX_ENTRIES) return wrong(tooMany)
    const faults = value.flatMap((one) => faultOf(declaration, field, one, now) ?? [])
    return faults.find(({ unlikely }) => !unlikely) ?? faults[0]
  }
  if (held.is === 'reference') return typeof value === 'string' ? undefined : wrong('không phải là mã')
  if (held.is === 'rows') {
    if (!Array.isArray(value)) return wrong('không phải là danh sách')
    if (value.length > MAX_ENTRIES) return wrong(tooMany)
    if (!value.every((row) => row && typeof row === 'object')) return wrong('có dòng trống')
    const faults = value.flatMap((row: object, at) =>
      faultsOf({ name: '', holds: held.of }, row, now).map((one) => ({
        ...one,
        field,
        text: `${held.label} ${at + 1}, ${one.text}`,
      })),
    )
    return faults.find(({ unlikely }) => !unlikely) ?? faults[0]
  }
  if (held.is === 'day' && held.texts && typeof value === 'string' && !WRITTEN_DAY.test(value)) return undefined
  if (held.is !== 'day' && typeof value !== 'number' && !held.texts) return wrong('không phải là số')
  const read = held.is === 'day' ? dayIn(value) : readNumber(value)
  if (held.is === 'day' ? !isDay(read) : read === null)
    return wrong(held.is === 'day' ? 'không phải là ngày' : 'không phải là số')
  if (outside(read!, possible(held, now))) return wrong(words(held, possible(held, now)))
  if ((held.is === 'year' || (held.is === 'number' && held.whole)) && !Number.isInteger(read))
    return wrong('phải là số nguyên')
  if (!outside(read!, usual(held, now))) return undefined
  return { ...wrong(`${show(held, read!)}, thường ${words(held, usual(held, now))}`), unlikely: true }
}

/** An entry that some field does not tell apart is none of these: older ones lack it. */
function keyOfRow(row: unknown, by: readonly string[]) {
  const values = by.map((name) => (row as Record<string, unknown> | null)?.[name])
  return values.every((value) => value || value === 0) ? values.map((value) => String(value).trim()).join(' · ') : ''
}
/** What stands in a list again, once for each time: whoever counts or adds up would take it for more. */
export function repeatedIn({ holds, lists = [] }: Declaration, record: object): { field: string; name: string }[] {
  const rows = Object.entries(holds as Helds).flatMap(([field, held]) =>
    held?.is === 'rows' && held.by ? [[field, held.by] as const] : [],
  )
  return [...lists.map((field) => [field, undefined] as const), ...rows].flatMap(([field, by]) => {
    const list = (record as Record<string, unknown>)[field]
    const names = Array.isArray(list) ? list.map((one) => (by ? keyOfRow(one, by) : String(one ?? '').trim())) : []
    const seen = new Set<string>()
    return names.filter((name) => name && (seen.has(name) || !seen.add(name))).map((name) => ({ field, name }))
  })
}

type Values = Record<string, unknown>
/** The changes, and of lists only what none of their entries held before: an old value keeps nobody from saving the rest. */
export function withoutOld(
  { holds }: Declaration,
  changes: Values,
  before: (field: string) => unknown,
  same: (one: unknown, other: unknown) => boolean = Object.is,
): Values {
  const entries = Object.entries(changes).map(([field, value]) => {
    const old = (holds as Helds)[field]?.is === 'rows' ? (before(field) as Values[]) : undefined
    if (!Array.isArray(old) || !Array.isArray(value)) return [field, value]
    // Of thousands of rows each is not held against each.
    const known = new Map<string, Set<unknown>>()
    const isNew = ([name, one]: [string, unknown]) => {
      const values = known.get(name) ?? new Set(old.map((row) => row?.[name]))
      known.set(name, values)
      return !values.has(one) && !(one && typeof one === 'object' && old.some((row) => same(row?.[name], one)))
    }
    const rows = (value as Values[]).map((row) => row && Object.fromEntries(Object.entries(row).filter(isNew)))
    return [field, rows]
  })
  return Object.fromEntries(entries) as Values
}

/** Letters that somebody types into one field; lists of such records lie on all devices. */
export const LONGEST_TEXT = 20_000
/** Older programs wrote an empty list for an empty record. */
const isRecord = (value: unknown) =>
  !!value && typeof value === 'object' && (!Array.isArray(value) || !value.length) && !(value instanceof Date)
const isText = (value: unknown) => typeof value === 'string'
const isTyped = (value: unknown) => String(value).length <= LONGEST_TEXT
/** What a member that is not declared may be in a record of texts, as the server reads it. */
export const isOther = (value: unknown) =>
  value === null || value instanceof Date || typeof value === 'boolean' || (isText(value) && isTyped(value))
/** No form writes such a thing: what is said of it names the field as it is stored. */
function ofOtherKind({ texts = [], lists = [], maps = [], tables = [] }: Declaration, changes: object): Fault[] {
  const is = (field: string, fits: (value: unknown) => boolean, text: string) => {
    const value = (changes as Record<string, unknown>)[field]
    return value === undefined || value === null || fits(value) ? [] : [{ field, text: `${field}: ${text}` }]
  }
  return [
    ...texts.flatMap((field) => is(field, isText, 'không phải là chữ')),
    ...texts.flatMap((field) => is(field, isTyped, `dài hơn ${LONGEST_TEXT} chữ`)),
    ...lists.flatMap((field) =>
      is(field, (value) => Array.isArray(value) && value.every(isText), 'không phải là danh sách chữ'),
    ),
    ...[...lists, ...tables].flatMap((field) =>
      is(field, (value) => !Array.isArray(value) || value.length <= MAX_ENTRIES, tooMany),
    ),
    ...maps.flatMap((field) => is(field, isRecord, 'không phải là bản ghi')),
    ...tables.flatMap((field) =>
      is(field, (value) => Array.isArray(value) && value.every(isRecord), 'không phải là danh sách bản ghi'),
    ),
  ]
}

/** Of what somebody changed, not of the whole record; `record` is what comes out, for rules about two fields. */
export function faultsOf(declaration: Declaration, changes: object, now = today(), record: object = changes): Fault[] {
  const { holds, rising = [] } = declaration
  const faults = [
    ...ofOtherKind(declaration, changes),
    ...Object.entries(changes).flatMap(([field, value]) => faultOf(declaration, field, value, now) ?? []),
  ]
  for (const [first, second] of rising) {
    if (!(first in changes) && !(second in changes)) continue
    const of = (name: string) => {
      const [held, value] = [(holds as Helds)[name], (record as Record<string, unknown>)[name]]
      return held?.is === 'day' ? dayIn(value) || null : readNumber(value)
    }
    const [begin, end] = [of(first), of(second)]
    if (begin !== null && end !== null && begin > end)
      faults.push({
        field: second,
        text: `${(holds as Helds)[second]?.label}: ${(holds as Helds)[second]?.is === 'day' ? 'trước' : 'nhỏ hơn'} ${(holds as Helds)[first]?.label}`,
      })
  }
  return faults
}
