// `API`: the one door of this page's modules to documents and server functions. Nothing here throws: failures are
// logged and answered.
import { Validation } from '#legacy/utilities/validation'
import { PERSONNEL } from '#records/personnel'
import { whenSent } from '#utils/network'
import { modules } from '#utils/modules'
import { whenSaved } from '#utils/documents/when-saved'
import { backEnd } from './back-end'
import { ErrorHandler } from './error-handler'
import { queryOf, openedClient, type QueryOptions, readRows, type Row, rowOf } from './read'

const DEFAULT_TIMEOUT = 30_000
/**
 * Retries come on top of the first call, so a busy server is asked at most four times.
 */
const MAX_RETRIES = 3
const RETRY_DELAY = 1000
/**
 * Bare codes: `serverFunctions.call` takes the `functions/` prefix off before they arrive here.
 */
const RETRYABLE = ['unavailable', 'deadline-exceeded', 'resource-exhausted']

export interface CallResult<Data = unknown> {
  success: boolean
  data?: Data
  error?: string
  code?: string
}
export interface WriteResult {
  success: boolean
  id?: string
  /** The device keeps it and sends it once there is a network. */
  offline?: true
  error?: string
}
interface CallOptions {
  /** In ms. */
  timeout?: number
  /** Retries that were made already. */
  retries?: number
  showError?: boolean
}

export interface BatchOperation {
  type: string
  collection: string
  docId: string
  data?: object
}

const clean = (data: object) => Validation.sanitizeObject({ ...data }) as Record<string, unknown>

/** `asTyped`: fields that go out letter by letter, since people sign in with them. */
async function send<Data>(
  name: string,
  data: object,
  { timeout = DEFAULT_TIMEOUT, retries = 0, showError = true }: CallOptions,
  asTyped: Record<string, unknown> = {},
): Promise<CallResult<Data>> {
  // Each pass is one attempt with the full timeout. Counted from 0, the first three failures are
  // followed by waits of 1, 2 and 3 seconds; the fourth, or a code that is not in `RETRYABLE`, is
  // logged and becomes the answer.
  for (let made = retries; ; made++)
    try {
      // Asked inside the `try`, so a back end that is not loaded yet ends as a failed result; its
      // error has no code and is not retried.
      const functions = API.getFunctions()
      if (!functions) throw new Error('Firebase Functions not initialized')
      // `asTyped` is spread last, so that its fields reach the server as given, past the cleaning.
      return { success: true, data: (await functions.call(name, { ...clean(data), ...asTyped }, timeout)) as Data }
    } catch (error) {
      if (made < MAX_RETRIES && RETRYABLE.includes((error as { code?: string } | null)?.code ?? '')) {
        await new Promise((done) => setTimeout(done, RETRY_DELAY * (made + 1)))
        continue
      }
      const { message, code } = ErrorHandler.parseError(error)
      ErrorHandler.logError(error, `API.callFunction:${name}`)
      if (showError) modules.Toast?.error(message)
      return { success: false, error: message, code }
    }
}

async function written(
  context: string,
  begin: () => [write: Promise<unknown>, id?: string],
  mayWait = false,
): Promise<WriteResult> {
  try {
    // `begin` is run here and not by the caller: whatever it throws before there is a promise has
    // to become a failed result too.
    const [write, id] = begin()
    // With `mayWait`, a falsy answer from whenSaved() still counts as success, marked `offline` so
    // that saySaved() words it differently. Otherwise the write itself is awaited.
    const arrived = mayWait ? await whenSaved(write) : await write.then(() => true)
    return { success: true, ...(id && { id }), ...(!arrived && { offline: true }) }
  } catch (error) {
    ErrorHandler.logError(error, context)
    return { success: false, error: ErrorHandler.parseError(error).message }
  }
}

/** Tells what was done, or that it still waits on the device. */
export const saySaved = ({ offline }: WriteResult, done: string) =>
  offline ? modules.Toast?.warning(`Đã lưu trên máy, sẽ gửi ${whenSent()}.`) : modules.Toast?.success(done)

/** Begins to listen; a listener that cannot begin, or ends, only leaves a line in the log. */
function listening(context: string, begin: (failed: (error: unknown) => void) => () => void): () => void {
  const failed = (error: unknown) => ErrorHandler.logError(error, context)
  try {
    return begin(failed)
  } catch (error) {
    failed(error)
    // The caller can end the subscription without asking whether it ever began.
    return () => {}
  }
}

export const API = {
  callFunction: <Data = unknown>(name: string, data: object = {}, options: CallOptions = {}) =>
    send<Data>(name, data, options),

  // `null` stands for a document that is missing and for a reading that failed; only the log tells
  // them apart.
  async getDoc(collection: string, id: string): Promise<Row | null> {
    try {
      const { db, doc, getDoc } = openedClient()
      const found = await getDoc(doc(db, collection, id))
      return found.exists() ? rowOf(found) : null
    } catch (error) {
      ErrorHandler.logError(error, `API.getDoc:${collection}/${id}`)
      return null
    }
  },

  // An empty list likewise covers a failure, so code that must tell the two apart cannot rely on
  // this.
  async getDocs(collection: string, options: QueryOptions = {}): Promise<Row[]> {
    try {
      return await readRows(collection, options)
    } catch (error) {
      ErrorHandler.logError(error, `API.getDocs:${collection}`)
      return []
    }
  },

  /** A document that has this id already is replaced. */
  createDoc: (collection: string, data: object, id?: string) =>
    written(
      `API.createDoc:${collection}`,
      () => {
        const { db, doc, collection: all, serverTimestamp, setDoc } = openedClient()
        // Without an id, Firestore makes one on the device, so `ref.id` is known before anything
        // is sent.
        const ref = id ? doc(db, collection, id) : doc(all(db, collection))
        const at = serverTimestamp()
        // The times follow the cleaned data and so overwrite a `createdAt` or `updatedAt` from the
        // caller.
        return [setDoc.later(ref, { ...clean(data), createdAt: at, updatedAt: at }), ref.id]
      },
      true,
    ),

  // Does not pass `mayWait`: unlike createDoc(), it answers only when the write has settled.
  updateDoc: (collection: string, id: string, data: object) =>
    written(`API.updateDoc:${collection}/${id}`, () => {
      const { db, doc, serverTimestamp, updateDoc } = openedClient()
      return [updateDoc(doc(db, collection, id), { ...clean(data), updatedAt: serverTimestamp() })]
    }),

  deleteDoc: (collection: string, id: string) =>
    written(`API.deleteDoc:${collection}/${id}`, () => {
      const { db, deleteDoc, doc } = openedClient()
      return [deleteDoc(doc(db, collection, id))]
    }),

  /** All or nothing; the caller keeps within what one batch may hold. */
  batchWrite: (operations: readonly BatchOperation[]) =>
    written('API.batchWrite', () => {
      const { db, doc, serverTimestamp, writeBatch } = openedClient()
      const batch = writeBatch(db)
      for (const { type, collection, docId, data = {} } of operations) {
        // Functions, not values, so an operation of an unknown type passes without building a
        // reference or fields.
        const ref = () => doc(db, collection, docId)
        const fields = () => ({ ...clean(data), updatedAt: serverTimestamp() })
        // `set` replaces the whole document and, unlike createDoc(), gives it no `createdAt`.
        if (type === 'set') batch.set(ref(), fields())
        else if (type === 'update') batch.update(ref(), fields())
        else if (type === 'delete') batch.delete(ref())
      }
      return [batch.commit()]
    }),

  subscribeDoc: (collection: string, id: string, callback: (row: Row | null) => void) =>
    listening(`API.subscribeDoc:${collection}/${id}`, (failed) => {
      const { db, doc, onSnapshot } = openedClient()
      return onSnapshot(doc(db, collection, id), (found) => callback(found.exists() ? rowOf(found) : null), failed)
    }),

  subscribeCollection: (collection: string, options: QueryOptions, callback: (rows: Row[]) => void) =>
    listening(`API.subscribeCollection:${collection}`, (failed) => {
      const client = openedClient()
      // Only these three are taken; a `startAfter` or `source` has no effect on a subscription.
      const { where, orderBy, limit } = options ?? {}
      const from = queryOf(client, collection, { where, orderBy, limit })
      return client.onSnapshot(from, ({ docs }) => callback(docs.map(rowOf)), failed)
    }),

  /** The password goes out as it was typed. */
  createPersonnel: ({ password, ...person }: { password: string } & Record<string, unknown>) =>
    send('createPersonnel', person, { showError: false }, { password }),

  // The new password takes the uncleaned way too. No toast appears here: the caller learns of a
  // failure from the result.
  resetPersonnelPassword: (personnelId: string, newPassword: string) =>
    send('resetPersonnelPassword', { personnelId }, { showError: false }, { newPassword }),

  getPersonnelList: (options: QueryOptions & { department?: string; role?: string } = {}) =>
    API.getDocs(PERSONNEL, personnelQuery(options)),

  getAuditLogs: (options: object = {}) => send('getAuditLogs', options, {}),

  // The time in base 36 followed by random digits; `slice(2)` drops the leading `0.`.
  generateId: () => Date.now().toString(36) + Math.random().toString(36).slice(2),
  getFirestore: () => backEnd()?.db ?? null,
  getFunctions: () => backEnd()?.serverFunctions ?? null,
}

/**
 * An empty department or role adds no condition. `{ department: 'A', orderBy: 'x' }` keeps
 * `orderBy: 'x'`, as the caller's order replaces `hoTen`, while `where` holds the caller's
 * conditions followed by `department == 'A'`.
 */
export function personnelQuery({
  department,
  role,
  ...options
}: QueryOptions & { department?: string; role?: string }): QueryOptions {
  const more = [department && (['department', '==', department] as const), role && (['role', '==', role] as const)]
  return { orderBy: 'hoTen', ...options, where: [...(options.where ?? []), ...more.filter((one) => !!one)] }
}
