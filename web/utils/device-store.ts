// The device's key-value store. A browser may refuse it (private windows, full disk): then keys count as absent.

/** Does the browser have one for this site? Where all storage is refused, already the question fails. */
function hasDeviceStore() {
  try {
    return !!globalThis.localStorage
  } catch {
    return false
  }
}

const WITHOUT_CACHE = 'documentsWithoutCache'
/** Soon after its start: loaded again, the page would fail in the same way, ms. */
const START_MS = 60_000
/**
 * What the database client keeps here cannot be used, as on a full or damaged disk: this tab goes on without. `mayPass`: only when it
 * happens again, for the person may have made room before the page is loaded anew.
 */
export function documentsLost(mayPass = false) {
  try {
    if (performance.now() > START_MS) return
    const isFirst = sessionStorage.getItem(WITHOUT_CACHE) === null
    sessionStorage.setItem(WITHOUT_CACHE, mayPass && isFirst ? '' : '1')
  } catch {
    // then the person is asked to load it once more
  }
}
/** The client's copy of the documents rests on this store, too. */
export const mayCacheDocuments = () => hasDeviceStore() && !sessionStorage.getItem(WITHOUT_CACHE)

export function deviceText(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Copies of lists leave so much free: without any room the database client fails, and with it the whole page. */
const ROOM = 'x'.repeat(64_000)
const LARGE_LENGTH = 10_000

function leavesRoom() {
  try {
    localStorage.setItem('__room', ROOM)
    return true
  } catch {
    return false
  } finally {
    localStorage.removeItem('__room')
  }
}

/** False when the device did not keep it. `undefined` removes the key. */
export function keepOnDevice(key: string, value: unknown): boolean {
  try {
    if (value === undefined) {
      localStorage.removeItem(key)
      return true
    }
    const text = typeof value === 'string' ? value : JSON.stringify(value)
    const before = text.length > LARGE_LENGTH ? localStorage.getItem(key) : null
    localStorage.setItem(key, text)
    if (text.length <= LARGE_LENGTH || text.length <= (before?.length ?? 0) || leavesRoom()) return true
    if (before === null) localStorage.removeItem(key)
    else localStorage.setItem(key, before)
    return false
  } catch {
    return false
  }
}

function valueIn<Value>(text: string | null): Value | undefined {
  try {
    return JSON.parse(text ?? '') as Value
  } catch {
    return undefined
  }
}
/** What was kept as JSON; undefined for an absent or broken copy. */
export const deviceValue = <Value>(key: string) => valueIn<Value>(deviceText(key))

/** The same for this browser tab alone: it ends with the tab. */
export function tabText(key: string): string | null {
  try {
    return sessionStorage.getItem(key)
  } catch {
    return null
  }
}
export const tabValue = <Value>(key: string) => valueIn<Value>(tabText(key))
export function keepInTab(key: string, value: unknown) {
  try {
    if (value === undefined) sessionStorage.removeItem(key)
    else sessionStorage.setItem(key, typeof value === 'string' ? value : JSON.stringify(value))
  } catch {
    // the next page begins without it
  }
}

/**
 * What waits in a queue, without photos. A browser that needs room deletes the databases of a site, and leaves this store: then
 * it is what is left of a day's work.
 */
export const wordsOfQueue = (queue: string) => `waiting:${queue}`
