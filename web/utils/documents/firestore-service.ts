// Documents as plain records: list reads with options, stamped writes, batches and listeners. A partner's account gets
// its own records only, and what is written to traceability collections leaves an entry in the change log.
// Pages may replace the operations at run time: call them through the object.
import { AUDITED, NO_PARTNER, PARTNER_SCOPED } from '#records/traceability'
import { auth } from '#utils/server/backend'
import {
  answered,
  collection,
  db,
  deleteDoc,
  doc,
  type DocumentSnapshot,
  getDoc,
  getDocFromCache,
  getDocs,
  getDocsFromCache,
  getDocsFromServer,
  getDocsKept,
  limit,
  onSnapshot,
  orderBy,
  type Query,
  query,
  type QuerySnapshot,
  runTransaction,
  serverTimestamp,
  setDoc,
  type Transaction,
  updateDoc,
  where,
  type WhereFilterOp,
  type WriteBatch,
  writeBatch,
} from '#utils/db'
import { modules, publish } from '#utils/modules'

export interface DocsQuery {
  /** All must hold: `==`, `!=`, `>`, `>=`, `<`, `<=`, `in`, `array-contains`. */
  where?: readonly (readonly [field: string, operator: string, value: unknown])[]
  /** The server leaves out documents without this field: who must see every one sorts on the device. */
  orderBy?: string
  /** "desc" unless given. */
  orderDir?: 'asc' | 'desc'
  limit?: number
  /** "server": never the device's copy; "cache": what of it lies on the device; "kept": the same, but all or a failure. */
  source?: 'cache' | 'kept' | 'server'
  /** Keeps the documents of this factory and those without one, after the limit. */
  factory?: string
}

/** A stored document: its fields and its `id`. */
export type StoredDocument = Record<string, any> & { id: string }

/** At most 450 in one call. */
export interface BatchOperation {
  type: 'create' | 'update' | 'delete'
  collection: string
  /** A create may go without: then the document gets a new id. */
  docId?: string
  /** Of a delete: what the change log shows of the document. */
  data?: object
}

type Before = Record<string, any> | null

const email = () => auth.currentUser?.email || ''

const stampsOfNew = (at = serverTimestamp()) => ({ createdAt: at, updatedAt: at, createdBy: email() || 'unknown' })

/** The fields of an update; who made the document and when stays as it is stored. */
function changes(data: object | undefined, at = serverTimestamp()) {
  const { createdAt: _at, createdBy: _by, ...fields } = (data ?? {}) as Record<string, unknown>
  return { ...fields, updatedAt: at, updatedBy: email() || 'unknown' }
}

const record = (snapshot: DocumentSnapshot): StoredDocument => ({ ...snapshot.data(), id: snapshot.id })

const ofFactory = (docs: StoredDocument[], { factory }: DocsQuery) =>
  factory ? docs.filter((one) => !one.factory || one.factory === factory) : docs

function asked(name: string, options: DocsQuery): Query {
  const conditions = (options.where ?? []).filter((one) => Array.isArray(one) && one.length === 3)
  return query(
    collection(db, name),
    ...conditions.map(([field, operator, value]) => where(field, operator as WhereFilterOp, value)),
    ...(options.orderBy ? [orderBy(options.orderBy, options.orderDir === 'asc' ? 'asc' : 'desc')] : []),
    ...(options.limit ? [limit(options.limit)] : []),
  )
}

const read = (from: Query, source: DocsQuery['source']): Promise<QuerySnapshot> =>
  source === 'server'
    ? getDocsFromServer(from)
    : source === 'cache'
      ? getDocsFromCache(from)
      : source === 'kept'
        ? getDocsKept(from)
        : getDocs(from).then(answered)

function holds(stored: any, operator: string, value: any): boolean {
  switch (operator) {
    case '==':
      return stored === value
    case '!=':
      return stored !== value
    case '>':
      return stored > value
    case '>=':
      return stored >= value
    case '<':
      return stored < value
    case '<=':
      return stored <= value
    case 'in':
      return Array.isArray(value) && value.includes(stored)
    case 'array-contains':
      return Array.isArray(stored) && stored.includes(value)
    case 'array-contains-any':
      return Array.isArray(stored) && value.some((one: unknown) => stored.includes(one))
    default:
      return true
  }
}

/** Ascending; what is missing comes first. */
function order(a: any, b: any) {
  const [no, none] = [a ?? null, b ?? null].map((value) => value === null)
  if (no || none) return Number(none) - Number(no)
  return a < b ? -1 : a > b ? 1 : 0
}

/** A partner's query holds one equality and nothing else, so that it needs no index; the rest is done here. */
export function narrowed(docs: StoredDocument[], options: DocsQuery): StoredDocument[] {
  const { where: conditions = [], orderBy: by, orderDir } = options
  const valueOf = (one: StoredDocument, field: string) => (field === '__name__' ? one.id : one[field])
  const kept = docs.filter((one) =>
    conditions.every(([field, operator, value]) => holds(valueOf(one, field), operator, value)),
  )
  const way = orderDir === 'asc' ? 1 : -1
  if (by) kept.sort((a, b) => way * order(a[by], b[by]))
  return options.limit ? kept.slice(0, options.limit) : kept
}

/** The document before a change, for the log alone: neither a failure nor a slow network holds the change up. */
async function before(name: string, id: string): Promise<Before> {
  if (!AUDITED.includes(name)) return null
  const ref = doc(db, name, id)
  const late = new Promise<undefined>((resolve) => setTimeout(resolve, 2000))
  try {
    const snapshot = (await Promise.race([getDoc(ref), late])) ?? (await getDocFromCache(ref))
    return snapshot.exists() ? record(snapshot) : null
  } catch {
    return null
  }
}

function log(action: BatchOperation['type'], name: string, id: string, old: Before, data: object | null) {
  if (!AUDITED.includes(name)) return
  modules.EudrAudit?.log(action, name, id, old, data).catch((error: unknown) =>
    console.warn('[FirestoreService]', error),
  )
}

/** What both a batch and a transaction take. */
type Writer = Pick<WriteBatch, 'set' | 'update' | 'delete'>

function write(to: Writer, operations: readonly BatchOperation[]) {
  const at = serverTimestamp()
  return operations.flatMap(({ type, collection: name, docId, data }) => {
    const ref = docId ? doc(db, name, docId) : doc(collection(db, name))
    if (type === 'create') to.set(ref, { ...data, ...stampsOfNew(at) })
    else if (type === 'update') to.update(ref, changes(data, at))
    else if (type === 'delete') to.delete(ref)
    else return []
    return [{ type, name, id: ref.id, data: data ?? null }]
  })
}

export const FirestoreService = {
  async getDocs(name: string, options: DocsQuery = {}): Promise<StoredDocument[]> {
    const scoped = modules.eudrIsPartner && PARTNER_SCOPED.includes(name)
    const own: DocsQuery = { where: [['tollPartnerId', '==', modules.eudrPartnerId || NO_PARTNER]] }
    const { docs } = await read(asked(name, scoped ? own : options), options.source)
    const found = docs.map(record)
    return ofFactory(scoped ? narrowed(found, options) : found, options)
  },

  async getDoc(name: string, id: string): Promise<StoredDocument | null> {
    const snapshot = await getDoc(doc(db, name, id))
    return snapshot.exists() ? record(snapshot) : null
  },

  /** Gives the new document's id. A document that has this id already is replaced. `setDoc.later`: it may wait for the network. */
  async createDoc(name: string, data: object, id?: string, store: typeof setDoc.later = setDoc): Promise<string> {
    const ref = id ? doc(db, name, id) : doc(collection(db, name))
    await store(ref, { ...data, ...stampsOfNew() })
    log('create', name, ref.id, null, data)
    return ref.id
  },

  /**
   * Fails when there is no such document. `shown`: the record as its form first showed it; what colleagues have changed since
   * is put together with it, and told.
   */
  async updateDoc(name: string, id: string, data: object, shown?: object): Promise<void> {
    if (shown) {
      const { mergedChanges } = await import('#utils/together/merged-members') // pages start without it
      if (!(await FirestoreService.changeDoc(name, id, (stored) => mergedChanges({ shown, mine: data, stored }))))
        throw new Error('Bản ghi này vừa bị xóa ở nơi khác. Nội dung bạn nhập vẫn còn đây.')
      return
    }
    const old = await before(name, id)
    await updateDoc(doc(db, name, id), changes(data))
    log('update', name, id, old, data)
  },

  /**
   * Changes a document by what is stored at this moment: `decide` answers the new fields, or null to leave it as it is.
   * Gives the document as it is then; null when there is none. Needs the network.
   */
  async changeDoc(
    name: string,
    id: string,
    decide: (stored: StoredDocument) => object | null,
  ): Promise<StoredDocument | null> {
    let now: StoredDocument | null = null
    await FirestoreService.transaction(async (read) => {
      const old = await read(name, id)
      const fields = old && decide(old)
      now = old && { ...old, ...fields }
      return fields ? [{ type: 'update', collection: name, docId: id, data: fields }] : []
    })
    return now
  },

  async deleteDoc(name: string, id: string): Promise<void> {
    const old = await before(name, id)
    await deleteDoc(doc(db, name, id))
    log('delete', name, id, old, null)
  },

  /** Afterwards the document holds these fields, whether it was there before or not. */
  async upsertDoc(name: string, id: string, data: object): Promise<void> {
    const old = await before(name, id)
    await setDoc(doc(db, name, id), changes(data), { merge: true })
    log(old ? 'update' : 'create', name, id, old, data)
  },

  /** All or nothing. */
  async batchWrite(operations: readonly BatchOperation[]): Promise<void> {
    const batch = writeBatch(db)
    const written = write(batch, operations)
    await batch.commit()
    for (const { type, name, id, data } of written)
      if (type === 'delete') log(type, name, id, data, null)
      else log(type, name, id, null, data)
  },

  /**
   * For writes that depend on stored records: `decide` reads those again and answers what to write. All or nothing, and
   * it is asked again when one of them has changed meanwhile. Needs the network. `entered`: as `runTransaction` takes it.
   * Answers what was written.
   */
  async transaction(
    decide: (read: (name: string, id: string) => Promise<StoredDocument | null>) => Promise<readonly BatchOperation[]>,
    entered?: object,
  ): Promise<ReturnType<typeof write>> {
    const found = new Map<string, Before>()
    const work = async (transaction: Transaction) => {
      found.clear()
      const read = async (name: string, id: string) => {
        const snapshot = await transaction.get(doc(db, name, id))
        const stored = snapshot.exists() ? record(snapshot) : null
        found.set(`${name}/${id}`, stored)
        return stored
      }
      const operations = await decide(read)
      for (const { type, collection: name, docId } of operations)
        // for the change log
        if (type !== 'create' && docId && AUDITED.includes(name) && !found.has(`${name}/${docId}`))
          await read(name, docId)
      return write(transaction as unknown as Writer, operations)
    }
    const written = await runTransaction(db, work, { entered })
    for (const { type, name, id, data } of written)
      log(type, name, id, found.get(`${name}/${id}`) ?? null, type === 'delete' ? null : data)
    return written
  },

  /** Writes within somebody's own transaction. Call the answer once that is stored: the change log hears of it then. */
  within(transaction: Transaction, operations: readonly BatchOperation[]): () => void {
    const written = write(transaction as unknown as Writer, operations)
    return () => {
      for (const { type, name, id, data } of written)
        log(type, name, id, type === 'delete' ? data : null, type === 'delete' ? null : data)
    }
  },

  /** Tells of every change: the document, or null when there is none; or the error. Gives the way to stop. */
  subscribeDoc(name: string, id: string, tell: (doc: StoredDocument | null, error: Error | null) => void): () => void {
    return onSnapshot(
      doc(db, name, id),
      (snapshot) => tell(snapshot.exists() ? record(snapshot) : null, null),
      (error) => tell(null, error),
    )
  },

  /** The query as it stands: a partner's page names its partner in `where` itself. */
  subscribeCollection(
    name: string,
    options: DocsQuery,
    tell: (docs: StoredDocument[], error: Error | null) => void,
  ): () => void {
    return onSnapshot(
      asked(name, options),
      ({ docs }) => tell(ofFactory(docs.map(record), options), null),
      (error) => tell([], error),
    )
  },

  serverTimestamp: () => serverTimestamp(),
  getCurrentUserEmail: email,
  getCurrentUserId: () => auth.currentUser?.uid ?? '',
}

publish({ FirestoreService })
declare module '#utils/modules' {
  interface Modules {
    FirestoreService: typeof FirestoreService
    /** The signed-in account belongs to a processing partner. */
    eudrIsPartner: boolean
    /** That partner's id; empty for people of the company. */
    eudrPartnerId: string
  }
}
