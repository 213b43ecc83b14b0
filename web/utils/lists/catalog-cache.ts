// Whole catalogs for whoever asks: as the device keeps them (`kept-collection`), with what was written here.
import { onAuthStateChanged } from 'firebase/auth'
import { catalogNames, type CatalogName } from '#records/catalogs'
import { auth } from '#utils/server/backend'
import { forgetCopies } from './catalog-store'
import { forgetStamps } from './stamps'
import { keptCollection, readAndKeep } from './kept-collection'
import { answered, collection, doc, type DocumentReference, getDocs, type Firestore } from '#utils/db'
import { fieldAt } from '#utils/documents/field-at'
import { publish } from '#utils/modules'
import { mapInSlices } from '#utils/page/slices'

const LIFETIME_MINUTES = 720

type Fields = Record<string, unknown>
type Row = Fields & { id: string }

export interface CatalogOptions {
  ttlMinutes?: number
}

/** What a query's result offers, whether it came from the device or straight from the collection. */
export interface CatalogRows<T> {
  docs: CatalogDocument<T>[]
  size: number
  empty: boolean
  forEach: (callback: (document: CatalogDocument<T>) => void) => void
  _fromCatalogCache?: boolean
}
export interface CatalogDocument<T> {
  id: string
  ref: DocumentReference
  exists: () => boolean
  data: () => T
  get: (field: string) => unknown
}

/** Before anybody asks: what is written meanwhile is shown, too. */
for (const name of catalogNames) keptCollection(name)

async function rowsOf(store: Firestore, name: CatalogName, { ttlMinutes = LIFETIME_MINUTES }: CatalogOptions = {}) {
  if (!store || !name) throw new Error('CatalogCache: thiếu db/tên bộ dữ liệu')
  await auth.authStateReady()
  try {
    if (CatalogCache.enabled)
      return await keptCollection<Row>(name).latest(CatalogCache.patching ? ttlMinutes * 60_000 : 0)
  } catch {
    // the database's client may know it, or says why not
  }
  return answered(await getDocs(collection(store, name))).docs.map((one): Row => ({ ...one.data(), id: one.id }))
}

onAuthStateChanged(auth, (account) => {
  if (account) return
  forgetStamps()
  void forgetCopies()
})

/** Callers may change what they get: the rows of the cache stay as they are. */
function copy<T>(value: T): T {
  if (Array.isArray(value)) return value.map(copy) as T
  if (!value || Object.getPrototypeOf(value) !== Object.prototype) return value
  const own = { ...value } as Fields
  for (const name in own) if (typeof own[name] === 'object') own[name] = copy(own[name])
  return own as T
}

export const CatalogCache = {
  /** Off: every read goes to the database, and nothing is kept. */
  enabled: true,
  /** Off: a catalog is read as a whole each time. */
  patching: true,

  /** The whole collection, like the result of a query. */
  async get<T = Fields>(store: Firestore, name: CatalogName, options?: CatalogOptions): Promise<CatalogRows<T>> {
    const docs = (await rowsOf(store, name, options)).map(({ id, ...fields }) => ({
      id,
      exists: () => true,
      data: () => copy(fields) as T,
      get: (field: string) => copy(fieldAt(fields, field)),
      get ref() {
        return doc(store, name, id)
      },
    }))
    return {
      docs,
      size: docs.length,
      empty: !docs.length,
      forEach: (callback) => docs.forEach((document) => callback(document)),
      _fromCatalogCache: true,
    }
  },

  /** The whole collection as plain records with their `id`. */
  async list<T = Fields>(store: Firestore, name: CatalogName, options?: CatalogOptions) {
    return mapInSlices(await rowsOf(store, name, options), (row) => copy(row) as T & { id: string })
  },

  /** The next reading asks the server what has changed, although it was asked within the last minute. */
  recheck: forgetStamps,

  forget: (name: string) => keptCollection(name as CatalogName).forget(),

  /** For the console: what lies on this device. */
  info: async () => (await readAndKeep()).tellCopies(),
}

publish({ CatalogCache })
