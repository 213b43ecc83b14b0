// The laboratory's catalogs and records: shown from the device at once, then as the server has them. What is saved without
// a network waits on this device and stands in the list all the same.
//
//   export const products = labList<Product>(PRODUCTS, { order: 'group', ascending: true })
//   await products.load()                                  // `products.rows` is filled; a failure stands in `problem`
//   await products.save(record, id, 'Đã thêm biểu mẫu!')   // throws when refused: the form keeps its input
import { canWait, holdChanges } from '#components/forms/held-records'
import { alsoWaits } from '#components/page/offline-bar'
import { redraw } from '#components/screens'
import type { FollowedName } from '#records/followed-names'
import { type ServerList, serverList, type ServerListOptions } from '#components/tables/server-list'
import { showToast } from '#components/toast'
import {
  LAB_ASSIGNMENTS,
  LAB_EQUIPMENT,
  LATEX_RECEIVE_LOG,
  LATEX_SAMPLES,
  PRODUCTS,
  RECEIVE_LOG,
  SAMPLES,
  SAMPLING_TRACKING,
  TESTS_LATEX,
  TESTS_SVR,
  labRecords,
} from '#records/laboratory'
import {
  answered,
  collection,
  db,
  doc,
  FieldValue,
  getDocs,
  query,
  serverTimestamp,
  Timestamp,
  updateDoc,
  where,
} from '#utils/db'
import { auth } from '#utils/server/backend'
import {
  type Arriving,
  documentIdOf,
  isUnsentId,
  deviceRows,
  type ListStore,
  saveWaiting,
  sendList,
} from '#utils/lists/device-list'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { keptCollection } from '#utils/lists/kept-collection'
import { merge } from '#utils/together/merge'
import { publish } from '#utils/modules'
import { sum } from '#utils/numbers'
import { whileThere } from '#utils/offline/outbox'
import { slicePause, sortInSlices } from '#utils/page/slices'
import { reviveTimes } from './device'
import { heldRows } from './held-rows'
import { orderedBy } from './whole-lists'

export interface LabRow {
  id: string
}

export interface LabListOptions<Row extends LabRow> extends Pick<ServerListOptions<Row>, 'rows' | 'renewed' | 'only'> {
  /** The field to sort by, `createdAt` unless given: records without it are left out. Or how two records compare. */
  order?: string | ((a: any, b: any) => number)
  /** Lowest value of the field first; else the newest or highest. */
  ascending?: boolean
  /** What others write is shown at once. A function hears these records as they were and as they are; deleted ones are in `before` alone. */
  followed?: true | ((before: Row[], now: Row[]) => void)
  /** What the device has kept may be older than what the page knows already. */
  copy?: (kept: Row[]) => Row[]
  /** What the page makes of all rows, in slices: the frame that shows them would halt a phone for it. */
  ahead?: (rows: readonly Row[]) => Promise<unknown>
  /** Of records that were made without a network, when they reach the server. */
  arriving?: Arriving<Row>
}

export interface LabList<Row extends LabRow> extends ServerList<Row> {
  /**
   * Answers the record's id. `said` is the short message after it; without a network people read "Đã lưu offline!". `shown`:
   * the record as its form showed it; what colleagues have changed since is put together with it, and told.
   */
  save: (record: object, id?: string, said?: string, shown?: object) => Promise<string>
  /** Saves new records that belong together: all are stored, or all wait. At most 500. */
  add: (records: readonly object[], said?: string) => Promise<string[]>
  /** Into the trash. */
  remove: (id: string, label?: string, said?: string) => Promise<void>
}

// Unsent records have a place of their own: another tab that writes its list cannot lose them. They wait for the person who
// made them: whoever signs in on the device next does not store them in his name.
const place = (name: string) => labRecords(name, auth.currentUser?.uid ?? '')
/** Where they lay before they had an owner. */
function takeOver(name: string) {
  const older = deviceValue<unknown[]>(`${name}__local`)
  if (!older || !auth.currentUser) return
  const all = [...(deviceValue<unknown[]>(place(name)) ?? []), ...older]
  if (keepOnDevice(place(name), all)) keepOnDevice(`${name}__local`, undefined)
}
const counts = new Map<string, number>()
alsoWaits.push(() => sum([...counts.values()]))
const waiting: ListStore = {
  read(name) {
    takeOver(name)
    const kept = deviceValue<unknown[]>(place(name))
    counts.set(name, kept?.length ?? 0)
    return reviveTimes(kept)
  },
  write(name, rows) {
    const unsent = (rows as LabRow[]).filter(({ id }) => isUnsentId(id))
    counts.set(name, unsent.length)
    return keepOnDevice(place(name), unsent.length ? unsent : undefined)
  },
}

function tell(offline: boolean, said?: string) {
  if (offline) showToast('Đã lưu offline!', 'warning')
  else if (said) showToast(said, 'success')
}

const lists = new Map<string, LabList<any>>()

/** Before a list is printed or written out: colleagues may have changed it since the page has read it. */
export async function asStoredNow({ load }: Pick<ServerList<any>, 'load'>) {
  if (!(await load())) showToast('Máy chủ không trả lời: đang theo bản trên máy này.', 'warning')
}

/** Reads the page's list of this collection again, if it has one. */
export const reloadList = async (name: string) => lists.get(name)?.load()

/** A row as people see it until it is read again: the server's own values are not known yet. */
function settled(record: object) {
  const now = Timestamp.now()
  const entries = Object.entries(record).map(([field, value]) =>
    value instanceof FieldValue ? [field, value.isEqual(serverTimestamp()) ? now : undefined] : [field, value],
  )
  return Object.fromEntries(entries) as Record<string, unknown>
}

export function labList<Row extends LabRow>(name: FollowedName, options: LabListOptions<Row> = {}): LabList<Row> {
  const { rows, order = 'createdAt', ascending = false, renewed, only, followed, copy, ahead, arriving } = options
  if (arriving) arrivals.set(name, arriving)
  const { kept, stored, follow } = keptCollection<Row>(name)
  let loading: Promise<boolean> | undefined
  let changes = 0

  /** In their order; what only this device has stands in front, the newest first. */
  async function arranged(stored: Row[]): Promise<Row[]> {
    const pause = slicePause()
    const found = held(stored)
    await pause()
    const all = typeof order === 'string' ? orderedBy(found, order, ascending) : await sortInSlices(found, order)
    const own = deviceRows<Row & { unsent?: unknown }>(name, waiting)
    const here = new Set(own.length ? all.map(({ id }) => id) : [])
    const unsent = own.filter(({ id }) => !here.has(documentIdOf(id)))
    await pause() // what the page makes of ten years of rows takes as long again
    const rows = [...unsent.map((row) => ({ ...row, unsent: undefined }) as Row).reverse(), ...all]
    await ahead?.(rows)
    return rows
  }

  const body = serverList<Row>(name, {
    rows,
    read: async () => {
      const found = await stored()
      return found && arranged(found)
    },
    async copy() {
      const found = await kept()
      return arranged(copy?.(found) ?? found)
    },
    only,
    renewed() {
      changes++
      renewed?.()
    },
  })
  const bare = { ...body }

  async function loadAndSend() {
    const read = await bare.load()
    if (read && deviceRows(name, waiting).length) void send(name)
    if (read && followed) stop ??= follow(() => void news().catch(() => {}))
    return read
  }

  let stop: (() => void) | undefined
  /** Records are replaced, not changed: who has one open compares with what he was shown. */
  async function news() {
    const before = new Map(body.rows.map((row) => [row.id, row]))
    await bare.renew()
    if (typeof followed !== 'function') return
    const now = body.rows.filter((row) => before.get(row.id) !== row)
    for (const row of body.rows) if (before.get(row.id) === row) before.delete(row.id)
    followed([...before.values()], now)
  }

  function known(id: string) {
    const now = idNow(name, id)
    if (now !== id) renamed(list, id, now)
    return now
  }

  const sent = (from: string, to: string) => renamed(list, from, to)

  const begin = () => (loading = loadAndSend().finally(() => (loading = undefined)))
  let after: Promise<boolean> | undefined

  /** Answers what was written; nothing while the network is away. */
  async function together(id: string, record: object, shown?: object) {
    const done = await whileThere(async (transaction) => {
      const place = doc(db, name, id)
      const stored = shown && ((await transaction.get(place)).data() ?? {})
      const [was, now] = [shown, stored] as Record<string, unknown>[]
      const merged = Object.entries(record).map(([field, mine]: [string, unknown]) => [
        field,
        !now || mine instanceof FieldValue ? mine : merge({ shown: was![field], mine, stored: now[field] }, {}, field),
      ])
      const fields = Object.fromEntries(merged) as object
      transaction.update(place, { ...fields, updatedAt: serverTimestamp() })
      return fields
    })
    return done?.result
  }

  async function showKept(): Promise<void> {
    const before = changes
    const found = await arranged(await kept())
    return changes === before ? bare.fill(found) : showKept() // newer rows have come while these were put in order
  }
  const held: (stored: Row[]) => Row[] = heldRows(name, showKept, () => list.load())

  const list: LabList<Row> = Object.assign(body, {
    load() {
      if (!loading) return begin()
      // Who asks for what is new hears no answer from before.
      if (!list.fresh) return loading
      return (after ??= loading.then(() => {
        after = undefined
        return begin()
      }))
    },
    async save(record: object, given?: string, said?: string, shown?: object) {
      const id = given && known(given)
      let saved = id ?? ''
      let offline = false
      if (id && !isUnsentId(id)) {
        const place = doc(db, name, id)
        if (canWait(record)) {
          const seen = { ...(shown ?? list.byId(id)) }
          const written = await together(id, record, shown)
          if (written) list.put(id, written)
          else {
            offline = !(await holdChanges(place, record, seen))
            await showKept()
          }
        } else {
          await updateDoc(place, { ...record, updatedAt: serverTimestamp() })
          list.put(id, record)
        }
      } else {
        const whole = settled(id ? record : { createdAt: serverTimestamp(), ...record })
        saved = (await saveWaiting(name, [{ ...whole, ...(id && { id }) }], sent, waiting, arriving))[0]!
        offline = isUnsentId(saved)
        list.put(saved, whole)
      }
      tell(offline, said)
      return saved
    },
    async add(records: readonly object[], said?: string) {
      const whole = records.map((record) => settled({ createdAt: serverTimestamp(), ...record }))
      const ids = await saveWaiting(name, whole, sent, waiting, arriving)
      ids.forEach((id, at) => list.put(id, whole[at]!))
      tell(ids.some(isUnsentId), said)
      return ids
    },
    put: (id: string, record: object) => bare.put(id, settled(record)),
    async remove(given: string, label?: string, said = 'Đã xóa! Có thể khôi phục trong Thùng rác.') {
      const id = known(given)
      if (isUnsentId(id))
        waiting.write(
          name,
          deviceRows<Row>(name, waiting).filter((row) => row.id !== id),
        )
      else await (await import('#chatluong/trash/trash')).softDelete(name, id, { label })
      list.drop(id)
      showToast(said, 'info')
    },
  })
  lists.set(name, list)
  return list
}

/** An unsent record has become a document. */
function renamed(list: LabList<any> | undefined, from: string, to: string) {
  const row = list?.byId(from)
  if (!list || !row) return
  row.id = to
  redraw()
}

const arrivals = new Map<string, Arriving>()
const send = (name: string) =>
  sendList(name, (from, to) => renamed(lists.get(name), from, to), waiting, undefined, arrivals.get(name))
/** What this device alone has. */
export const unsentRecords = <Row extends LabRow>(name: string) => deviceRows<Row>(name, waiting)
/** The id under which a record is known now: it may have been sent since, also by another tab. */
export const idNow = (name: string, id: string) =>
  isUnsentId(id) && !unsentRecords(name).some((row) => row.id === id) ? documentIdOf(id) : id
/** Whatever refers to records of a list follows them. */
export async function sendRecords(name: string) {
  await send(name)
}

const sentAtStart = [
  RECEIVE_LOG,
  SAMPLES,
  LATEX_RECEIVE_LOG,
  LATEX_SAMPLES,
  TESTS_SVR,
  TESTS_LATEX,
  LAB_EQUIPMENT,
  LAB_ASSIGNMENTS,
  PRODUCTS,
  SAMPLING_TRACKING,
]

/** Sends what was saved without a network; other lists do it when they are loaded. */
export async function syncLocalToFirestore() {
  let count = 0
  for (const name of sentAtStart) count += (await send(name)).sent
  if (count) showToast(`Đã đồng bộ ${count} bản ghi offline lên Firestore!`, 'success')
}

/** What could not be read without a network. The first answers may still lack what this device is sending. */
export async function readMissed(turns = 5) {
  const missed = [...lists.values()].filter(({ problem }) => problem)
  if (!missed.length || !turns) return
  await Promise.all(missed.map((list) => list.load()))
  await readMissed(turns - 1)
}

/** The test sheets of a range of days, from memory where the page has read them. */
async function svrSheetsOfDays(from: string, to: string) {
  const list = lists.get(TESTS_SVR) as LabList<LabRow & { testDate?: string }> | undefined
  if (list?.fresh) return list.rows.filter(({ testDate = '' }) => testDate >= from && testDate <= to)
  const inRange = query(collection(db, TESTS_SVR), where('testDate', '>=', from), where('testDate', '<=', to))
  const { docs } = answered(await getDocs(inRange))
  return docs.map((one) => ({ ...one.data(), id: one.id }) as LabRow & { testDate?: string })
}

publish({ _layTestsSVRTheoNgay: svrSheetsOfDays, syncLocalToFirestore })
