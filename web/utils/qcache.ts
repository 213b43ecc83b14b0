// Answers of near-static reads, kept for the life of the page. Never for data that somebody is entering.

const values = new Map<string, { value: unknown; at: number }>()
const pending = new Map<string, Promise<unknown>>()

function peek<T>(key: string, lifetime: number): T | undefined {
  const held = values.get(key)
  return held && Date.now() - held.at < lifetime ? (held.value as T) : undefined
}

async function load<T>(key: string, read: () => T | Promise<T>): Promise<T> {
  try {
    const value = await read()
    values.set(key, { value, at: Date.now() })
    return value
  } catch (error) {
    const old = values.get(key)
    if (!old) throw error
    console.warn(`[QCache] ${key} lỗi, dùng bản cũ:`, error instanceof Error ? error.message : error)
    return old.value as T
  }
}

export const QCache = {
  /** The value if it is younger than `lifetime` (ms), else a new read, shared by all who ask meanwhile. */
  get<T>(key: string, lifetime: number, read: () => T | Promise<T>): Promise<T> {
    const held = values.get(key)
    if (held && Date.now() - held.at < lifetime) return Promise.resolve(held.value as T)
    const under = pending.get(key) as Promise<T> | undefined
    if (under) return under
    const reading = Promise.resolve()
      .then(() => load(key, read))
      .finally(() => {
        if (pending.get(key) === reading) pending.delete(key)
      })
    pending.set(key, reading)
    return reading
  },

  peek,

  /** Forgets one key, all keys that begin with it, or everything. Call it right after saving what lies behind. */
  drop(key?: string, byPrefix = false) {
    for (const map of [values, pending])
      for (const held of [...map.keys()])
        if (key === undefined || held === key || (byPrefix && held.startsWith(key))) map.delete(held)
  },
}
