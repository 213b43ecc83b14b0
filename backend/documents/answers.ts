// Errors and documents in the protocol's form.
import { briefly, isDiskFault } from '#backend/disk'
import { shownFields } from '#backend/rules/kinds'
import { StoreError, type Fields, type Query, type StoredDocument, type Value } from './contract'
import { relativePath } from './paths'
import { parsePath, timeText } from './values'

export type Message = Record<string, unknown>
export type Send = (message: Message) => void

/** One stream of a page. After an error it hears nothing more. */
export interface Stream {
  receive: (message: Message) => void
  close: () => void
}

/** The numbers of the errors, and the HTTP status of each. */
const errors: Record<string, [code: number, status: number]> = {
  INVALID_ARGUMENT: [3, 400],
  NOT_FOUND: [5, 404],
  ALREADY_EXISTS: [6, 409],
  PERMISSION_DENIED: [7, 403],
  RESOURCE_EXHAUSTED: [8, 429],
  FAILED_PRECONDITION: [9, 400],
  ABORTED: [10, 409],
  UNIMPLEMENTED: [12, 501],
  UNAVAILABLE: [14, 503],
  UNAUTHENTICATED: [16, 401],
}

/** The error as the protocol says it, with its HTTP status. */
export function explain(error: unknown): { code: number; http: number; status: string; message: string } {
  let known = error
  if (!(error instanceof StoreError)) {
    console.error('Documents:', briefly(error))
    // A full disk or a locked file passes: pages keep the write and try again. A fault in the program does not, and
    // would block the page's queue for ever.
    const database =
      isDiskFault(error) || /sqlite/i.test(String((error as { code?: unknown }).code ?? (error as Error).name))
    known = new StoreError(database ? 'UNAVAILABLE' : 'INVALID_ARGUMENT', 'The back end could not do this')
  }
  const { status, message } = known as StoreError
  const [code, http] = errors[status] ?? [2, 500]
  return { code, http, status, message }
}

/** References are kept without the name of the database. What holds none stays the same object. */
function named(value: Value, root: string): Value {
  if ('referenceValue' in value) return { referenceValue: root + relativePath(value.referenceValue) }
  if ('mapValue' in value) {
    const { fields = {} } = value.mapValue
    const all = namedFields(fields, root)
    return all === fields ? value : { mapValue: { fields: all } }
  }
  if ('arrayValue' in value) {
    const { values = [] } = value.arrayValue
    const all = values.map((one) => named(one, root))
    return all.every((one, i) => one === values[i]) ? value : { arrayValue: { values: all } }
  }
  return value
}
function namedFields(fields: Fields, root: string): Fields {
  let changed: Fields | undefined
  for (const name in fields) {
    const value = named(fields[name]!, root)
    if (value !== fields[name]) (changed ??= { ...fields })[name] = value
  }
  return changed ?? fields
}

/** `paths`: names from the outside in; a map shows what is asked for of it. */
function only(fields: Fields, paths: string[][]): Fields {
  const shown: Fields = {}
  for (const [name, value] of Object.entries(fields)) {
    const inside = paths.filter(([first]) => first === name).map(([, ...rest]) => rest)
    if (inside.some((rest) => !rest.length)) shown[name] = value
    else if (inside.length && 'mapValue' in value)
      shown[name] = { mapValue: { fields: only(value.mapValue.fields ?? {}, inside) } }
  }
  return shown
}

/** Fields and figures of one question. */
export const mostAsked = 100

export function checkNumber(things: readonly unknown[] | undefined, most: number) {
  if ((things?.length ?? 0) > most) throw new StoreError('INVALID_ARGUMENT', `At most ${most} at once`)
}

/** A query may ask for some fields of its results only: their paths. */
export function selected({ select }: Query['structuredQuery']) {
  const { fields } = (select ?? {}) as { fields?: { fieldPath: string }[] }
  checkNumber(fields, mostAsked)
  return fields?.map(({ fieldPath }) => parsePath(fieldPath))
}

/** A document for a page; it becomes text when it is sent, so that a long list takes several turns. */
export class Shown {
  constructor(
    private readonly document: StoredDocument,
    private readonly root: string,
    private readonly shown?: string[][],
  ) {}

  get name() {
    return this.root + this.document.path
  }

  toJSON() {
    const { path, created, updated } = this.document
    const fields = shownFields(path, this.document.fields)
    const times = { createTime: timeText(created), updateTime: timeText(updated) }
    const own = this.shown ? only(fields, this.shown) : fields
    return { name: this.name, fields: namedFields(own, this.root), ...times }
  }
}

const messages = new WeakMap<StoredDocument, Shown>()

/** The same object for everybody who is told of this version, so that its text is made once. `shown`: only these fields. */
export function toMessage(document: StoredDocument, root: string, shown?: string[][]): Shown {
  if (shown) return new Shown(document, root, shown)
  let message = messages.get(document)
  if (message?.name !== root + document.path) messages.set(document, (message = new Shown(document, root)))
  return message
}
