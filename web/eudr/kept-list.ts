// A collection that the whole page shares: read once, first from the device's copy, then renewed from the server when the
// browser has nothing else to do. Other modules take its list instead of reading the collection themselves.
import { serverList } from '#components/server-list'
import { onPage } from '#utils/backend'
import { followedNames } from '#records/catalogs'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { type DocsQuery, FirestoreService } from '#utils/firestore-service'
import { whenIdle } from '#utils/idle'
import { modules } from '#utils/modules'
import { keptRows, storedRows } from '#utils/whole-copy'

/** What the SDK has read from the server is fresh for so long: opening the page again costs no read. */
const FRESH = 5 * 60_000
/** Callers within this time share a load. */
const REUSE = 60_000

export interface KeptListOptions<Item> {
  /** Of messages in the console, and the key of the time at which this device last read everything. */
  name: string
  orderBy?: string
  /** On the device: a query leaves out documents without the field that it sorts by. */
  sort?: (one: Item, other: Item) => number
  /** The list was read again from the server: remembered figures are old. */
  renewed?: () => void
}

export function keptList<Item extends { id: string }>(path: string, options: KeptListOptions<Item>) {
  const { name, orderBy, sort, renewed } = options
  const state = { loadedAt: 0, startedAt: 0, version: 0 }
  let loading: Promise<Item[]> | undefined
  let fromServer: Promise<Item[] | null> | undefined
  let justBegun = false
  let again: Promise<Item[] | null> | undefined
  let planned = false

  /** Past the SDK, which takes seconds for thousands of documents. A partner may ask only for what is his. */
  const past = () => onPage && !modules.eudrIsPartner && followedNames.find((one) => one === path)

  /** When the SDK last read everything on this device: each account has a copy of its own. */
  const stampKey = () => `${name}:${FirestoreService.getCurrentUserId()}`
  const lastRead = () => Number(deviceText(stampKey())) || 0
  const isFresh = () => !past() && Date.now() - lastRead() < FRESH

  const living = (found: readonly object[]) =>
    (found as Item[]).filter((one) => !(one as { deletedAt?: unknown }).deletedAt)
  async function read(source?: DocsQuery['source']) {
    const found = living(await FirestoreService.getDocs(path, { orderBy, source }))
    if (source === 'server') keepOnDevice(stampKey(), String(Date.now()))
    return found
  }
  async function readStored() {
    const followed = past()
    return followed ? storedRows<Item>(followed).then(living, () => read('server')) : read('server')
  }
  async function readKept() {
    const followed = past()
    if (followed) return living(await keptRows<Item>(followed))
    // Without an earlier whole read the SDK holds only what some page happened to look at.
    return lastRead() ? read('cache') : []
  }

  const rows: Item[] = []
  const body = serverList<Item>(path, {
    rows,
    async read() {
      const { version } = state
      const found = await readStored().catch((error) => {
        if (!lastRead()) throw error // the SDK may know some of them: those are not the list
        return read()
      })
      return state.version === version ? found : rows // a later reading was faster
    },
    order: sort,
    renewed() {
      state.loadedAt = Date.now()
      state.version++
      renewed?.()
    },
  })

  function hold(found: Item[]) {
    body.fill(found)
    body.problem = ''
    return rows
  }

  async function refreshLater() {
    if (planned || isFresh()) return
    planned = true
    await whenIdle(past() ? 500 : 8000)
    planned = false
    if (!isFresh()) void list.refresh()
  }

  function renew() {
    state.startedAt = Date.now()
    justBegun = true
    setTimeout(() => (justBegun = false))
    fromServer = readStored()
      .then(hold, (error: Error) => {
        console.warn(`[EUDR] ${name} làm mới nền:`, error.message)
        return null
      })
      .finally(() => (fromServer = undefined))
    return fromServer
  }

  const list = {
    rows,
    /** What went wrong with the last load; '' when it went well. */
    get problem() {
      return body.problem
    },
    /** Time of the last load; 0 before the first. */
    loadedAt: () => state.loadedAt,
    /** Goes up whenever the list is replaced: what was reckoned from it before is old. */
    version: () => state.version,
    /** When the last read from the server began; 0 before any. */
    refreshBegan: () => state.startedAt,
    byId: body.byId,
    /** Shows what is kept on the device until the network returns. */
    put: body.put,

    /** Fails when neither device nor server answer; what was loaded before stays. */
    load: async (): Promise<Item[]> => {
      // What the page has changed since its first load may not be in the device's copy yet.
      const kept = state.loadedAt && past() ? rows : await readKept().catch(() => [])
      if (!kept.length) await body.renew()
      else {
        if (!state.loadedAt || !past()) hold(kept) // the server may have been faster
        void refreshLater()
      }
      return rows
    },

    /** Once for all who ask at the same time. */
    ensureLoaded: (): Promise<Item[]> => {
      if (loading) return loading
      if (state.loadedAt && Date.now() - state.loadedAt < REUSE) return Promise.resolve(rows)
      loading = list.load().finally(() => (loading = undefined))
      return loading
    },

    /** What the device holds at once, then what the server has: others write, too. A failed read keeps the list. */
    latest: async (): Promise<Item[]> => {
      if (!state.loadedAt) await list.load().catch(() => {})
      await list.refresh()
      return rows
    },

    /**
     * The list as the server has it now; null when it does not answer. Also after a transaction: the device's copy
     * learns of its writes only by reading them.
     */
    refresh: (): Promise<Item[] | null> => {
      if (!fromServer) return renew()
      if (justBegun) return fromServer
      // The one under way may have passed what the caller has just written.
      return (again ??= fromServer.then(() => {
        again = undefined
        return renew()
      }))
    },
  }
  return list
}
