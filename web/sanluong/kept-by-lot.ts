// The records of a collection that belong to a lot, read once for the life of the page.
import { answered, collection, db, getDocs, query, where } from '#utils/db'
import { currentLotKey, keysOfLot } from './lots/lot-codes'
import type { WithId } from './page'

/** `newest` names the field by which they stand, the newest first. A failure is kept by nobody. */
export function keptByLot<Stored extends { loKey: string }>(
  name: string,
  newest: keyof Stored & string,
  /** Older records with what they lack. */
  whole = (stored: object) => stored as Stored,
) {
  const kept = new Map<string, { coming: Promise<WithId<Stored>[]>; rows?: WithId<Stored>[] }>()

  async function read(key: string) {
    const { docs } = answered(await getDocs(query(collection(db, name), where('loKey', 'in', keysOfLot(key)))))
    const rows = docs.map((one) => ({ ...whole(one.data()), id: one.id }))
    const day = (row: Stored) => String(row[newest] ?? '')
    return rows.sort((one, other) => (day(one) === day(other) ? 0 : day(one) < day(other) ? 1 : -1))
  }

  return {
    load(key: string, force = false): Promise<WithId<Stored>[]> {
      const known = kept.get(key)
      if (known && !force) return known.coming
      const entry: { coming: Promise<WithId<Stored>[]>; rows?: WithId<Stored>[] } = { coming: read(key) }
      kept.set(key, entry)
      entry.coming.then(
        (rows) => (entry.rows = rows),
        () => kept.get(key) === entry && kept.delete(key),
      )
      return entry.coming
    },
    loaded: (key: string) => kept.get(key)?.rows,
    /** One lot, or all. */
    forget(key?: string) {
      if (key === undefined) kept.clear()
      else for (const one of [key, currentLotKey(key)]) kept.delete(one)
    },
  }
}
