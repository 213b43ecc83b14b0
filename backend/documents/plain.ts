// Plain JavaScript values and the protocol's values. The server's own code reads and writes documents in the first.
import type { Data } from '#backend/contract'
import type { Fields, Value, Write } from './contract'
import { invalid, joinPath, parsePath } from './values'

/** A change that the store works out when it writes the field. */
export class FieldChange {
  constructor(
    readonly transform?: Record<string, unknown>, // none: the field is deleted
  ) {}
}
/** Another document: in a stored field by its whole name, `projects/…/documents/lots/a`, as pages expect it. */
export class Reference {
  /**
   * The path is kept as given: `toValue` writes it out unchanged, and `fromValue` fills it with
   * the stored `referenceValue`.
   */
  constructor(readonly path: string) {}
}
export class GeoPoint {
  constructor(
    readonly latitude: number,
    readonly longitude: number,
  ) {}
}

export const serverTime = () => new FieldChange({ setToServerValue: 'REQUEST_TIME' })
export const deleteField = () => new FieldChange()
/**
 * The amount goes through `toValue`, so 2 is sent as an integer and 0.5 as a double.
 */
export const increment = (by: number) => new FieldChange({ increment: toValue(by) })
export const arrayUnion = (...items: unknown[]) => new FieldChange({ appendMissingElements: { values: list(items) } })
export const arrayRemove = (...items: unknown[]) => new FieldChange({ removeAllFromArray: { values: list(items) } })

/**
 * Undefined items are dropped, since `toValue` throws on them; null stays. `[1, undefined, 2]` is
 * stored with two elements, so later ones move up.
 */
const list = (items: unknown[]) => items.filter((item) => item !== undefined).map(toValue)

export function toValue(plain: unknown): Value {
  switch (typeof plain) {
    case 'string':
      return { stringValue: plain }
    case 'number':
      // 3 becomes the integer `"3"`; 1.5, NaN and 2 ** 53 become doubles.
      return Number.isSafeInteger(plain) ? { integerValue: String(plain) } : { doubleValue: plain }
    case 'boolean':
      return { booleanValue: plain }
    case 'bigint':
      return { integerValue: String(plain) }
    case 'object':
      // Has to come before the last return: null is an object to `typeof`, and `Object.keys` in
      // `toFields` would throw on it.
      if (plain === null) return { nullValue: null }
      if (Array.isArray(plain)) return { arrayValue: { values: list(plain) } }
      if (plain instanceof Date) {
        // `toISOString` would throw a RangeError of its own on such a date.
        if (Number.isNaN(plain.getTime())) throw invalid('Not a date')
        // Pads milliseconds to microseconds: `05.678Z` becomes `05.678000Z`.
        return { timestampValue: plain.toISOString().replace('Z', '000Z') }
      }
      if (plain instanceof Reference) return { referenceValue: plain.path }
      if (plain instanceof GeoPoint) return { geoPointValue: { latitude: plain.latitude, longitude: plain.longitude } }
      if (plain instanceof Uint8Array) return { bytesValue: Buffer.from(plain).toString('base64') }
      // Reached from inside an array, or from a map given as a value to `updateWrite`. `setWrite`
      // picks changes out of nested maps before they get here.
      if (plain instanceof FieldChange) throw invalid('A field is changed this way only where it is a field of its own')
      return { mapValue: { fields: toFields(plain as Data) } }
  }
  throw invalid(`A ${typeof plain} cannot be stored`)
}

/** Members that are undefined are left out. */
export function toFields(data: Data): Fields {
  const fields: Fields = {}
  for (const name of Object.keys(data)) if (data[name] !== undefined) fields[name] = toValue(data[name])
  return fields
}

/**
 * Reverses `toValue`, but not exactly: integers and doubles both come back as numbers, and a Date
 * drops what is finer than a millisecond.
 */
function fromValue(value: Value): unknown {
  if ('stringValue' in value) return value.stringValue
  if ('integerValue' in value) return Number(value.integerValue)
  if ('doubleValue' in value) return Number(value.doubleValue)
  if ('booleanValue' in value) return value.booleanValue
  if ('timestampValue' in value) return new Date(value.timestampValue)
  if ('mapValue' in value) return fromFields(value.mapValue.fields ?? {})
  if ('arrayValue' in value) return (value.arrayValue.values ?? []).map(fromValue)
  if ('referenceValue' in value) return new Reference(value.referenceValue)
  if ('bytesValue' in value) return new Uint8Array(Buffer.from(value.bytesValue, 'base64'))
  if ('geoPointValue' in value)
    return new GeoPoint(value.geoPointValue.latitude ?? 0, value.geoPointValue.longitude ?? 0)
  // Null, and any kind of value not named above.
  return null
}

export function fromFields(fields: Fields): Data {
  const data: Data = {}
  for (const name in fields) data[name] = fromValue(fields[name]!)
  return data
}

/**
 * Only plain objects count. Arrays, dates, references and other class instances have another
 * prototype and go to `toValue` whole.
 */
const isMap = (value: unknown): value is Data =>
  !!value && typeof value === 'object' && [Object.prototype, null].includes(Object.getPrototypeOf(value) as null)

/** The write that sets the document; with `merge` only the fields that `data` has, also inside maps. */
export function setWrite(path: string, data: Data, merge = false): Write {
  const updateTransforms: Record<string, unknown>[] = []
  const fieldPaths: string[] = []
  // Returns the fields and, on the way, fills `updateTransforms` and `fieldPaths`, so it must have
  // run before the write is put together.
  const walk = (part: Data, above: string[]): Fields => {
    const fields: Fields = {}
    for (const name of Object.keys(part)) {
      const value = part[name]
      if (value === undefined) continue
      const here = [...above, name]
      if (value instanceof FieldChange) {
        // A transform travels beside the fields, in neither `fields` nor the mask.
        if (value.transform) updateTransforms.push({ fieldPath: joinPath(here), ...value.transform })
        else if (merge) fieldPaths.push(joinPath(here))
        else throw invalid('Only a merged or updated field can be deleted')
      } else if (isMap(value) && Object.keys(value).length) {
        // The mask gets only the innermost paths: merging `{ a: { b: 1 } }` names `a.b`, so other
        // members of `a` stay. An empty map has no inner path and takes the branch below, or a
        // merge would leave it out.
        fields[name] = { mapValue: { fields: walk(value, here) } }
      } else {
        fields[name] = toValue(value)
        if (merge) fieldPaths.push(joinPath(here))
      }
    }
    return fields
  }
  const update = { name: path, fields: walk(data, []) }
  // With `merge` the mask is there even when it is empty; without a mask the write replaces the
  // whole document.
  return { update, ...(merge && { updateMask: { fieldPaths } }), ...(updateTransforms.length && { updateTransforms }) }
}

/** The write that replaces single fields of a document that is there. The keys are field paths: `rights.lots`. */
export function updateWrite(path: string, data: Data): Write {
  const fields: Data = {}
  const fieldPaths: string[] = []
  const updateTransforms: Record<string, unknown>[] = []
  for (const [key, value] of Object.entries(data)) {
    if (value === undefined) continue
    const names = parsePath(key)
    const fieldPath = joinPath(names)
    if (value instanceof FieldChange && value.transform) {
      updateTransforms.push({ fieldPath, ...value.transform })
      continue
    }
    fieldPaths.push(fieldPath)
    // A path in the mask without a value in `fields` deletes that field.
    if (value instanceof FieldChange) continue
    let map = fields
    // Builds the maps on the way down, sharing those that are there: `rights.lots` and
    // `rights.users` end up in one `rights`.
    for (const name of names.slice(0, -1)) map = (map[name] ??= {}) as Data
    map[names.at(-1)!] = value
  }
  // The mask names `rights.lots` and not `rights`, so a map given as the value replaces the old
  // one whole, while its neighbours stay.
  return {
    update: { name: path, fields: toFields(fields) },
    updateMask: { fieldPaths },
    ...(updateTransforms.length && { updateTransforms }),
    currentDocument: { exists: true },
  }
}
