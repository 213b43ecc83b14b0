// A collection that the whole page shares: read once, first from the device's copy, then renewed from the server when the
// browser has nothing else to do. Other modules take its list instead of reading the collection themselves.
import { serverList } from '#components/server-list'
import { onPage } from '#utils/backend'
import { collection, db } from '#utils/db'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { type DocsQuery, FirestoreService } from '#utils/firestore-service'
import { whenIdle } from '#utils/idle'
import { modules } from '#utils/modules'
import { readWhole } from '#utils/whole-collection'

/** A list from the server is fresh for so long: opening the page again costs no read. */
const FRESH = 5 * 60_000
/** Callers within this time share a load. */
const REUSE = 60_000
/** A new device gets its copy when the person has settled: storing thousands of documents holds up what is asked for meanwhile. */
const SETTLED = 20_000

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
  let planned = false

  /** Each account has a copy of its own on the device. */
  const stampKey = () => `${name}:${FirestoreService.getCurrentUserId()}`
  const lastRead = () => Number(deviceText(stampKey())) || 0
  const isFresh = () => Date.now() - lastRead() < FRESH

  async function read(source?: DocsQuery['source']) {
    const found = await FirestoreService.getDocs(path, { orderBy, source })
    return found.filter(({ deletedAt }) => !deletedAt) as unknown as Item[]
  }

  /**
   * Thousands of documents in half a second, where the SDK takes several: it stores each one first. None where that way
   * is closed: a partner, for one, may ask only for what is his.
   */
  async function readQuickly() {
    if (!onPage || orderBy || modules.eudrIsPartner) return []
    const found = await readWhole(collection(db, path)).catch(() => [])
    return found.flatMap(({ id, data }) => (data.deletedAt ? [] : ({ ...data, id } as unknown as Item)))
  }

  const body = serverList<Item>(path, {
    async read() {
      const found = await read()
      keepOnDevice(stampKey(), String(Date.now()))
      return found
    },
    order: sort,
    renewed() {
      state.loadedAt = Date.now()
      state.version++
      renewed?.()
    },
  })
  const { rows } = body

  function hold(found: Item[]) {
    body.fill(found)
    body.problem = ''
    return rows
  }

  /** When the browser has nothing else to do. */
  async function refreshLater(after = 0) {
    if (planned || isFresh()) return
    planned = true
    if (after) await new Promise((done) => setTimeout(done, after))
    await whenIdle(8000)
    planned = false
    if (!isFresh()) void list.refresh()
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

    /** Fails when neither device nor server answer; what was loaded before stays. */
    load: async (): Promise<Item[]> => {
      // Without an earlier whole read the device holds only what some page happened to look at.
      const kept = lastRead() ? await read('cache').catch(() => []) : []
      if (kept.length) {
        hold(kept)
        void refreshLater()
        return rows
      }
      const quick = await readQuickly()
      if (quick.length) {
        void refreshLater(SETTLED)
        return hold(quick)
      }
      await body.renew()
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
      if (fromServer) return fromServer
      state.startedAt = Date.now()
      fromServer = read('server')
        .then(
          (found) => {
            keepOnDevice(stampKey(), String(Date.now()))
            return hold(found)
          },
          (error: Error) => {
            console.warn(`[EUDR] ${name} làm mới nền:`, error.message)
            return null
          },
        )
        .finally(() => (fromServer = undefined))
      return fromServer
    },
  }
  return list
}
