// Answers of near-static reads, kept for the life of the page. Never for data that somebody is entering.
import { publish } from '#utils/modules'

const values = new Map<string, { value: unknown; at: number }>()
const pending = new Map<string, Promise<unknown>>()
// Without a network the device may have answered: these still serve where the next read fails.
globalThis.addEventListener?.('online', () => {
  for (const held of values.values()) held.at = 0
})

export const QCache = {
  /** The value if it is younger than `lifetime` (ms), else a new read, shared by all who ask meanwhile. */
  get<T>(key: string, lifetime: number, read: () => T | Promise<T>): Promise<T> {
    const held = values.get(key)
    if (held && Date.now() - held.at < lifetime) return Promise.resolve(held.value as T)
    const shared = pending.get(key)
    if (shared) return shared as Promise<T>
    const reading = Promise.resolve()
      .then(read)
      .then(
        (value) => {
          // A read that was dropped may have seen the state before a save: it does not count for others.
          if (pending.get(key) === reading) values.set(key, { value, at: Date.now() })
          return value
        },
        (error: unknown) => {
          const old = values.get(key)
          if (!old) throw error
          console.warn(`[QCache] ${key} lỗi, dùng bản cũ:`, error instanceof Error ? error.message : error)
          return old.value as T
        },
      )
      .finally(() => {
        if (pending.get(key) === reading) pending.delete(key)
      })
    pending.set(key, reading)
    return reading
  },

  /** The value if there is one younger than `lifetime` (ms); never reads. */
  peek<T>(key: string, lifetime: number): T | undefined {
    const held = values.get(key)
    return held && Date.now() - held.at < lifetime ? (held.value as T) : undefined
  },

  /** Forgets one key, all keys that begin with it, or everything. Call it right after saving what lies behind. */
  drop(key?: string, byPrefix = false) {
    for (const map of [values, pending])
      for (const held of map.keys())
        if (key === undefined || held === key || (byPrefix && held.startsWith(key))) map.delete(held)
  },
}

publish({ QCache })
