// Reads the laboratory's lists from the server. Of the large ones the device keeps a copy and asks only for what changed
// since; after a deletion somewhere, and once a week, it reads them whole.
import { stampedLists, SYNC_EPOCH } from '#records/laboratory'
import { lastTold, writesTo } from '#utils/change-stamps'
import { collection, db, doc, getDocs, query, Timestamp, waitForPendingWrites, where } from '#utils/db'
import { publish } from '#utils/modules'
import { allSent, readDocuments, readWhole } from '#utils/whole-collection'
import { _hoiSinhTs, databaseWorks, readValue, writeValue } from './device'

type Row = { id: string } & Record<string, unknown>
interface Mark {
  s: number
  n: number
}
/** What the device keeps of a list, as the server had it. */
interface Copy {
  v: number
  /** JSON of the rows. */
  data: string
  /** The highest stamp seen. */
  t: Mark
  /** Time of the last whole reading. */
  full: number
  epoch: number
  n: number
}

const VERSION = 1
const OLDEST = 7 * 24 * 3_600_000
/** Seconds before the mark from which changes are asked for: stamps of writes side by side may arrive out of turn. */
const LOOK_BACK = 60
const EPOCH_SHARED = 30_000

const within = (work: Promise<unknown> | undefined, ms: number) =>
  Promise.race([work?.catch(() => {}), new Promise((done) => setTimeout(done, ms))])

// ---- order

type Time = { seconds: number; nanoseconds: number }
const isTime = (value: unknown): value is Time => typeof (value as Time | null)?.seconds === 'number'

/** Missing values come first, times by their moment, numbers by size, texts sign by sign. */
export function _soGiaTri(a: unknown, b: unknown): number {
  if (a == null || b == null) return Number(a != null) - Number(b != null)
  if (isTime(a) && isTime(b)) return Math.sign(a.seconds - b.seconds || a.nanoseconds - b.nanoseconds)
  return a === b ? 0 : (a as number) < (b as number) ? -1 : 1
}

/** Highest first; rows without the field are left out, as in an ordered query. Without a field: as they come. */
export const ordered = <One extends object>(rows: One[], field: string) =>
  field
    ? rows
        .filter((row) => row[field as keyof One] != null)
        .sort((a, b) => _soGiaTri(b[field as keyof One], a[field as keyof One]))
    : rows

const highest = (rows: readonly Row[], start: Mark) =>
  rows.reduce((mark, { _syncAt: at }) => {
    if (!isTime(at)) return mark
    const newer = at.seconds - mark.s || at.nanoseconds - mark.n
    return newer > 0 ? { s: at.seconds, n: at.nanoseconds } : mark
  }, start)

// ---- the epoch

let epoch: { value: Promise<number | null>; at: number; told: unknown } | undefined

/** How often documents were deleted, for all devices; null when it cannot be read. */
async function deletions(): Promise<number | null> {
  const told = lastTold()
  if (epoch && epoch.told === told && Date.now() - epoch.at < EPOCH_SHARED) return epoch.value
  await within(told, 5000) // this page's own deletions count too
  const value = readDocuments<{ n?: number }>([doc(db, SYNC_EPOCH)]).then(
    ([stored]) => Number(stored?.n) || 0,
    (error: unknown) => {
      console.warn('[dấu vết] không đọc được số hiệu dữ liệu, tải lại toàn bộ:', error)
      return null
    },
  )
  epoch = { value, at: Date.now(), told }
  return value
}

// ---- reading

/** Straight from the server. Fails without a network; then the device's copy stands. */
async function whole(name: string): Promise<Row[]> {
  // What was changed here without a network; while there is none it can't arrive.
  if (globalThis.navigator?.onLine !== false) await within(waitForPendingWrites(db), 3000)
  return (await readWhole(collection(db, name))).map(({ id, data }) => ({ ...data, id }))
}

const saving = new Map<string, Promise<unknown>>()
/** One write after the other for each list. A failed one makes the next reading a whole one. */
function keepCopy(name: string, copy: Copy) {
  const key = `${name}__srv`
  const turn = (saving.get(key) ?? Promise.resolve())
    .then(() => writeValue(key, copy))
    .catch((error: unknown) => console.warn(`[dấu vết] ${name}: không lưu được bản trên máy:`, error))
  saving.set(key, turn)
  return turn
}

const since = ({ s }: Mark) => Math.max(0, s - LOOK_BACK)
const askSince = (mark: Mark, name: string) =>
  getDocs(query(collection(db, name), where('_syncAt', '>', new Timestamp(since(mark), 0))))

/** What was changed anywhere since the page read these rows; quick, however long the list is. Fails without a network. */
export async function changedSince<One extends { id: string }>(name: string, rows: readonly One[]): Promise<One[]> {
  const { docs, metadata } = await askSince(highest(rows as unknown as Row[], { s: 0, n: 0 }), name)
  if (metadata.fromCache) throw new Error('Không có mạng.')
  return docs.map((one) => ({ ...one.data(), id: one.id }) as unknown as One)
}

interface Changed {
  row: Row
  /** The server has it so. */
  sure: boolean
}

/** What was changed since; nothing without a network. */
async function news(name: string, { t }: Copy): Promise<Changed[] | undefined> {
  try {
    await allSent(500)
    const found = await readWhole(collection(db, name), [['_syncAt', '>', new Date(since(t) * 1000)]])
    return found.map(({ id, data }) => ({ row: { ...data, id }, sure: true }))
  } catch {
    // What waits on this device, the SDK lays over the answer.
    const { docs, metadata } = await askSince(t, name)
    if (metadata.fromCache) return undefined
    return docs.map((one) => ({
      row: { ...one.data({ serverTimestamps: 'estimate' }), id: one.id } as Row,
      sure: !one.metadata.hasPendingWrites,
    }))
  }
}

async function changes(name: string, field: string, copy: Copy, read: readonly Changed[]) {
  const rows = new Map(_hoiSinhTs(JSON.parse(copy.data) as Row[]).map((row) => [row.id, row]))
  // The copy holds only what the server has; this page's own unsent changes lie over it.
  const sure = read.filter((one) => one.sure).map(({ row }) => row)
  const before = new Map(rows)
  for (const row of sure) rows.set(row.id, row)
  const newer = sure.filter((row) => {
    const old = before.get(row.id)
    return old ? _soGiaTri(old._syncAt, row._syncAt) !== 0 : !field || row[field] != null
  })
  if (newer.length) {
    const arr = ordered([...rows.values()], field)
    await keepCopy(name, { ...copy, data: JSON.stringify(arr), t: highest(sure, copy.t), n: arr.length })
  }
  for (const { row } of read) rows.set(row.id, row)
  return { arr: ordered([...rows.values()], field), soDoi: newer.length }
}

/** A copy of days to come was made while the device's clock was wrong. */
const isYoung = ({ full }: Copy) => full <= Date.now() && Date.now() - full < OLDEST

async function readOnce(name: string, field: string) {
  const canKeep = stampedLists.includes(name) && databaseWorks()
  const copy = canKeep ? ((await readValue(`${name}__srv`).catch(() => undefined)) as Copy | undefined) : undefined
  const isKnown = copy?.v === VERSION && typeof copy.data === 'string' && !!copy.t && isYoung(copy)
  const [number, read] = canKeep ? await Promise.all([deletions(), isKnown ? news(name, copy) : undefined]) : [null]
  if (isKnown && read && number !== null && copy.epoch === number)
    return { ...(await changes(name, field, copy, read)), kieu: 'delta' as const }
  const arr = ordered(await whole(name), field)
  if (canKeep && number !== null) {
    const t = highest(arr, { s: 0, n: 0 })
    void keepCopy(name, { v: VERSION, data: JSON.stringify(arr), t, full: Date.now(), epoch: number, n: arr.length })
  }
  return { arr, soDoi: arr.length, kieu: 'full' as const }
}

/**
 * All records of a collection that have the field, highest first; all of them without one. Fails when the server does not answer: then the
 * device's copy stands.
 */
export async function _taiBangLon<One extends { id: string }>(name: string, field: string) {
  for (let turn = 1; ; turn++) {
    const before = writesTo(name)
    const { arr, kieu, soDoi } = await readOnce(name, field)
    // Saved on this page meanwhile: the answer may be older than what people see.
    if (writesTo(name) !== before && turn < 4) continue
    console.info(`[dấu vết] ${name}: ${kieu === 'delta' ? `${soDoi} đổi` : 'tải toàn bộ'}, ${arr.length} bản ghi`)
    return { arr: arr as unknown as One[], kieu, soDoi }
  }
}

publish({ _taiBangLon })
declare module '#utils/modules' {
  interface Modules {
    _taiBangLon: typeof _taiBangLon
  }
}
