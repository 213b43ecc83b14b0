// All records of a collection, in the order of a field; and what has changed of them since the page read them.
import { followedNames } from '#records/followed-names'
import { collection, db, getDocs, query, Timestamp, where } from '#utils/db'
import { keptCollection } from '#utils/lists/kept-collection'
import { publish } from '#utils/modules'
import { allSent, readWhole } from '#utils/lists/whole-collection'

interface Row {
  id: string
}
type Time = { seconds: number; nanoseconds: number }
const isTime = (value: unknown): value is Time => typeof (value as Time | null)?.seconds === 'number'

/** Missing values come first, times by their moment, numbers by size, texts sign by sign. */
export function compareStored(a: unknown, b: unknown): number {
  if (a == null || b == null) return Number(a != null) - Number(b != null)
  if (isTime(a) && isTime(b)) return Math.sign(a.seconds - b.seconds || a.nanoseconds - b.nanoseconds)
  return a === b ? 0 : (a as number) < (b as number) ? -1 : 1
}

/** Highest first; rows without the field are left out, as in an ordered query. Without a field: as they come. */
export function orderedBy<One extends object>(rows: One[], field: string, ascending = false) {
  if (!field) return rows
  const sign = ascending ? 1 : -1
  // Ten years of rows would be compared some 300,000 times; but many are of one day or moment, and bare numbers are quick.
  const groups = new Map<unknown, { value: unknown; all: One[] }>()
  let areTimes = true
  for (const row of rows) {
    const value: unknown = row[field as keyof One]
    if (value == null) continue
    const key = isTime(value) ? sign * (value.seconds * 1e6 + value.nanoseconds / 1000) : value
    areTimes &&= key !== value
    const group = groups.get(key)
    if (group) group.all.push(row)
    else groups.set(key, { value, all: [row] })
  }
  if (areTimes)
    return [...Float64Array.from(groups.keys() as Iterable<number>).sort()].flatMap((at) => groups.get(at)!.all)
  return [...groups.values()].sort((a, b) => sign * compareStored(a.value, b.value)).flatMap(({ all }) => all)
}

async function whole<One extends Row>(name: string): Promise<One[]> {
  await allSent()
  return (await readWhole(collection(db, name))).map(({ id, data }) => ({ ...data, id }) as unknown as One)
}

/**
 * All records of a collection that have the field, highest first; all of them without one. `soDoi` of them are others than
 * the device knew. Fails when the server does not answer.
 */
export async function loadWholeList<One extends Row>(name: string, field: string) {
  const followed = followedNames.find((one) => one === name)
  const list = followed && keptCollection<One>(followed)
  const before = new Set(await list?.kept())
  const arr = orderedBy(list ? ((await list.stored()) ?? [...before]) : await whole<One>(name), field)
  const soDoi = arr.filter((row) => !before.has(row)).length
  return { arr, kieu: before.size && soDoi < arr.length ? ('delta' as const) : ('full' as const), soDoi }
}

/** Seconds before the newest stamp from which changes are asked for: those of writes side by side may arrive out of turn. */
const LOOK_BACK = 60

/** What was changed anywhere since the page read these rows; quick, however long the list is. Fails without a network. */
export async function changedSince<One extends Row>(name: string, rows: readonly One[]): Promise<One[]> {
  const newest = rows.reduce((last, row) => {
    const { _syncAt: at } = row as { _syncAt?: unknown }
    return isTime(at) ? Math.max(last, at.seconds) : last
  }, LOOK_BACK)
  const since = new Timestamp(newest - LOOK_BACK, 0)
  const { docs, metadata } = await getDocs(query(collection(db, name), where('_syncAt', '>', since)))
  if (metadata.fromCache) throw new Error('Không có mạng.')
  return docs.map((one) => ({ ...one.data(), id: one.id }) as unknown as One)
}

publish({ _taiBangLon: loadWholeList })
declare module '#utils/modules' {
  interface Modules {
    _taiBangLon: typeof loadWholeList
  }
}
