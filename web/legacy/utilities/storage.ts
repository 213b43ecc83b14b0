// `Storage`: values on the device, under a prefix, with a time to live. Where the browser refuses its stores, the page's memory.

const PREFIX = 'legacy_'
/**
 * The end of a value is an entry of its own beside it: `legacy_soon` and `legacy_soon:expires`.
 * Both begin alike, so clearing by prefix takes the two together.
 */
const EXPIRY_SUFFIX = ':expires'
const QUOTA_BYTES = 5 * 1024 * 1024

const memoryStorage = new Map<string, string>()

interface Entries {
  get: (key: string) => string | null
  set: (key: string, text: string) => void
  remove: (key: string) => void
  keys: () => string[]
}

const entriesOf = (store: globalThis.Storage): Entries => ({
  get: (key) => store.getItem(key),
  set: (key, text) => store.setItem(key, text),
  remove: (key) => store.removeItem(key),
  // The keys are copied into an array first. `drop` removes entries while it walks through them,
  // and with live indexes each removal would shift the rest and skip some.
  keys: () => Array.from({ length: store.length }, (_, at) => store.key(at)!),
})

/** `lead` keeps the session's entries apart from the local ones. */
const inMemory = (lead: string): Entries => ({
  get: (key) => memoryStorage.get(lead + key) ?? null,
  set: (key, text) => void memoryStorage.set(lead + key, text),
  remove: (key) => void memoryStorage.delete(lead + key),
  keys: () => [...memoryStorage.keys()].filter((key) => key.startsWith(lead)).map((key) => key.slice(lead.length)),
})

/** A full store is there all the same: then writing fails, and says so. */
function browserStore(name: 'localStorage' | 'sessionStorage') {
  // Merely reading the global may throw, and a store may exist yet refuse writing. So an empty
  // store has to take a trial entry, while one that already holds entries is accepted without it,
  // which keeps a full store in use. Anything thrown here leads to `undefined` and so to memory.
  try {
    const store = globalThis[name]
    if (store?.length) return entriesOf(store)
    store.setItem(PREFIX, '')
    store.removeItem(PREFIX)
    return entriesOf(store)
  } catch {
    return undefined
  }
}
/**
 * The store is chosen anew at each call, so values may lie in memory and later ones in the
 * browser.
 */
const local = () => browserStore('localStorage') ?? inMemory('')
const session = () => browserStore('sessionStorage') ?? inMemory('session_')

/**
 * `JSON.stringify` gives `undefined` for a function, a symbol or `undefined` itself. Without the
 * throw the store would keep the word "undefined", which no later read could parse.
 */
function serialised(value: unknown) {
  const text = JSON.stringify(value) as string | undefined
  if (text === undefined) throw new TypeError('The value has no JSON form')
  return text
}

/**
 * Turns a throw into `false`. An empty name keeps the failure out of the console, as `clearCache`
 * does when it clears all entries.
 */
function tried(name: string, work: () => void) {
  try {
    work()
    return true
  } catch (error) {
    if (name) console.warn(`Storage.${name} error:`, error)
    return false
  }
}

function drop(entries: Entries, lead: string) {
  for (const key of entries.keys()) if (key.startsWith(lead)) entries.remove(key)
}

/** Clears what the browser keeps, and what stood in for it earlier. */
function dropEverywhere(name: 'localStorage' | 'sessionStorage', lead: string) {
  const kept = browserStore(name)
  if (kept) drop(kept, lead)
  // With the empty lead the map also lists the session's keys, but those begin with `session_`, so
  // the prefix does not match them and they stay.
  drop(inMemory(name === 'localStorage' ? '' : 'session_'), lead)
}

/**
 * Objects are compared by their JSON text, so the same fields in another order count as different.
 */
const isSame = (one: unknown, other: unknown) =>
  one === other ||
  (!!one &&
    !!other &&
    typeof one === 'object' &&
    typeof other === 'object' &&
    JSON.stringify(one) === JSON.stringify(other))

/** `ttl` in ms; without one the value never goes stale. */
const setLocal = (key: string, value: unknown, ttl?: number) =>
  tried('setLocal', () => {
    // The text is made before the store is touched: a value without a JSON form leaves the former
    // one as it was.
    const [text, entries] = [serialised(value), local()]
    entries.set(PREFIX + key, text) // first: where there is no room, the former value keeps its own end
    // A `ttl` of 0 counts as none. Without the removal in the other branch, a value meant to last
    // would inherit the end of the one it replaces.
    if (ttl) entries.set(PREFIX + key + EXPIRY_SUFFIX, String(Date.now() + ttl))
    else entries.remove(PREFIX + key + EXPIRY_SUFFIX)
  })

const removeLocal = (key: string) =>
  tried('removeLocal', () => {
    const entries = local()
    entries.remove(PREFIX + key)
    entries.remove(PREFIX + key + EXPIRY_SUFFIX)
  })

function getLocal<Value = unknown>(key: string, otherwise: Value | null = null): Value | null {
  try {
    const entries = local()
    const text = entries.get(PREFIX + key)
    // A missing entry is `null` here, while a stored null is the text "null" and comes back as a
    // value.
    if (text === null) return otherwise
    const expires = entries.get(PREFIX + key + EXPIRY_SUFFIX)
    // Stale entries are removed only when somebody reads them; no timer does it.
    if (expires && Date.now() > Number(expires)) {
      removeLocal(key)
      return otherwise
    }
    return JSON.parse(text) as Value
  } catch (error) {
    console.warn('Storage.getLocal error:', error)
    return otherwise
  }
}

function getSession<Value = unknown>(key: string, otherwise: Value | null = null): Value | null {
  try {
    const text = session().get(PREFIX + key)
    return text === null ? otherwise : (JSON.parse(text) as Value)
  } catch (error) {
    console.warn('Storage.getSession error:', error)
    return otherwise
  }
}

const getRecent = (list: string) => getLocal<unknown[]>(`recent_${list}`) ?? []

async function getStorageInfo() {
  const share = (used: number, quota: number) => ({
    used,
    quota,
    percent: quota ? Math.round((used / quota) * 100) : 0,
  })
  try {
    const { usage, quota } = (await globalThis.navigator?.storage?.estimate?.()) ?? {}
    if (typeof usage === 'number' && quota) return share(usage, quota)
    // Without an estimate the values of all entries are added up, whatever their prefix, at two
    // bytes for each UTF-16 unit: 1,310,720 units are 2,621,440 bytes, 50 percent of the assumed
    // quota.
    const entries = entriesOf(localStorage)
    return share(
      entries.keys().reduce((used, key) => used + (entries.get(key) ?? '').length * 2, 0),
      QUOTA_BYTES,
    )
  } catch {
    return { used: 0, quota: 0, percent: 0 }
  }
}

export const Storage = {
  setLocal,
  getLocal,
  removeLocal,
  setSession: (key: string, value: unknown) =>
    tried('setSession', () => session().set(PREFIX + key, serialised(value))),
  getSession,
  removeSession: (key: string) => tried('removeSession', () => session().remove(PREFIX + key)),
  clearLocal: () => tried('clearLocal', () => dropEverywhere('localStorage', PREFIX)),
  clearSession: () => tried('clearSession', () => dropEverywhere('sessionStorage', PREFIX)),

  // Cached values are local ones under a longer prefix, so `clearLocal` removes them too.
  setCache: (key: string, value: unknown, ttl?: number) => setLocal(`cache_${key}`, value, ttl),
  getCache: <Value = unknown>(key: string, otherwise: Value | null = null) => getLocal(`cache_${key}`, otherwise),
  /** One entry, or all of them. */
  clearCache: (key?: string) =>
    key ? removeLocal(`cache_${key}`) : tried('', () => dropEverywhere('localStorage', `${PREFIX}cache_`)),

  /** Newest first. */
  getRecent,
  // Equal items are taken out before the new one goes to the front, and the cut comes last, so a
  // repeated item moves up without costing another its place.
  addToRecent: (list: string, item: unknown, maxItems = 10) =>
    setLocal(`recent_${list}`, [item, ...getRecent(list).filter((one) => !isSame(one, item))].slice(0, maxItems)),
  getStorageInfo,
}
