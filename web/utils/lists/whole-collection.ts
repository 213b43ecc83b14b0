// A whole collection, or many of its documents, straight from the server. The SDK would store each one on the device
// first, which takes a browser some milliseconds apiece: 20 seconds for the garden's catalogs, which keep a copy of their
// own anyway.
import { backendApp, auth, whenEmbedded } from '#utils/server/backend'
import {
  answered,
  Bytes,
  type CollectionReference,
  db,
  doc,
  type DocumentReference,
  type Firestore,
  GeoPoint,
  getDocs,
  getDocsFromServer,
  addHook,
  query,
  withHooks,
  Timestamp,
  waitForPendingWrites,
  where,
} from '#utils/db'
import { isServerAway } from '#utils/server/gateway'
import { onChanged } from '#utils/news'
import { doubtNetwork, networkIsSilent, noAnswerError } from '#utils/network'
import { oneText } from '#utils/documents/one-text'
import { noteWait } from '#utils/reason'
import { slicePause, mapInSlices } from '#utils/page/slices'
import { heldWrites } from '#utils/offline/unsent'

let host = 'https://firestore.googleapis.com'
whenEmbedded(({ origin }) => (host = origin))

/** Longer, and the network is as good as none. */
const patience = 30_000

/** Saves of this page that have no answer yet. The database's client knows only of those that it sends by itself. */
const unanswered = new Set<Promise<unknown>>()
addHook({
  around({ kind }, next) {
    const outcome = next()
    if (kind !== 'save') return outcome
    const end = () => unanswered.delete(ended)
    const ended: Promise<unknown> = (outcome as Promise<unknown>).then(end, end)
    unanswered.add(ended)
    return outcome
  },
})
/** Neither this page nor another one, or an earlier one, has left the account's writes on the device. */
async function holdsNothing() {
  const uid = auth.currentUser?.uid
  return !unanswered.size && !!uid && !(await heldWrites(uid)) && !unanswered.size
}

/** A weak phone needs up to two and a half seconds to open the SDK's store and know that nothing waits there, ms. */
const STORE_OPENS = 3000
/**
 * Before the server is asked past the SDK: fails while it lacks what was written on this device. Where nothing waits, a look at
 * the store says so in some milliseconds.
 */
export async function allSent() {
  let late: ReturnType<typeof setTimeout> | undefined
  const tooLate = new Promise<never>((_, fail) => {
    late = setTimeout(() => fail(new Error('Chưa gửi hết lên máy chủ')), STORE_OPENS)
  })
  const sent = async () => {
    if (!(await holdsNothing().catch(() => false))) await Promise.all([waitForPendingWrites(db), ...unanswered])
  }
  await Promise.race([sent(), tooLate]).finally(() => clearTimeout(late))
}

type Fields = Record<string, unknown>
interface Sent {
  document?: { name: string; fields?: Record<string, Fields> }
}

/** A value as the SDK gives it. */
function valueOf(store: Firestore, sent: Fields): unknown {
  let kind = 'nullValue'
  for (kind in sent) break
  const value = sent[kind] as any
  if (kind === 'stringValue') return oneText(value)
  if (kind === 'booleanValue') return value
  if (kind === 'nullValue') return null
  if (kind === 'integerValue' || kind === 'doubleValue') return Number(value)
  if (kind === 'mapValue') return fieldsOf(store, value.fields)
  if (kind === 'arrayValue') return (value.values ?? []).map((one: Fields) => valueOf(store, one))
  if (kind === 'geoPointValue') return new GeoPoint(value.latitude ?? 0, value.longitude ?? 0)
  if (kind === 'bytesValue') return Bytes.fromBase64String(value)
  if (kind === 'referenceValue') return doc(store, value.replace(/^.*?\/documents\//, ''))
  if (kind !== 'timestampValue') return value
  const [, seconds, fraction = ''] = /^([^.Z]*)(?:\.(\d+))?Z$/.exec(value)!
  return new Timestamp(Date.parse(`${seconds}Z`) / 1000, Number(fraction.padEnd(9, '0')))
}
function fieldsOf(store: Firestore, fields: Record<string, Fields> = {}): Fields {
  const found: Fields = {}
  for (const name in fields) found[name] = valueOf(store, fields[name]!)
  return found
}

/** All of them hold. */
export type Conditions = readonly (readonly [
  field: string,
  operator: '==' | '>=' | '<=' | '>' | 'in' | 'array-contains',
  value: Sought | readonly Sought[],
])[]
/** One of them holds: what somebody may read of a collection that is not all his. */
export type AnyOf = { any: Conditions }
type Sought = string | number | boolean | Date
const operators = {
  '==': 'EQUAL',
  '>=': 'GREATER_THAN_OR_EQUAL',
  '<=': 'LESS_THAN_OR_EQUAL',
  '>': 'GREATER_THAN',
  in: 'IN',
  'array-contains': 'ARRAY_CONTAINS',
}
const sentValue = (value: Sought | readonly Sought[]): object =>
  typeof value === 'number'
    ? { doubleValue: value }
    : typeof value === 'boolean'
      ? { booleanValue: value }
      : value instanceof Date
        ? { timestampValue: value.toISOString() }
        : typeof value === 'string'
          ? { stringValue: value }
          : { arrayValue: { values: value.map(sentValue) } }
const filterOf = (conditions: Conditions, op = 'AND') => ({
  compositeFilter: {
    op,
    filters: conditions.map(([fieldPath, operator, value]) => ({
      fieldFilter: { field: { fieldPath }, op: operators[operator], value: sentValue(value) },
    })),
  },
})

class ServerRefusal extends Error {
  constructor(readonly status: number) {
    super(`HTTP ${status}`)
  }
}
/** The person may not read some of what was asked for: here, or as the SDK says it, which `readMany` asks last. */
export const isRefused = (error: unknown) =>
  error instanceof ServerRefusal ? error.status === 403 : (error as { code?: string }).code === 'permission-denied'

/** Bytes: a quick network brings megabytes in one piece. */
const BATCH_BYTES = 1 << 17

/** One by one as they arrive, a line each: a large list in one go would hold the page up for a tenth of a second. */
async function entriesOf<Answer>(response: Response): Promise<Answer[]> {
  const found: Answer[] = []
  const pause = slicePause()
  const reader = response.body!.getReader()
  const words = new TextDecoder()
  let rest = ''
  for (;;) {
    const { done, value } = await reader.read()
    if (done) break
    for (let at = 0; at < value.length; at += BATCH_BYTES) {
      const lines = words.decode(value.subarray(at, at + BATCH_BYTES), { stream: true }).split('\n')
      // A day of measurements is a line of a million letters: what has come of it is not looked through again.
      lines[0] = rest + lines[0]!
      rest = lines.pop()!
      for (const line of lines) {
        found.push(JSON.parse(line.slice(found.length ? 0 : 1, -1)) as Answer) // between the bracket and the comma
        const full = pause()
        if (full) await full
      }
      await pause()
    }
  }
  // What is left of a long list, or a short one on one line.
  return [...found, ...(JSON.parse(found.length ? `[${rest}` : rest) as Answer[])]
}

/** One call of the documents' plain interface. */
async function call<Answer>(method: string, body: object, below = ''): Promise<Answer[]> {
  if (networkIsSilent()) throw new Error('Máy chủ không trả lời')
  const token = await auth.currentUser?.getIdToken()
  const control = new AbortController()
  const late = setTimeout(() => control.abort(), patience)
  // Without an answer on a network that counts as dead by now, the device's copy is shown at once.
  const unheard = onChanged('network', ({ there }) => there || control.abort())
  try {
    const address = `${host}/v1/projects/${backendApp.options.projectId}/databases/(default)/documents${below}:${method}`
    const response = await fetch(address, {
      method: 'POST',
      signal: control.signal,
      headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
      body: JSON.stringify(body),
    }).finally(unheard)
    noteWait(response.status === 429)
    if (isServerAway(response)) throw noAnswerError()
    if (!response.ok) throw new ServerRefusal(response.status)
    return await entriesOf<Answer>(response)
  } catch (error) {
    if (!(error instanceof ServerRefusal)) void doubtNetwork()
    throw error
  } finally {
    clearTimeout(late)
  }
}

async function ask(
  { id, firestore, parent }: CollectionReference,
  conditions: Conditions | AnyOf = [],
  more: object = {},
) {
  const filter = 'any' in conditions ? filterOf(conditions.any, 'OR') : conditions.length && filterOf(conditions)
  const structuredQuery = {
    from: [{ collectionId: id }],
    ...(filter && { where: filter }),
    ...more,
  }
  const below = parent ? `/${parent.path.split('/').map(encodeURIComponent).join('/')}` : ''
  const sent = (await call<Sent>('runQuery', { structuredQuery }, below)).flatMap(({ document }) => document ?? [])
  return mapInSlices(sent, ({ name, fields }) => ({
    id: name.slice(name.lastIndexOf('/') + 1),
    data: fieldsOf(firestore, fields),
  }))
}

const readNamed = withHooks('readDocuments', async (_all: CollectionReference, refs: readonly DocumentReference[]) => {
  const nameOf = ({ path }: DocumentReference) =>
    `projects/${backendApp.options.projectId}/databases/(default)/documents/${path}`
  const sent = await call<{ found?: Sent['document'] }>('batchGet', { documents: refs.map(nameOf) })
  const found = new Map(sent.flatMap(({ found: one }) => (one ? [[one.name, one.fields] as const] : [])))
  return refs.map((ref) => {
    const name = nameOf(ref)
    return found.has(name) ? fieldsOf(ref.firestore, found.get(name)) : undefined
  })
})

/** Single documents, wherever they lie, in one call; those that are not there are undefined. */
export const readDocuments = async <Data>(refs: readonly DocumentReference[]) =>
  (refs[0] ? await readNamed(refs[0].parent, refs) : []) as (Data | undefined)[]

/** Fails without a network, and knows nothing of writes that wait on the device. */
export const readWhole = withHooks('readWhole', ask)

/**
 * The same piece by piece, so that the page answers between them: the page's own hand is never held up for long. `size` of
 * a piece, also by a document of the one before. Begins behind `last`.
 */
export async function readInPieces<Data = Fields>(
  all: CollectionReference,
  conditions: Conditions | AnyOf,
  size: number | ((before?: { data: object }) => number),
  take: (piece: { id: string; data: Data }[]) => unknown,
  last?: { id: string; data: object },
) {
  const root = `projects/${backendApp.options.projectId}/databases/(default)/documents/${all.path}`
  for (;;) {
    const most = typeof size === 'number' ? size : size(last)
    const piece = await readWhole(all, conditions, {
      orderBy: [{ field: { fieldPath: '__name__' } }],
      limit: most,
      ...(last && { startAt: { values: [{ referenceValue: `${root}/${last.id}` }], before: false } }),
    })
    await take(piece as { id: string; data: Data }[])
    if (piece.length < most) return
    last = piece.at(-1)
  }
}

/** The documents with the largest values of a field, and of each only what is asked for: the rest stays at the server. */
export const readNewest = async <Data>(all: CollectionReference, field: string, most: number, others: string[] = []) =>
  (await readWhole(all, [], {
    orderBy: [{ field: { fieldPath: field }, direction: 'DESCENDING' }],
    limit: most,
    select: { fields: [field, ...others].map((fieldPath) => ({ fieldPath })) },
  })) as { id: string; data: Data }[]

/** Many documents quickly; where that fails, as the SDK reads them from the server, with its reasons for a refusal. */
export async function readMany<Data>(all: CollectionReference, conditions: Conditions = []) {
  try {
    return (await readWhole(all, conditions)) as { id: string; data: Data }[]
  } catch {
    const { docs } = await getDocsFromServer(query(all, ...conditions.map((one) => where(...one))))
    return docs.map((one) => ({ id: one.id, data: one.data() as Data }))
  }
}

/** The same as plain records with their `id`; without a network those that the device has. Fails where it has none. */
export async function readRows<Row extends { id: string }>(all: CollectionReference, conditions: Conditions = []) {
  const found = await readMany<Omit<Row, 'id'>>(all, conditions).catch(async () => {
    const { docs } = answered(await getDocs(query(all, ...conditions.map((one) => where(...one)))))
    return docs.map((one) => ({ id: one.id, data: one.data() as Omit<Row, 'id'> }))
  })
  return mapInSlices(found, ({ id, data }) => ({ ...data, id }) as Row)
}
