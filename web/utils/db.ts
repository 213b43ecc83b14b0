// The only door to the documents: the SDK's functions under their own names, with hooks around every read and write.
import { FirebaseError } from 'firebase/app'
import * as sdk from 'firebase/firestore'
import { askBeforeLeaving } from './page/leaving'
import { answerSource, networkIsAway, noAnswerError } from './network'
import { keepsNothing } from './documents/client'
import { askFirst, newIds, type SaveOptions, storeOnce, type Write } from './documents/once'
import { savesNotHeld } from './documents/when-saved'
import { checkWhose } from './server/whose-page'

export type { Write }
export { db, disableNetwork, enableNetwork, keepsNothing } from './documents/client'

export type * from 'firebase/firestore'
/** By name: what no page uses stays out of every page's first scripts. */
export {
  Bytes,
  collection,
  collectionGroup,
  deleteField,
  documentId,
  DocumentReference,
  DocumentSnapshot,
  FieldPath,
  FieldValue,
  GeoPoint,
  increment,
  limit,
  orderBy,
  query,
  serverTimestamp,
  setLogLevel,
  startAfter,
  Timestamp,
  VectorValue,
  waitForPendingWrites,
  where,
} from 'firebase/firestore'

/** What these put into a list or take out of it, for those who show a write before the server has answered. */
export const listChanges = new WeakMap<sdk.FieldValue, { added: unknown[]; removed: unknown[] }>()
function noted(value: sdk.FieldValue, added: unknown[], removed: unknown[]) {
  listChanges.set(value, { added, removed })
  return value
}
export const arrayUnion = (...added: unknown[]) => noted(sdk.arrayUnion(...added), added, [])
export const arrayRemove = (...removed: unknown[]) => noted(sdk.arrayRemove(...removed), [], removed)

type Ref = sdk.DocumentReference
export const doc = ((of: sdk.CollectionReference, ...path: string[]) => {
  const ref = (sdk.doc as (...given: unknown[]) => Ref)(of, ...path)
  if (!path.length) newIds.add(ref.id)
  return ref
}) as typeof sdk.doc
type Snapshot = sdk.DocumentSnapshot | sdk.QuerySnapshot
type Fields = Record<string, unknown>

/** One operation as a whole: a read, the start of a listener, or a saving operation. */
export interface StoreCall {
  kind: 'read' | 'listen' | 'save'
  /** The name of the function that was called: `getDocs`, `writeBatch` … */
  name: string
  /** What is read. */
  target?: Ref | sdk.Query
  /** What is saved; those of a transaction are known only after it. */
  writes: Write[]
  /** Takes what a listener brings; a hook may put its own in place. */
  deliver?: (snapshot: Snapshot) => void
}

export interface Hooks {
  /** Stands around each operation: refuses it, answers in its place, measures it. The first hook is the outermost. */
  around?: (call: StoreCall, next: () => unknown) => unknown
  /** Sees each single write before the SDK gets it. */
  write?: (write: Write) => void
}

const hooks: Hooks[] = []

/** Adds a hook and returns the way to remove it. `outermost`: it stands around those that were there before. */
export function addHook(added: Hooks, outermost = false) {
  if (outermost) hooks.unshift(added)
  else hooks.push(added)
  return () => {
    const place = hooks.indexOf(added)
    if (place >= 0) hooks.splice(place, 1)
  }
}

/** For write hooks: adds top-level fields to whatever form the write has. A deletion stays one. */
export function addFields(write: Write, fields: Fields) {
  if (write.kind === 'delete') return
  if (write.pairs) write.pairs = [...write.pairs, ...Object.entries(fields)]
  else write.data = { ...write.data, ...fields }
  const { options } = write
  if (options && 'mergeFields' in options && options.mergeFields)
    write.options = { mergeFields: [...new Set([...options.mergeFields, ...Object.keys(fields)])] }
}

const inOwnName = (work: () => unknown) => async () => {
  checkWhose()
  return work()
}

function run(call: StoreCall, work: () => unknown) {
  let next = call.kind === 'save' ? inOwnName(work) : work
  for (const { around } of [...hooks].reverse()) {
    if (!around) continue
    const inner = next
    next = () => around(call, inner)
  }
  return next()
}

function hooked(write: Write) {
  for (const one of hooks) one.write?.(write)
  return write
}

// Reads

/** Puts the hooks around a function that reads its first argument. */
export function withHooks<Ask>(name: string, ask: Ask) {
  const call = ask as (target: Ref | sdk.Query, ...rest: unknown[]) => unknown
  return ((target: Ref | sdk.Query, ...rest: unknown[]) =>
    run({ kind: 'read', name, target, writes: [] }, () => call(target, ...rest))) as Ask
}

export const getDoc = withHooks('getDoc', sdk.getDoc)
export const getDocFromCache = withHooks('getDocFromCache', sdk.getDocFromCache)
export const getDocFromServer = withHooks('getDocFromServer', sdk.getDocFromServer)
export const getDocs = withHooks('getDocs', sdk.getDocs)
export const getDocsFromCache = withHooks('getDocsFromCache', sdk.getDocsFromCache)
export const getDocsFromServer = withHooks('getDocsFromServer', sdk.getDocsFromServer)
/** Lists that a listener holds: the SDK no longer says of them what it says of others. */
const followed = new Set<sdk.Query>()
/**
 * Without a network the SDK answers a query with those of its documents that happen to lie on the device. All of them do
 * only where the server has answered the same query before; else some may be missing, and nobody can say which.
 */
export function isWhole(found: sdk.QuerySnapshot): boolean {
  if (!found.metadata.fromCache) return true
  // No public member says it: where a new version no longer has this one, the list counts as whole, and the test fails.
  const { hasCachedResults = true } = (found as { _snapshot?: { hasCachedResults?: boolean } })._snapshot ?? {}
  return hasCachedResults || [...followed].some((one) => sdk.queryEqual(one, found.query))
}
/** Fails where nobody has answered: neither nothing nor a part may pass for the whole list. */
export function answered<Found extends sdk.QuerySnapshot>(found: Found): Found {
  allAnswered([found])
  return found
}
/** The same for queries that make one list together: single ones may find nothing. */
export function allAnswered<Found extends sdk.QuerySnapshot>(found: readonly Found[]): readonly Found[] {
  const fromDevice = found.some(({ metadata }) => metadata.fromCache)
  answerSource.fromDevice ||= fromDevice
  if (fromDevice && (found.every(({ empty }) => empty) || !found.every(isWhole)))
    throw new FirebaseError('unavailable', 'Máy chủ không trả lời và máy này chưa có đủ danh sách')
  return found
}
/** What the device has of a list, at once; fails where that may be a part of it. */
export const getDocsKept = withHooks('getDocsKept', (from: sdk.Query) =>
  new Promise<sdk.QuerySnapshot>((done, fail) => {
    const first = (found: sdk.QuerySnapshot) => {
      stop()
      done(found)
    }
    const stop = sdk.onSnapshot(from, { source: 'cache' }, first, fail)
  }).then(answered),
)
export const getCountFromServer = withHooks('getCountFromServer', sdk.getCountFromServer)
export const getAggregateFromServer = withHooks('getAggregateFromServer', sdk.getAggregateFromServer)

interface Observer {
  next?: (snapshot: Snapshot) => void
  error?: (error: sdk.FirestoreError) => void
  complete?: () => void
}

export const onSnapshot = ((target: Ref, ...rest: unknown[]) => {
  const given = (value: unknown) =>
    typeof value === 'function' || ['next', 'error', 'complete'].some((name) => name in Object(value))
  const options = given(rest[0]) ? {} : (rest.shift() as sdk.SnapshotListenOptions)
  const [first, error, complete] = rest
  const observer = (typeof first === 'function' ? { next: first, error, complete } : first) as Observer
  const call: StoreCall = {
    kind: 'listen',
    name: 'onSnapshot',
    target,
    writes: [],
    deliver: (snapshot) => observer.next?.(snapshot),
  }
  return run(call, () =>
    sdk.onSnapshot(target, options, {
      next: (snapshot: Snapshot) => {
        if ('query' in snapshot && !snapshot.metadata.fromCache) followed.add(snapshot.query)
        call.deliver!(snapshot)
      },
      error: observer.error && ((problem) => observer.error!(problem)),
      complete: () => observer.complete?.(),
    }),
  )
}) as typeof sdk.onSnapshot

// Writes

/** The arguments of `update`: an object of fields, or paths and values in turn. */
function updated(ref: Ref, first: unknown, more: unknown[]): Write {
  if (typeof first !== 'string' && !(first instanceof sdk.FieldPath))
    return { kind: 'update', ref, data: first as Fields }
  const pairs: Write['pairs'] = []
  const list = [first, ...more]
  for (let i = 0; i < list.length; i += 2) pairs.push([list[i] as string, list[i + 1]])
  return { kind: 'update', ref, pairs }
}

type Target = {
  set: (ref: Ref, data: Fields, options: sdk.SetOptions) => unknown
  update: (ref: Ref, ...rest: unknown[]) => unknown
  delete: (ref: Ref) => unknown
}

/** Hands a write on in the form that the SDK knows. */
function hand({ kind, ref, data, options, pairs }: Write, target: Target) {
  if (kind === 'set') return target.set(ref, data!, options ?? {})
  if (kind === 'delete') return target.delete(ref)
  return pairs ? target.update(ref, ...pairs.flat()) : target.update(ref, data)
}

/** The database client keeps it until it is stored: from now on its document is there. */
function handLater(write: Write, target: Target) {
  newIds.delete(write.ref.id)
  return hand(write, target)
}

const single = { set: sdk.setDoc, update: sdk.updateDoc, delete: sdk.deleteDoc } as Target

/**
 * A function that writes now or not at all. Its `later` leaves what cannot be sent with the database client, also when the page is
 * closed: some day it lies over whatever others have stored by then. So it is for new documents, and for what nobody else writes.
 * Where the device keeps nothing, it writes now, too. `unasked` is for what the page stores by itself.
 */
function writing<Ask>(name: string, writeOf: (...given: any[]) => Write): Ask & { later: Ask; unasked: Ask } {
  const by = (store: (write: Write) => unknown) =>
    ((...given: unknown[]) => {
      const write = hooked(writeOf(...given))
      return run({ kind: 'save', name, writes: [write] }, () => store(write))
    }) as Ask
  return Object.assign(by((write) => storeNow([write])) as Ask & object, {
    later: by((write) => (keepsNothing() ? storeUnheld([write]) : handLater(write, single))),
    unasked: by((write) => storeNow([write], { unasked: true })),
  })
}

export const setDoc = writing<typeof sdk.setDoc>('setDoc', (ref: Ref, data: Fields, options?: sdk.SetOptions) => ({
  kind: 'set',
  ref,
  data,
  options,
}))

export const updateDoc = writing<typeof sdk.updateDoc>('updateDoc', (ref: Ref, first: unknown, ...more: unknown[]) =>
  updated(ref, first, more),
)

export const deleteDoc = writing<typeof sdk.deleteDoc>('deleteDoc', (ref: Ref) => ({ kind: 'delete', ref }))

const added = writing<typeof sdk.setDoc>('addDoc', (ref: Ref, data: Fields) => ({ kind: 'set', ref, data }))
const adding = (store: typeof sdk.setDoc) =>
  (async (all: sdk.CollectionReference, data: Fields) => {
    const ref = doc(all)
    const stored = (await store(ref, data)) as unknown as Ref | undefined
    return stored ?? ref
  }) as typeof sdk.addDoc
export const addDoc = Object.assign(adding(added), { later: adding(added.later) })

/** A batch or transaction whose writes pass the hooks. It returns itself, so that a chained call passes them too. */
function collecting(target: Target, writes: Write[], rest: object) {
  const add = (write: Write) => {
    hand(hooked(write), target)
    writes.push(write)
    return self
  }
  const self = {
    set: (ref: Ref, data: Fields, options?: sdk.SetOptions) => add({ kind: 'set', ref, data, options }),
    update: (ref: Ref, first: unknown, ...more: unknown[]) => add(updated(ref, first, more)),
    delete: (ref: Ref) => add({ kind: 'delete', ref }),
    ...rest,
  }
  return self
}

/** `commitLater`: as `later` of the single functions. */
export const writeBatch = (store: sdk.Firestore) => {
  const writes: Write[] = []
  /** The caller may use its objects again. */
  const keep = (write: Write) => {
    writes.push({ ...write, data: write.data && { ...write.data } })
  }
  const target: Target = {
    set: (ref, data, options) => keep({ kind: 'set', ref, data, options }),
    update: (ref, first, ...more) => keep(updated(ref, first, more)),
    delete: (ref) => keep({ kind: 'delete', ref }),
  }
  const by = (send: () => unknown) => () => run({ kind: 'save', name: 'writeBatch', writes }, send) as Promise<void>
  const commit = by(() => storeNow(writes))
  const commitLater = by(() => {
    if (keepsNothing()) return storeUnheld(writes)
    const batch = sdk.writeBatch(store)
    for (const write of writes) handLater(write, batch as unknown as Target)
    return batch.commit()
  })
  return collecting(target, [], { commit, commitLater }) as unknown as sdk.WriteBatch & {
    commitLater: () => Promise<void>
  }
}

export const runTransaction = (async (store, work, options) => {
  const writes: Write[] = []
  const read = new Set<string>()
  const whole = async (transaction: sdk.Transaction) => {
    writes.length = 0 // an earlier attempt was not kept
    const get = (ref: Ref) => {
      read.add(ref.path)
      return transaction.get(ref)
    }
    return work(collecting(transaction as unknown as Target, writes, { get }) as unknown as sdk.Transaction)
  }
  return run({ kind: 'save', name: 'runTransaction', writes }, () => storeOnce(store, whole, writes, options, read))
}) as <Result>(
  store: sdk.Firestore,
  work: (transaction: sdk.Transaction) => Promise<Result>,
  options?: SaveOptions,
) => Promise<Result>

async function storeNow(writes: readonly Write[], options?: SaveOptions) {
  if (!writes.length) return undefined
  if (networkIsAway()) throw noAnswerError()
  const store = writes[0]!.ref.firestore
  return storeOnce(
    store,
    async (transaction) => {
      await askFirst(transaction, store)
      for (const write of writes) hand(write, transaction as unknown as Target)
      return writes[0]!.ref
    },
    writes,
    options,
  )
}

async function storeUnheld(writes: readonly Write[]) {
  savesNotHeld.count++
  try {
    return await storeNow(writes)
  } finally {
    savesNotHeld.count--
  }
}
askBeforeLeaving(() => savesNotHeld.count > 0)
