// A collection that the whole page shares: read once, first from the device's copy, then renewed from the server when the
// browser has nothing else to do. Other modules take its list instead of reading the collection themselves.
import { redraw } from '#components/screens'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { type DocsQuery, FirestoreService } from '#utils/firestore-service'
import { whenIdle } from '#utils/idle'

/** A list from the server is fresh for so long: opening the page again costs no read. */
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

export function keptList<Item extends { id: string }>(collection: string, options: KeptListOptions<Item>) {
  const { name, orderBy, sort, renewed } = options
  /** Refilled, never replaced. */
  const items: Item[] = []
  const state = { loadedAt: 0, startedAt: 0, problem: '', version: 0 }
  let loading: Promise<Item[]> | undefined
  let fromServer: Promise<Item[] | null> | undefined
  let planned = false

  /** Each account has a copy of its own on the device. */
  const stampKey = () => `${name}:${FirestoreService.getCurrentUserId()}`
  const lastRead = () => Number(deviceText(stampKey())) || 0
  const isFresh = () => Date.now() - lastRead() < FRESH

  async function read(source?: DocsQuery['source']) {
    const found = await FirestoreService.getDocs(collection, { orderBy, source })
    return found.filter(({ deletedAt }) => !deletedAt) as unknown as Item[]
  }

  function hold(found: Item[]) {
    items.splice(0, items.length, ...found)
    if (sort) items.sort(sort)
    state.loadedAt = Date.now()
    state.problem = ''
    state.version++
    renewed?.()
    return items
  }

  /** When the browser has nothing else to do. */
  function refreshLater() {
    if (planned || isFresh()) return
    planned = true
    void whenIdle(8000).then(() => {
      planned = false
      if (!isFresh()) void list.refresh()
    })
  }

  const list = {
    items,
    /** What went wrong with the last load; '' when it went well. */
    problem: () => state.problem,
    /** Time of the last load; 0 before the first. */
    loadedAt: () => state.loadedAt,
    /** Goes up whenever the list is replaced: what was reckoned from it before is old. */
    version: () => state.version,
    /** When the last read from the server began; 0 before any. */
    refreshBegan: () => state.startedAt,
    byId: (id: string | undefined) => items.find((one) => one.id === id),

    /** Fails when neither device nor server answer; what was loaded before stays. */
    load: async (): Promise<Item[]> => {
      // Without an earlier whole read the device holds only what some page happened to look at.
      const kept = lastRead() ? await read('cache').catch(() => []) : []
      if (kept.length) {
        hold(kept)
        refreshLater()
        return items
      }
      try {
        const found = await read()
        keepOnDevice(stampKey(), String(Date.now()))
        return hold(found)
      } catch (error) {
        state.problem = (error as Error).message
        console.warn(`[EUDR] ${name} load:`, state.problem)
        throw error
      }
    },

    /** Once for all who ask at the same time. */
    ensureLoaded: (): Promise<Item[]> => {
      if (loading) return loading
      if (state.loadedAt && Date.now() - state.loadedAt < REUSE) return Promise.resolve(items)
      loading = list.load().finally(() => (loading = undefined))
      return loading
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
            hold(found)
            redraw()
            return items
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
