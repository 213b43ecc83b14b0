// Records that the factory's people keep themselves (gardens, delivery notes, quality tests): read, saved also offline, deleted.
import { showConfirm } from '#components/dialog'
import { typedNow } from '#components/field-form'
import { serverList } from '#components/server-list'
import { showToast } from '#components/toast'
import {
  answered,
  collection,
  db,
  deleteDoc,
  doc,
  type DocumentReference,
  getDocFromCache,
  getDocs,
  limit,
  orderBy,
  query,
  serverTimestamp,
} from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { fieldAt } from '#utils/field-at'
import { showWaiting, withWaiting } from '#utils/live-list'
import { modules } from '#utils/modules'
import { onChanged } from '#utils/news'
import { waiting, whileThere } from '#utils/outbox'
import { whenSaved } from '#utils/when-saved'
import { LATE_RECORDS, type LateRecord, lateRecords, textOf } from './late-records'
import { put } from './lines/core/late-changes'

/** The newest first; `most` of them. */
export async function newestOf<Row>(name: string, most?: number): Promise<Row[]> {
  const order = orderBy('createdAt', 'desc')
  const { docs } = answered(await getDocs(query(collection(db, name), order, ...(most ? [limit(most)] : []))))
  const rows = docs.map(
    (one) => ({ ...one.data({ serverTimestamps: 'estimate' }), id: one.id }) as Row & { id: string },
  )
  // Those that wait on the device are the newest.
  return withWaiting(
    rows.map((row) => [`${name}/${row.id}`, row]),
    (_, path) => path.startsWith(`${name}/`),
  ).sort((one, other) => Number(rows.includes(one)) - Number(rows.includes(other)))
}

/** The same as a list with its copy on the device. */
export function ownList<Row extends { id: string }>(name: string, most?: number) {
  const list = serverList<Row>(name, {
    read: () => newestOf<Row>(name, most),
    copy: () => {
      const copy = deviceValue<Row[]>(name)
      return Array.isArray(copy) ? copy : []
    },
    arrived: (rows) => keepOnDevice(name, rows),
  })
  whenSettled(() => list.fresh && list.load())
  return list
}

/** Records that waited have arrived, or were refused: a list that showed them as stored reads again. */
export const whenSettled = (again: () => unknown) =>
  onChanged('outbox', ({ arrived, refused }) => arrived + refused > 0 && again())

export const stamps = () => ({ updatedAt: serverTimestamp(), updatedBy: modules.currentUser?.id ?? null })

/** `saved`: false while the device holds the write. */
export const sayStored = (saved: boolean, message: string) =>
  saved ? showToast(message) : showToast('Đã lưu offline!', 'warning')

/** The oldest first; what was refused is none of them. */
const lateOnes = () =>
  waiting.flatMap(({ kind, problem, data }) => (kind === LATE_RECORDS && !problem ? (data as LateRecord) : []))

/** What the form holds, and how the outbox calls the entry: by the form, or by `title`. */
export function typedEntry(title?: string) {
  const form = title ? undefined : typedNow()
  return {
    form: form && { name: form.name, state: form.state },
    how: {
      title: title ?? String(form?.title ?? 'Phiếu'),
      says: form?.says,
      place: location.pathname + location.search,
    },
  }
}

interface Held extends Pick<LateRecord, 'weight' | 'along' | 'words'> {
  /** The record as the person has it, where it was read past the database client. */
  seen?: object
  /** In words, what was entered: as a rule the form says it. */
  title?: string
}
/** Without a line: on the device, with what stands in the form. False while it waits. */
export async function holdRecord(
  ref: DocumentReference,
  isNew: boolean,
  values: object,
  { weight, along, words, seen, title }: Held = {},
) {
  const stored = isNew ? undefined : (seen ?? (await getDocFromCache(ref).catch(() => undefined))?.data())
  // What waits already is there before this arrives.
  const known = lateOnes().reduce<object | undefined>(
    (record, late) => (`${late.collection}/${late.id}` === ref.path ? put(record ?? {}, late.values) : record),
    stored,
  )
  const { form, how } = typedEntry(title)
  const before = Object.fromEntries(Object.keys(values).map((path) => [path, textOf(known && fieldAt(known, path))]))
  return lateRecords.save(
    {
      collection: ref.parent.path,
      id: ref.id,
      isNew,
      values: values as LateRecord['values'],
      before,
      along,
      words,
      weight,
      form,
      by: modules.currentUser?.id ?? null,
    },
    how,
  )
}

/** Changes these fields of a record, or adds one with `id` undefined. False while it waits: see `holdRecord`. */
export async function storeRecord(name: string, values: object, id?: string, held?: Held): Promise<boolean> {
  const ref = id ? doc(db, name, id) : doc(collection(db, name))
  const written = await whileThere(async (transaction) => {
    const record = { ...values, ...stamps() }
    if (id) transaction.update(ref, record)
    else transaction.set(ref, { ...record, createdAt: serverTimestamp(), createdBy: record.updatedBy })
  })
  return !!written || holdRecord(ref, !id, values, held)
}

/** The same, and says so; rejects when the back end refuses. */
export const saveOwn = async (name: string, values: object, id: string | undefined, added: string) =>
  sayStored(await storeRecord(name, values, id), id ? 'Cập nhật thành công!' : added)

function show() {
  const lays = new Map<string, (stored?: object) => { id: string } | undefined>()
  for (const { collection: name, id, isNew, values, along } of lateOnes()) {
    const path = `${name}/${id}`
    const before = lays.get(path) ?? ((stored) => stored)
    lays.set(path, (stored) => {
      const record = before(stored)
      return record || isNew || along ? { ...put(record ?? {}, { ...along, ...values }), id } : undefined
    })
  }
  showWaiting(LATE_RECORDS, lays)
}
onChanged('outbox', show)
show()

/** What this device alone has: a deletion would arrive before it. */
function mustBeSent(name: string, id: string) {
  if (lateOnes().some((late) => late.collection === name && late.id === id))
    throw new Error('mục này còn chờ gửi, hãy xóa khi đã gửi xong.')
}

/** Deletes the record and says so; rejects when the back end refuses. */
export async function removeOwn(name: string, id: string) {
  mustBeSent(name, id)
  if (await whenSaved(deleteDoc(doc(db, name, id)))) showToast('Đã xóa!')
  else showToast('Mất mạng: sẽ được xóa khi có mạng.', 'warning')
}

/** Asks first. False: the record is still there. */
export async function deleteOwn(name: string, id: string, question: string) {
  if (!(await showConfirm(question))) return false
  try {
    await removeOwn(name, id)
  } catch (error) {
    console.error(`[${name}]`, error)
    showToast(`Lỗi xóa dữ liệu: ${(error as Error).message}`, 'error')
    return false
  }
  return true
}
