// Records that the factory's people keep themselves (gardens, delivery notes, quality tests): read, saved also offline, deleted.
import { showConfirm } from '#components/dialog'
import { type HeldRecord, holdRecord, refuseUnsent } from '#components/forms/held-records'
import { serverList } from '#components/tables/server-list'
import { showToast } from '#components/toast'
import {
  answered,
  collection,
  db,
  deleteDoc,
  doc,
  getDocs,
  limit,
  orderBy,
  query,
  serverTimestamp,
  where,
} from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { withFields } from '#utils/documents/field-at'
import { withWaiting } from '#utils/lists/live-list'
import { me } from '#utils/me'
import { tellOfBoth } from '#utils/together/merged-members'
import { onChanged } from '#utils/news'
import { whileThere } from '#utils/offline/outbox'

/** The newest first; `most` of them, and only those of a factory where one is named. */
export async function newestOf<Row>(name: string, most?: number, factory?: string): Promise<Row[]> {
  const how = [
    ...(factory ? [where('factory', '==', factory)] : []),
    orderBy('createdAt', 'desc'),
    ...(most ? [limit(most)] : []),
  ]
  const { docs } = answered(await getDocs(query(collection(db, name), ...how)))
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

export const updateStamps = () => ({ updatedAt: serverTimestamp(), updatedBy: me.id || null })

/** `saved`: false while the device holds the write. */
export const sayStored = (saved: boolean, message: string) =>
  saved ? showToast(message, 'success') : showToast('Đã lưu offline!', 'warning')

/** Changes these fields of a record, or adds one with `id` undefined. False while it waits: see `holdRecord`. */
export async function storeRecord(name: string, values: object, id?: string, held?: HeldRecord): Promise<boolean> {
  const ref = id ? doc(db, name, id) : doc(collection(db, name))
  const written = await whileThere(async (transaction) => {
    const record = { ...values, ...updateStamps() }
    const stored = id && held?.seen && (await transaction.get(ref)).data()
    if (stored) tellOfBoth({ shown: held.seen!, mine: withFields({}, values as Record<string, unknown>), stored })
    if (id) transaction.update(ref, record)
    else transaction.set(ref, { ...record, createdAt: serverTimestamp(), createdBy: record.updatedBy })
  })
  return !!written || holdRecord(ref, !id, values, held)
}

/** The same, and says so; rejects when the back end refuses. `seen`: the record as its form first showed it. */
export const saveOwn = async (name: string, values: object, id: string | undefined, added: string, seen?: object) =>
  sayStored(await storeRecord(name, values, id, { seen }), id ? 'Cập nhật thành công!' : added)

/** Deletes the record and says so; rejects when the back end refuses. */
export async function removeOwn(name: string, id: string) {
  refuseUnsent(name, id)
  await deleteDoc(doc(db, name, id))
  showToast('Đã xóa!', 'success')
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
