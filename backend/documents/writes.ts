// What one write makes of a document: preconditions, merge masks and transforms.
import { StoreError, type Fields, type StoredDocument, type Value, type Write } from './contract'
import { documentPath } from './paths'
import {
  cleanValue,
  cleanFields,
  compare,
  copyFields,
  fieldAt,
  invalid,
  insistOneMember,
  parsePath,
  parseTime,
  typeRank,
} from './values'
import { setField, sizeOfFields, textOf as wholeText } from './values'

interface Transform {
  fieldPath: string
  setToServerValue?: string
  increment?: Value
  maximum?: Value
  minimum?: Value
  appendMissingElements?: { values?: Value[] }
  removeAllFromArray?: { values?: Value[] }
}
interface WriteMessage {
  update?: { name: string; fields?: Fields }
  updateMask?: { fieldPaths?: string[] }
  updateTransforms?: Transform[]
  transform?: { document: string; fieldTransforms?: Transform[] }
  delete?: string
  verify?: string
  currentDocument?: { exists?: boolean; updateTime?: string }
}

export const largest = 1_048_576
/** Fields of one document that one write may have worked out. */
const mostTransforms = 500

/** The path that the write is about. */
export function writtenPath(write: Write): string {
  const { update, delete: gone, verify, transform } = write as WriteMessage
  const names = [update?.name, gone, verify, transform?.document].filter((name) => name !== undefined)
  if (names.length !== 1) throw invalid('A write is about one document')
  return documentPath(names[0])
}

/** What the writes of one commit may still have looked through in lists: letters, and so many for each entry. */
export interface Effort {
  left: number
}
export const mostEffort = 50_000_000
const eachEntry = 100

/**
 * The fields after the write (null: deleted, undefined: left alone) and the results of its transforms. `own`: the document
 * is of an earlier write of this commit, and may be changed in place.
 */
export function applyWrite(
  write: Write,
  path: string,
  now: StoredDocument | null,
  clock: Value,
  effort: Effort,
  own = false,
) {
  const message = write as WriteMessage
  if (message.verify !== undefined) return { fields: undefined, results: [] }
  if (message.delete !== undefined) return { fields: null, results: [] }

  const given = cleanFields(message.update?.fields ?? {})
  let fields = given
  const mask = message.transform ? { fieldPaths: [] } : message.updateMask
  if (mask) {
    fields = !now ? {} : own ? now.fields : copyFields(now.fields)
    for (const text of mask.fieldPaths ?? []) {
      const field = parsePath(text)
      setField(fields, field, fieldAt(given, field))
    }
  }
  const transforms = message.updateTransforms ?? message.transform?.fieldTransforms ?? []
  if (transforms.length > mostTransforms) throw invalid(`A write has at most ${mostTransforms} transforms`)
  const results = transforms.map((transform) => {
    const field = parsePath(transform.fieldPath)
    const [value, result] = transformed(transform, fieldAt(fields, field), clock, effort)
    setField(fields, field, value)
    return result
  })
  return { fields, results }
}

/** What the write expects to find, and does not. */
export function unmetCondition(write: Write, path: string, now: StoredDocument | null): StoreError | undefined {
  const { currentDocument: wanted, update, verify } = write as WriteMessage
  if (!wanted) return undefined
  insistOneMember(wanted, 'A precondition')
  if (wanted.updateTime !== undefined) {
    if (now?.updated !== parseTime(wanted.updateTime))
      return new StoreError('FAILED_PRECONDITION', `The document was changed meanwhile: ${path}`)
  } else if (wanted.exists === true && !now) {
    return new StoreError('NOT_FOUND', `No document to ${update ? 'update' : 'delete'}: ${path}`)
  } else if (wanted.exists === false && now) {
    // What only was read asks for a new try; who wanted to create it must learn that it is there.
    return verify === undefined
      ? new StoreError('ALREADY_EXISTS', `Document already exists: ${path}`)
      : new StoreError('FAILED_PRECONDITION', `The document was created meanwhile: ${path}`)
  }
  return undefined
}

const nothing: Value = { nullValue: null }
const isNumber = (value: Value | undefined): value is Value => !!value && typeRank(value) === 2

/** The new value, and what the caller is told of it. */
function transformed(transform: Transform, now: Value | undefined, clock: Value, effort: Effort): [Value, Value] {
  const { fieldPath: _, ...change } = transform
  insistOneMember(change, 'A transform')
  if (transform.setToServerValue) return [clock, clock]
  const operand = transform.increment ?? transform.maximum ?? transform.minimum
  if (operand) {
    const given = cleanValue(operand)
    if (!isNumber(given)) throw invalid(`Not a number for ${transform.fieldPath}`)
    let value = given
    if (isNumber(now))
      if (transform.increment) value = addValues(now, given)
      else if (
        Number.isNaN(numberOf(now)) ||
        (compare(now, given) > 0 === !!transform.maximum && !Number.isNaN(numberOf(given)))
      )
        value = now
    return [value, value]
  }
  const list = now && 'arrayValue' in now ? (now.arrayValue.values ?? []) : []
  const given = (transform.appendMissingElements ?? transform.removeAllFromArray)?.values ?? []
  const elements = given.map((value) => cleanValue(value, 1, true))
  const textOf = (value: Value) => {
    const text = wholeText(value)
    effort.left -= text.length + eachEntry
    if (effort.left < 0) throw invalid('One commit changes too many long lists')
    return text
  }
  if (transform.removeAllFromArray) {
    const gone = new Set(elements.map(textOf))
    return [{ arrayValue: { values: list.filter((item) => !gone.has(textOf(item))) } }, nothing]
  }
  if (!transform.appendMissingElements) throw invalid(`Unknown transform of ${transform.fieldPath}`)
  const there = new Set(list.map(textOf))
  const missing = elements.filter((one) => !there.has(textOf(one)) && there.add(textOf(one)))
  return [{ arrayValue: { values: [...list, ...missing] } }, nothing]
}

/** An integer only if both are; integers stop at 64 bits. */
export function addValues(a: Value, b: Value): Value {
  if ('integerValue' in a && 'integerValue' in b) {
    const total = Number(a.integerValue) + Number(b.integerValue)
    if (Number.isSafeInteger(total)) return { integerValue: String(total) }
    const exact = BigInt(a.integerValue) + BigInt(b.integerValue)
    const most = 2n ** 63n - 1n
    return { integerValue: String(exact > most ? most : exact < -most - 1n ? -most - 1n : exact) }
  }
  return cleanValue({ doubleValue: numberOf(a) + numberOf(b) })
}

export const numberOf = (value: Value) =>
  'integerValue' in value ? Number(value.integerValue) : 'doubleValue' in value ? Number(value.doubleValue) : NaN

/** JSON is never shorter than an eighth of the size, so most documents need no counting. */
export function checkSize(path: string, fields: Fields, json: string) {
  if (json.length < largest / 8) return
  const size = sizeOfFields(fields) + Buffer.byteLength(path) + 16
  if (size > largest)
    throw invalid(`Document '${path}' cannot be written because its size (${size} bytes) exceeds ${largest} bytes.`)
}
