// Values of documents: their order, their stored form, field paths and times. Knows nothing of SQLite.
import { StoreError, type Fields, type Value } from './contract'

/**
 * Every member is optional, so code that already knows the type from the key or from `typeRank`
 * can read it after a cast. Integers are text because 64 bits do not fit into a number; a double
 * is text when it is NaN or infinite.
 */
interface Loose {
  booleanValue?: boolean
  integerValue?: string
  doubleValue?: number | string
  timestampValue?: string
  stringValue?: string
  bytesValue?: string
  referenceValue?: string
  geoPointValue?: { latitude?: number; longitude?: number }
  arrayValue?: { values?: Value[] }
  mapValue?: { fields?: Fields }
}

export const invalid = (message: string) => new StoreError('INVALID_ARGUMENT', message)

// ---- Times: microseconds since 1970; as text always with six decimals, so that texts compare as times do

export function timeText(micros: number): string {
  // Rounds down, not towards zero, so that times before 1970 come out right: -1 gives millisecond
  // -1 and a rest of 999, which is 1969-12-31T23:59:59.999999Z.
  const text = new Date(Math.floor(micros / 1000)).toISOString()
  return `${text.slice(0, -1)}${String(((micros % 1000) + 1000) % 1000).padStart(3, '0')}Z`
}

export function parseTime(text: string): number {
  // The fraction is taken out because `Date` would keep only milliseconds of it. A text without a
  // zone is read as UTC, and one that does not match leaves `seconds` empty and is refused below.
  const [, seconds = '', fraction = '', zone = 'Z'] = /^(.*?\d)(?:\.(\d+))?(Z|[+-]\d\d:\d\d)?$/i.exec(text) ?? []
  const milliseconds = Date.parse(seconds + zone.toUpperCase())
  if (!/T/i.test(seconds) || Number.isNaN(milliseconds)) throw invalid(`Not a timestamp: ${text}`)
  // A fraction of `5` is filled up to 500000 microseconds; digits after the sixth are cut off, not
  // rounded.
  return milliseconds * 1000 + Number(fraction.padEnd(6, '0').slice(0, 6))
}

const wholeTime = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{6}Z$/

/** Pages read the years 1 to 9999: with another one in a list, all of a page's documents would be closed to it. */
function storedTime(text: string): string {
  // A text already in the stored form is kept as it is. The pattern looks only at digits, so
  // `Date.parse` has to rule out a month 13.
  const time = wholeTime.test(text) && !Number.isNaN(Date.parse(text)) ? text : timeText(parseTime(text))
  // Tested after conversion, since a zone can move the year: 9999-12-31T23:59:59-01:00 falls into
  // year 10000, which is written with a sign and more digits and so fails here.
  if (!/^(?!0000)\d{4}-/.test(time)) throw invalid(`A time beyond all calendars: ${text}`)
  return time
}

// ---- Order

const ranks: Record<string, number> = {
  nullValue: 0,
  booleanValue: 1,
  integerValue: 2,
  doubleValue: 2,
  timestampValue: 3,
  stringValue: 4,
  bytesValue: 5,
  referenceValue: 6,
  geoPointValue: 7,
  arrayValue: 8,
  mapValue: 9,
}

/** The place of the value's type in the order of all values. */
export function typeRank(value: Value): number {
  // The first key decides. Integers and doubles share a rank and are compared as numbers; an
  // unknown type or an empty value gets -1 and sorts before all others.
  for (const key in value) return ranks[key] ?? -1
  return -1
}

/** By code points, as UTF-8 bytes would compare. */
export function compareText(a: string, b: string): number {
  if (a === b) return 0
  const length = Math.min(a.length, b.length)
  for (let i = 0; i < length; i++) {
    const x = a.charCodeAt(i)
    const y = b.charCodeAt(i)
    if (x === y) continue
    // Surrogates (0xd800 to 0xdfff) stand for code points above 0xffff, yet are smaller than the
    // units 0xe000 to 0xffff. An emoji that begins with 0xd83d must come after U+FF01, so a
    // surrogate against another unit is always the greater one.
    const high = (x & 0xf800) === 0xd800
    return high === ((y & 0xf800) === 0xd800) ? x - y : high ? 1 : -1
  }
  return a.length - b.length
}

/**
 * Compares name by name, because a slash would otherwise take part in the order: `a/b` comes
 * before `a-/b` here, while as plain text it would come after. A path that begins another one
 * comes first.
 */
export function comparePaths(a: string, b: string): number {
  if (a === b) return 0
  const left = a.split('/')
  const right = b.split('/')
  for (let i = 0; i < Math.min(left.length, right.length); i++) {
    const order = compareText(left[i]!, right[i]!)
    if (order) return order
  }
  return left.length - right.length
}

/**
 * Relies on the form that `cleanValue` gives, where NaN is a text.
 */
export const isNaNumber = (value: Value) => 'doubleValue' in value && value.doubleValue === 'NaN'

const toNumber = (value: Loose) => Number(value.integerValue ?? value.doubleValue)

function compareNumbers(a: Loose, b: Loose): number {
  const x = toNumber(a)
  const y = toNumber(b)
  if (x === y) {
    // Large integers can be different and still become the same double, as 9007199254740992 and
    // 9007199254740993 do, so two integers are compared again exactly. Against a double the
    // rounded number decides.
    if (Number.isSafeInteger(x) || a.integerValue === undefined || b.integerValue === undefined) return 0
    const difference = BigInt(a.integerValue) - BigInt(b.integerValue)
    return difference < 0n ? -1 : difference > 0n ? 1 : 0
  }
  // NaN equals itself and comes before every other number, which keeps the order total for
  // sorting.
  if (Number.isNaN(x)) return Number.isNaN(y) ? 0 : -1
  return Number.isNaN(y) ? 1 : x - y < 0 ? -1 : 1
}

const sortedNames = (fields: Fields) => Object.keys(fields).sort(compareText)

export function compare(left: Value, right: Value): number {
  const type = typeRank(left)
  const other = typeRank(right)
  // Values of different types never look at their content: any number comes before any text.
  if (type !== other) return type - other
  const a = left as Loose
  const b = right as Loose
  switch (type) {
    case 1:
      return Number(a.booleanValue) - Number(b.booleanValue)
    case 2:
      return compareNumbers(a, b)
    case 3:
      // Comparing as text works only for the fixed form of `timeText`: UTC, four-digit years and
      // six decimals.
      return a.timestampValue! < b.timestampValue! ? -1 : a.timestampValue === b.timestampValue ? 0 : 1
    case 4:
      return compareText(a.stringValue!, b.stringValue!)
    case 5:
      // The order of Base64 letters is not the order of the bytes, so both are decoded first.
      return Buffer.compare(Buffer.from(a.bytesValue!, 'base64'), Buffer.from(b.bytesValue!, 'base64'))
    case 6:
      return comparePaths(a.referenceValue!, b.referenceValue!)
    case 7: {
      const x = a.geoPointValue!
      const y = b.geoPointValue!
      // A missing coordinate counts as 0, and longitude matters only where latitude is the same.
      return (x.latitude ?? 0) - (y.latitude ?? 0) || (x.longitude ?? 0) - (y.longitude ?? 0)
    }
    case 8: {
      const x = a.arrayValue!.values ?? []
      const y = b.arrayValue!.values ?? []
      for (let i = 0; i < Math.min(x.length, y.length); i++) {
        const order = compare(x[i]!, y[i]!)
        if (order) return order
      }
      // When all shared items are equal the shorter array comes first: [1, 2] before [1, 2, 0].
      return x.length - y.length
    }
    case 9: {
      const x = a.mapValue!.fields ?? {}
      const y = b.mapValue!.fields ?? {}
      const names = sortedNames(x)
      const others = sortedNames(y)
      for (let i = 0; i < Math.min(names.length, others.length); i++) {
        // At each place the name decides before the value: {a: 2} comes before {b: 1}. The names
        // are sorted, so the order in which a map was written does not matter.
        const order = compareText(names[i]!, others[i]!) || compare(x[names[i]!]!, y[others[i]!]!)
        if (order) return order
      }
      return names.length - others.length
    }
  }
  // Reached by two nulls, and by two values of unknown type: they count as equal.
  return 0
}

export const equal = (a: Value, b: Value) => compare(a, b) === 0

/** Equal values have the same text: among thousands one is found by it at once. */
export function textOf(value: Value): string {
  // The stored form already makes one number of the integer 1 and the double 1; what remains is
  // the order of names in maps, which `sorted` settles at every depth.
  const plain = encode(value)
  const sorted = (_: string, one: unknown) =>
    one && typeof one === 'object' && !Array.isArray(one)
      ? Object.fromEntries(Object.entries(one).sort(([a], [b]) => (a < b ? -1 : 1)))
      : one
  return JSON.stringify(plain, plain && typeof plain === 'object' ? sorted : undefined)
}

// ---- What comes from outside is checked and brought into one form before it is kept or compared

/** Of a second member each reader would take another one: what is judged would not be what is stored or searched. */
export function insistOneMember(message: object, what: string) {
  // Throws at the second member. An empty object passes here; `cleanValue` refuses it at its end.
  let members = 0
  for (const _ in message) if (members++) throw invalid(`${what} has one member`)
}

/** The same value in the one form that this back end keeps. Changes maps and arrays in place. */
export function cleanValue(value: Value, depth = 0, inArray = false): Value {
  const loose = value as Loose
  insistOneMember(value, 'A value')
  for (const key in value) {
    switch (key) {
      case 'nullValue':
        return { nullValue: null }
      case 'booleanValue':
        return { booleanValue: Boolean(loose.booleanValue) }
      case 'integerValue':
        // Checked and kept as text, since a number would lose the last digits of a large integer.
        if (!/^-?\d{1,19}$/.test(String(loose.integerValue))) throw invalid('Not an integer')
        return { integerValue: String(loose.integerValue) }
      case 'doubleValue': {
        const number = Number(loose.doubleValue)
        // JSON has no NaN or infinity, so they are kept as text; whatever does not read as a
        // number becomes `NaN` too.
        return { doubleValue: Number.isFinite(number) ? number : String(number) }
      }
      case 'timestampValue':
        return { timestampValue: storedTime(String(loose.timestampValue)) }
      case 'stringValue':
        return { stringValue: wellFormed(String(loose.stringValue)) }
      case 'bytesValue': // in the one spelling that browsers read
        // Decoding and encoding again turns the URL spelling and missing padding into the usual
        // one: `-_8` becomes `+/8=`.
        return { bytesValue: Buffer.from(String(loose.bytesValue), 'base64').toString('base64') }
      case 'referenceValue': {
        const name = String(loose.referenceValue)
        if (name.includes('//')) throw invalid(`Not the name of a document: ${name}`)
        return { referenceValue: name }
      }
      case 'geoPointValue': {
        const { latitude = 0, longitude = 0 } = loose.geoPointValue ?? {}
        // Asked the positive way and then negated, so that NaN, which fails every comparison, is
        // refused as well.
        if (!(Math.abs(latitude) <= 90 && Math.abs(longitude) <= 180)) throw invalid('Not a place on earth')
        return { geoPointValue: { latitude, longitude } }
      }
      case 'arrayValue': {
        // Only an array directly within an array is refused. A map in between resets this, because
        // `cleanFields` does not pass `inArray` on.
        if (inArray) throw invalid('Nested arrays are not allowed')
        if (depth >= 20) throw invalid('Values are nested more than 20 levels deep')
        const values = loose.arrayValue?.values ?? []
        for (let i = 0; i < values.length; i++) values[i] = cleanValue(values[i]!, depth + 1, true)
        return { arrayValue: { values } }
      }
      case 'mapValue':
        // The value of a top-level field has depth 0 and each map or array adds one, so twenty of
        // them may lie within each other and the next is refused.
        if (depth >= 20) throw invalid('Values are nested more than 20 levels deep')
        return { mapValue: { fields: cleanFields(loose.mapValue?.fields ?? {}, depth + 1) } }
      default:
        throw invalid(`Unknown type of value: ${key}`)
    }
  }
  throw invalid('A value without a type')
}

/**
 * Works in place and returns the same object, so a caller that still needs the raw fields must
 * copy them before.
 */
export function cleanFields(fields: Fields, depth = 0): Fields {
  for (const name of Object.keys(fields)) {
    checkName(name)
    fields[name] = cleanValue(fields[name]!, depth)
  }
  return fields
}

function checkName(name: string) {
  // Reserved names begin and end with two underscores. The length keeps `__` and `___` allowed,
  // where the same underscores would count for both ends.
  if (!name || (name.startsWith('__') && name.endsWith('__') && name.length > 3))
    throw invalid(`Field names must not be empty or reserved: "${name}"`)
}

/** Half of an emoji, left where somebody cut a text, would not survive in the database. */
export const wellFormed = (text: string) =>
  (text as unknown as { isWellFormed: () => boolean }).isWellFormed() ? text : Buffer.from(text).toString()

/** The size by which the hosted service judges a document; texts count in UTF-8. */
export function sizeOf(value: Value): number {
  // Expects a value that went through `cleanValue`: arrays and maps are read without a fallback
  // for missing `values` or `fields`.
  const loose = value as Loose
  switch (typeRank(value)) {
    case 0:
    case 1:
      return 1
    case 4:
      return Buffer.byteLength(loose.stringValue!) + 1
    case 5:
      return Buffer.byteLength(loose.bytesValue!, 'base64')
    case 6:
      return Buffer.byteLength(loose.referenceValue!) + 1
    case 7:
      return 16
    case 8:
      return loose.arrayValue!.values!.reduce((sum, item) => sum + sizeOf(item), 0)
    case 9:
      return sizeOfFields(loose.mapValue!.fields!)
  }
  // Numbers and times.
  return 8
}

/**
 * Each map costs 32, and each field its name plus one and its value: {n: 'hé'} is 32 + 2 + 4 = 38,
 * as é takes two bytes.
 */
export const sizeOfFields = (fields: Fields): number =>
  Object.entries(fields).reduce((sum, [name, value]) => sum + Buffer.byteLength(name) + 1 + sizeOf(value), 32)

// ---- Stored form: plain JSON in which SQLite's own order of texts and numbers is the order of the values.
// A text that begins with U+0001 is a time, with U+0002 a text that is empty or begins with U+0000 to U+0002,
// with U+10FFFF and a letter a value that JSON does not have.

const last = '\u{10ffff}'
/**
 * U+10FFFF takes two units in a string, so the letter for the kind is at index 2 and the content
 * starts at index 3.
 */
const isLast = (text: string) => text.charCodeAt(0) === 0xdbff && text.charCodeAt(1) === 0xdfff

export function storedText(text: string): string {
  if (text === '') return '\u0002'
  // U+0000 becomes U+0001 U+0001, and U+0001 becomes U+0001 U+0002, which keeps their order.
  // U+0001 has to be replaced first, or the signs put in for U+0000 would be replaced again.
  if (text.includes('\0') || text.includes('\u0001'))
    text = text.replaceAll('\u0001', '\u0001\u0002').replaceAll('\0', '\u0001\u0001')
  // A text that looks like a time or a marked value gets a mark of its own, so that `decodeText`
  // can tell them apart.
  return text.charCodeAt(0) < 3 ? `\u0002${text}` : isLast(text) ? `${last}a${text}` : text
}

/**
 * The order matters here too: U+0000 U+0002 is stored as 1, 1, 2, and taking the pair 1, 2 first
 * would tear it apart.
 */
const plainText = (text: string) =>
  text.includes('\u0001') ? text.replaceAll('\u0001\u0001', '\0').replaceAll('\u0001\u0002', '\u0001') : text

export function encode(value: Value): unknown {
  const loose = value as Loose
  for (const key in value) {
    switch (key) {
      case 'booleanValue':
        return loose.booleanValue
      case 'integerValue': {
        const number = Number(loose.integerValue)
        // Beyond the safe range the digits are kept as text, since the number would be rounded
        // when the JSON is read.
        return Number.isSafeInteger(number) ? number : `${last}i${loose.integerValue}`
      }
      case 'doubleValue':
        return typeof loose.doubleValue === 'number' ? loose.doubleValue : `${last}n${loose.doubleValue}`
      case 'timestampValue':
        return `\u0001${loose.timestampValue}`
      case 'stringValue':
        return storedText(loose.stringValue!)
      case 'bytesValue':
        return `${last}b${loose.bytesValue}`
      case 'referenceValue':
        return `${last}r${loose.referenceValue}`
      case 'geoPointValue':
        return `${last}g${loose.geoPointValue!.latitude},${loose.geoPointValue!.longitude}`
      case 'arrayValue':
        return (loose.arrayValue!.values ?? []).map(encode)
      case 'mapValue':
        return encodeFields(loose.mapValue!.fields ?? {})
    }
  }
  // Null, and also a value without a known type.
  return null
}

export function encodeFields(fields: Fields): Record<string, unknown> {
  const plain: Record<string, unknown> = {}
  for (const name in fields) plain[name] = encode(fields[name]!)
  return plain
}

export function decode(plain: unknown): Value {
  switch (typeof plain) {
    case 'string':
      return decodeText(plain)
    case 'number':
      // The stored number does not say which type it had: a double 2 comes back as the integer 2.
      // An unsafe whole number can only be a double here, as such integers are stored as marked
      // text.
      return Number.isSafeInteger(plain) ? { integerValue: String(plain) } : { doubleValue: plain }
    case 'boolean':
      return { booleanValue: plain }
    case 'object':
      if (!plain) break
      return Array.isArray(plain)
        ? { arrayValue: { values: plain.map(decode) } }
        : { mapValue: { fields: decodeFields(plain as Record<string, unknown>) } }
  }
  return { nullValue: null }
}

function decodeText(text: string): Value {
  const first = text.charCodeAt(0)
  if (first === 1) return { timestampValue: text.slice(1) }
  if (first === 2) return { stringValue: plainText(text.slice(1)) }
  if (!isLast(text)) return { stringValue: plainText(text) }
  // Skips the two units of the mark and the letter.
  const rest = text.slice(3)
  switch (text[2]) {
    case 'i':
      return { integerValue: rest }
    case 'n':
      return { doubleValue: rest }
    case 'b':
      return { bytesValue: rest }
    case 'r':
      return { referenceValue: rest }
    case 'g': {
      const [latitude, longitude] = rest.split(',').map(Number)
      return { geoPointValue: { latitude, longitude } }
    }
  }
  // Letter `a`: the rest is the text itself, still with the U+10FFFF it began with.
  return { stringValue: plainText(rest) }
}

export function decodeFields(plain: Record<string, unknown>): Fields {
  const fields: Fields = {}
  for (const name in plain) fields[name] = decode(plain[name])
  return fields
}

// ---- Field paths: names joined by dots; unusual names in back-ticks

const parsed = new Map<string, string[]>()

/**
 * The array is kept and handed to everyone who asks for the same path, so callers must not change
 * it.
 */
export function parsePath(text: string): string[] {
  let names = parsed.get(text)
  if (names) return names
  names = []
  let at = 0
  // Goes one step past the end on purpose: in `a.` an empty name follows the dot, and `checkName`
  // refuses it, as it does an empty path.
  while (at <= text.length) {
    let name = ''
    if (text[at] === '`') {
      // Within back-ticks a dot is part of the name: `a.b` in back-ticks followed by `.c` gives
      // the two names a.b and c. A backslash takes the next sign as it stands.
      for (at++; text[at] !== '`'; at++) {
        if (text[at] === '\\') at++
        // Without a closing back-tick the loop would not end by itself.
        if (at >= text.length) throw invalid(`Not a field path: ${text}`)
        name += text[at]
      }
      at++
      if (at < text.length && text[at] !== '.') throw invalid(`Not a field path: ${text}`)
    } else {
      const end = text.indexOf('.', at)
      name = text.slice(at, end < 0 ? undefined : end)
      at += name.length
    }
    // Reserved as the name of a field, but allowed in a path.
    if (name !== '__name__') checkName(name)
    names.push(name)
    at++
  }
  // Paths come from requests, so the memory is emptied as a whole once it holds more than 10,000.
  // Refused paths never get into it.
  if (parsed.size > 10_000) parsed.clear()
  parsed.set(text, names)
  return names
}

/**
 * The way back from `parsePath`: a name with signs other than letters, digits and underscores, or
 * with a digit in front, is put in back-ticks, with a backslash before each back-tick and
 * backslash in it.
 */
export const joinPath = (names: string[]) =>
  names
    .map((name) => (/^[a-z_]\w*$/i.test(name) ? name : `\`${name.replace(/[\\`]/g, (sign) => `\\${sign}`)}\``))
    .join('.')

/**
 * Undefined means that there is no such field, unlike a field that holds null. A step through
 * something that is not a map ends the search in the same way.
 */
export function fieldAt(fields: Fields, path: string[]): Value | undefined {
  let value: Value | undefined
  for (let i = 0; i < path.length; i++) {
    if (i) {
      const map = (value as Loose).mapValue
      if (!map) return undefined
      fields = map.fields ?? {}
    }
    // Asks for own members only, or a field called `constructor` would be found in every map.
    if (!Object.hasOwn(fields, path[i]!)) return undefined
    value = fields[path[i]!]
  }
  return value
}

/** Sets the field, or removes it when there is no value. Changes `fields` and the maps in it. */
export function setField(fields: Fields, path: string[], value: Value | undefined) {
  for (const name of path.slice(0, -1)) {
    let map = Object.hasOwn(fields, name) ? (fields[name] as Loose).mapValue : undefined
    if (!map) {
      // There is nothing to remove, and no empty maps are left behind on the way.
      if (!value) return
      map = { fields: {} }
      // Whatever stood here and was no map is replaced: setting a.b in {a: 1} gives {a: {b: ...}}.
      fields[name] = { mapValue: map }
    }
    // A map without `fields` gets them attached, so that what is set further down is part of the
    // document.
    fields = map.fields ??= {}
  }
  const name = path.at(-1)!
  if (value) fields[name] = value
  else delete fields[name]
}

/** A copy in which maps can be changed without touching the original. */
export function copyFields(fields: Fields): Fields {
  const copy: Fields = {}
  for (const name in fields) {
    const map = (fields[name] as Loose).mapValue
    // Only maps are copied, at every depth. Arrays and other values are shared with the original
    // and must be replaced, not changed.
    copy[name] = map ? { mapValue: { fields: copyFields(map.fields ?? {}) } } : fields[name]!
  }
  return copy
}
