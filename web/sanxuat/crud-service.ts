// Documents of the factory with a short-lived copy on the device, which also helps out when the back end cannot be read.
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { collection as documentsOf, db, doc } from '#utils/db'
import { keepOnDevice } from '#utils/device-store'
import type { DocsQuery } from '#utils/documents/firestore-service'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { rightNow } from '#utils/server/server-clock'

type Doc = Record<string, any>

export interface LoadOptions extends Omit<DocsQuery, 'factory' | 'source'> {
  /** Only the documents of the page's current factory. */
  factory?: boolean
  /** Only the documents of this factory. */
  factoryId?: string
  /** False: no copy at all. */
  cache?: boolean
  cacheEnabled?: boolean
  /** In ms. */
  cacheTTL?: number
  cacheKey?: string
  transform?: (doc: Doc) => Doc
  showToast?: boolean
}

export interface SaveOptions {
  showToast?: boolean
  successMessage?: string
  /** A further copy that this write makes old. */
  cacheKey?: string
  onSuccess?: (id: string) => unknown
}

export interface RemoveOptions {
  confirm?: boolean
  confirmDelete?: boolean
  confirmMessage?: string
  showToast?: boolean
  cacheKey?: string
  onSuccess?: () => unknown
}

const DEFAULTS = {
  cacheEnabled: true,
  cacheTTL: 300_000,
  orderBy: 'createdAt',
  orderDir: 'desc' as const,
  showToast: true,
  confirmDelete: true,
}

interface Copy {
  data: Doc[]
  timestamp: number
  /** Another person on this device does not get it. */
  user?: string
}

function stored(key: string): Copy | undefined {
  try {
    const copy = JSON.parse(localStorage.getItem(key) ?? 'null') as Copy | null
    return copy && Array.isArray(copy.data) && copy.user === me.id ? copy : undefined
  } catch {
    return undefined
  }
}

/** Where the device's storage is full, the next load asks the back end. */
function store(key: string, data: Doc[]) {
  const copy: Copy = { data, timestamp: rightNow(), user: me.id }
  keepOnDevice(key, copy)
}

/** One copy for each query: other conditions, another factory or order are another list. */
function keyOf(collection: string, query: DocsQuery, day?: string) {
  const { where = [], orderBy, orderDir, limit, factory } = query
  const plain = orderBy === DEFAULTS.orderBy && orderDir === DEFAULTS.orderDir && !limit && !where.length
  const rest = plain ? '' : JSON.stringify([where, orderBy, orderDir, limit])
  return [collection, day, factory, rest].filter(Boolean).join('_')
}

async function load(collection: string, options: LoadOptions = {}, day?: string): Promise<Doc[]> {
  const settings = { ...DEFAULTS, ...options }
  const { cache = true, cacheEnabled, where = [], orderBy, orderDir, limit, transform } = settings
  const factory = options.factoryId || (options.factory ? modules.currentFactory : undefined) || undefined
  const query = { where, orderBy, orderDir, limit, factory }
  const key = (!day && options.cacheKey) || keyOf(collection, query, day)
  if (cache && cacheEnabled) {
    const copy = stored(key)
    if (copy?.timestamp && copy.data.length && rightNow() - copy.timestamp < (settings.cacheTTL || DEFAULTS.cacheTTL)) {
      console.debug(`[CRUDService] Cache hit: ${collection} (${copy.data.length})`)
      return copy.data
    }
  }
  try {
    const docs = await documents().getDocs(collection, query)
    const result = transform ? docs.map(transform) : docs
    if (cache && cacheEnabled) store(key, result)
    console.debug(`[CRUDService] Loaded: ${collection} (${result.length})`)
    return result
  } catch (error) {
    console.warn(`[CRUDService] Load failed for ${collection}`, (error as Error).message)
    // Who may not read a list does not get its copy either.
    const refused = (error as { code?: string }).code === 'permission-denied'
    const copy = cache && !refused ? stored(key) : undefined
    if (copy) {
      console.debug(`[CRUDService] Using expired cache: ${collection}`)
      return copy.data
    }
    // An empty list alone would read as "there are none".
    if (settings.showToast) notify(`Lỗi tải dữ liệu: ${reasonOf(error)}`, 'error')
    return []
  }
}

function documents() {
  if (!modules.FirestoreService) throw new Error('Dịch vụ dữ liệu chưa được tải')
  return modules.FirestoreService
}

/** The write is done: what fails afterwards must not look as if it were not. */
async function after(step: (() => unknown) | undefined) {
  try {
    await step?.()
  } catch (error) {
    console.error('[CRUDService] onSuccess', error)
  }
}

async function save(collection: string, data: Doc, docId?: string | null, options: SaveOptions = {}) {
  const { showToast = DEFAULTS.showToast, successMessage, cacheKey, onSuccess } = options
  // Without a network the id is needed before the server has answered.
  const id = docId || doc(documentsOf(db, collection)).id
  try {
    const service = documents()
    if (docId) await service.updateDoc(collection, id, data)
    else await service.createDoc(collection, data, id)
  } catch (error) {
    console.error(`[CRUDService] Save failed for ${collection}`, error)
    notify(`Lỗi: ${reasonOf(error)}`, 'error')
    return null
  }
  invalidateCache(collection, cacheKey)
  if (showToast) notify(successMessage ?? (docId ? 'Cập nhật thành công!' : 'Thêm mới thành công!'), 'success')
  await after(onSuccess && (() => onSuccess(id)))
  return id
}

async function remove(collection: string, docId: string, options: RemoveOptions = {}) {
  const { confirm = true, confirmDelete, showToast, cacheKey, confirmMessage, onSuccess } = { ...DEFAULTS, ...options }
  if (confirm && confirmDelete) {
    const title = confirmMessage ?? 'Bạn có chắc muốn xóa?'
    if (!(await ask({ title, yes: 'Xóa', no: 'Giữ lại', danger: true }))) return false
  }
  try {
    await documents().deleteDoc(collection, docId)
  } catch (error) {
    console.error(`[CRUDService] Delete failed for ${collection}`, error)
    notify(`Lỗi xóa: ${reasonOf(error)}`, 'error')
    return false
  }
  invalidateCache(collection, cacheKey)
  if (showToast) notify('Đã xóa thành công!', 'success')
  await after(onSuccess)
  return true
}

function invalidateCache(collection: string, customKey?: string) {
  dropItems((key) => key === customKey || key === collection || key.startsWith(`${collection}_`))
}

function dropItems(old: (key: string, text: string) => boolean) {
  try {
    const keys = Array.from({ length: localStorage.length }, (_, at) => localStorage.key(at)!)
    for (const key of keys) if (old(key, localStorage.getItem(key) ?? '')) localStorage.removeItem(key)
  } catch {
    // Without storage there are no copies.
  }
}

/** Removes everything on the device that has the form of a copy, whoever made it. */
function clearAllCaches() {
  dropItems((_, text) => {
    try {
      const item = JSON.parse(text) as Partial<Copy> | null
      return !!item?.timestamp && !!item.data
    } catch {
      return false
    }
  })
  console.debug('[CRUDService] All caches cleared')
}

export const CRUDService = {
  DEFAULTS,
  /** Never rejects: an old copy, or a message and an empty list, when the back end cannot be read. */
  load: (collection: string, options?: LoadOptions) => load(collection, options),
  loadByDate: (collection: string, dateField: string, day: string, options: LoadOptions = {}) =>
    load(collection, { ...options, where: [...(options.where ?? []), [dateField, '==', day]] }, day),
  loadOne: async (collection: string, docId: string) => documents().getDoc(collection, docId),
  save,
  remove,
  invalidateCache,
  clearAllCaches,
}

publish({ CRUDService })
