// The laboratory's catalogs and records: shown from the device at once, then as the server has them. What is saved without
// a network waits on this device and stands in the list all the same.
//
//   export const products = labList<Product>(PRODUCTS, { order: 'group', ascending: true })
//   await products.load()                                  // `products.rows` is filled; a failure stands in `problem`
//   await products.save(record, id, 'Đã thêm biểu mẫu!')   // throws when refused: the form keeps its input
import { redraw } from '#components/screens'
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
} from '#records/laboratory'
import {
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
import { idNow, isLocal, keptList, type ListStore, saveWaiting, sendList } from '#utils/device-list'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { whenSaved } from '#utils/when-saved'
import { _hoiSinhTs, _lsSet, keptRows } from './device'
import { softDelete } from '#src/chatluong/trash/trash'
import { _taiBangLon } from './whole-lists'

export interface LabRow {
  id: string
}

export interface LabListOptions<Row> {
  /** The page's list, where others hold it already. */
  rows?: Row[]
  /** The field to sort by, `createdAt` unless given: records without it are left out. Or how two records compare. */
  order?: string | ((a: any, b: any) => number)
  /** Lowest value of the field first; else the newest or highest. */
  ascending?: boolean
  /** The rows are others now: what was made of them is old. */
  renewed?: () => void
  /** Leaves out the others. */
  only?: (row: Row) => boolean
  /** Milliseconds after a change until the device's copy follows: writing a very large one stops the typing. */
  pause?: number
}

export interface LabList<Row extends LabRow> {
  name: string
  /** Refilled, never replaced. */
  rows: Row[]
  /** The server has answered on this page. */
  fresh: boolean
  /** Why the last reading failed; '' when it went well. */
  problem: string
  byId: (id: string | undefined) => Row | undefined
  /** Shows the device's copy, at once; `load` does it too. */
  showCopy: () => void
  /** False when the server did not answer: the rows from before stay. */
  load: () => Promise<boolean>
  /** Answers the record's id. `said` is the short message after it; without a network people read "Đã lưu offline!". */
  save: (record: object, id?: string, said?: string) => Promise<string>
  /** Saves new records that belong together: all are stored, or all wait. At most 500. */
  add: (records: readonly object[], said?: string) => Promise<string[]>
  /** Into the trash. */
  remove: (id: string, label?: string, said?: string) => Promise<void>
  /** Shows what was written outside `save`, by a transaction. */
  put: (id: string, record: object) => void
  /** The same for a record that was deleted. */
  drop: (id: string) => void
  /** Keeps the rows on the device, after a change of them outside `save`. */
  keep: () => void
}

// Unsent records have a place of their own: another tab that writes its list cannot lose them.
const place = (name: string) => `${name}__local`
const waiting: ListStore = {
  read: (name) => _hoiSinhTs(deviceValue<unknown[]>(place(name))),
  write(name, rows) {
    const unsent = (rows as LabRow[]).filter(({ id }) => isLocal(id))
    return keepOnDevice(place(name), unsent.length ? unsent : undefined)
  },
}

function tell(offline: boolean, said?: string) {
  if (offline) showToast('Đã lưu offline!', 'warning')
  else if (said) showToast(said)
}

const lists = new Map<string, LabList<any>>()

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

export function labList<Row extends LabRow>(name: string, options: LabListOptions<Row> = {}): LabList<Row> {
  const { rows = [], order = 'createdAt', ascending = false, renewed, only = () => true, pause = 200 } = options
  let copied = false
  let keeping: ReturnType<typeof setTimeout> | undefined
  let loading: Promise<boolean> | undefined

  function show(next: Row[]) {
    rows.length = 0
    for (const row of next) if (only(row)) rows.push(row)
    changed()
  }
  function changed() {
    renewed?.()
    redraw()
  }
  /** Newest first, in front of what the server has. */
  const unsent = () =>
    keptList<Row & { unsent?: unknown }>(name, waiting)
      .map((row) => ({ ...row, unsent: undefined }) as Row)
      .reverse()
  const kept = () => rows.filter(({ id }) => !isLocal(id))

  function known(id: string) {
    const now = idNow(name, id, waiting)
    if (now !== id) renamed(list, id, now)
    return now
  }

  const sent = (from: string, to: string) => renamed(list, from, to)

  function put(id: string, record: object) {
    const row = list.byId(id)
    if (row) Object.assign(row, settled(record))
    else rows.unshift({ ...settled(record), id } as unknown as Row)
    const at = rows.findIndex((one) => one.id === id && !only(one))
    if (at >= 0) rows.splice(at, 1)
    list.keep()
    changed()
  }

  async function read() {
    try {
      const { arr } = await _taiBangLon<Row>(name, typeof order === 'string' ? order : '')
      if (typeof order === 'function') arr.sort(order)
      else if (ascending) arr.reverse()
      const here = new Set(arr.map(({ id }) => id))
      show([...unsent().filter(({ id }) => !here.has(id.slice('local_'.length))), ...arr])
      _lsSet(name, arr)
      list.fresh = true
      list.problem = ''
    } catch (error) {
      list.problem = (error as Error).message
      console.warn(`Load ${name}:`, list.problem)
      redraw()
      return false
    }
    if (rows.some(({ id }) => isLocal(id))) void send(name)
    return true
  }

  const list: LabList<Row> = {
    name,
    rows,
    fresh: false,
    problem: '',
    byId: (id) => rows.find((row) => row.id === id),
    showCopy() {
      if (copied) return
      copied = true
      show([...unsent(), ...keptRows<Row>(name)])
    },
    load() {
      list.showCopy()
      return (loading ??= read().finally(() => (loading = undefined)))
    },
    async save(record, given, said) {
      const id = given && known(given)
      let saved = id ?? ''
      let offline = false
      if (id && !isLocal(id)) {
        offline = !(await whenSaved(updateDoc(doc(db, name, id), { ...record, updatedAt: serverTimestamp() })))
        put(id, record)
      } else {
        const whole = settled(id ? record : { createdAt: serverTimestamp(), ...record })
        saved = (await saveWaiting(name, [{ ...whole, ...(id && { id }) }], sent, waiting))[0]!
        offline = isLocal(saved)
        put(saved, whole)
      }
      tell(offline, said)
      return saved
    },
    async add(records, said) {
      const whole = records.map((record) => settled({ createdAt: serverTimestamp(), ...record }))
      const ids = await saveWaiting(name, whole, sent, waiting)
      ids.forEach((id, at) => put(id, whole[at]!))
      tell(ids.some(isLocal), said)
      return ids
    },
    put,
    async remove(given, label, said = 'Đã xóa! Có thể khôi phục trong Thùng rác.') {
      const id = known(given)
      if (isLocal(id))
        waiting.write(
          name,
          keptList<Row>(name, waiting).filter((row) => row.id !== id),
        )
      else await softDelete(name, id, { label })
      list.drop(id)
      showToast(said, 'info')
    },
    drop(id) {
      show(rows.filter((row) => row.id !== id))
      _lsSet(name, kept(), true)
    },
    keep() {
      keeping ??= setTimeout(() => {
        keeping = undefined
        _lsSet(name, kept())
      }, pause)
    },
  }
  lists.set(name, list)
  return list
}

/** An unsent record has become a document. */
function renamed(list: LabList<any> | undefined, from: string, to: string) {
  const row = list?.byId(from)
  if (!list || !row) return
  row.id = to
  list.keep()
  redraw()
}

const send = (name: string) => sendList(name, (from, to) => renamed(lists.get(name), from, to), waiting)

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
  if (count) showToast(`Đã đồng bộ ${count} bản ghi offline lên Firestore!`)
}

/** The test sheets of a range of days, from memory where the page has read them. */
export async function _layTestsSVRTheoNgay(from: string, to: string) {
  const list = lists.get(TESTS_SVR) as LabList<LabRow & { testDate?: string }> | undefined
  if (list?.fresh) return list.rows.filter(({ testDate = '' }) => testDate >= from && testDate <= to)
  const inRange = query(collection(db, TESTS_SVR), where('testDate', '>=', from), where('testDate', '<=', to))
  return (await getDocs(inRange)).docs.map((one) => ({ ...one.data(), id: one.id }) as LabRow & { testDate?: string })
}

publish({ _layTestsSVRTheoNgay, syncLocalToFirestore })
