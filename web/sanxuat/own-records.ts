// Records that the factory's people keep themselves (gardens, delivery notes, quality tests): read, saved also offline, deleted.
import { showConfirm } from '#components/dialog'
import { serverList } from '#components/server-list'
import { showToast } from '#components/toast'
import {
  addDoc,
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
  updateDoc,
} from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { modules } from '#utils/modules'
import { whenSaved } from '#utils/when-saved'

/** The newest first; `most` of them. */
export async function newestOf<Row>(name: string, most?: number): Promise<Row[]> {
  const order = orderBy('createdAt', 'desc')
  const { docs } = answered(await getDocs(query(collection(db, name), order, ...(most ? [limit(most)] : []))))
  return docs.map((one) => ({ ...one.data({ serverTimestamps: 'estimate' }), id: one.id }) as Row)
}

/** The same as a list with its copy on the device. */
export const ownList = <Row extends { id: string }>(name: string, most?: number) =>
  serverList<Row>(name, {
    read: () => newestOf<Row>(name, most),
    copy: () => {
      const copy = deviceValue<Row[]>(name)
      return Array.isArray(copy) ? copy : []
    },
    arrived: (rows) => keepOnDevice(name, rows),
  })

export const stamps = () => ({ updatedAt: serverTimestamp(), updatedBy: modules.currentUser?.id ?? null })

/** `saved`: false while the device holds the write. */
export const sayStored = (saved: boolean, message: string) =>
  saved ? showToast(message) : showToast('Đã lưu offline!', 'warning')

/** Changes these fields of the record `id`, or adds one, and says so; rejects when the back end refuses. */
export async function saveOwn(name: string, values: object, id: string | undefined, added: string) {
  const record = { ...values, ...stamps() }
  const saved = await whenSaved(
    id
      ? updateDoc(doc(db, name, id), record)
      : addDoc(collection(db, name), { ...record, createdAt: serverTimestamp(), createdBy: record.updatedBy }),
  )
  sayStored(saved, id ? 'Cập nhật thành công!' : added)
}

/** Deletes the record and says so; rejects when the back end refuses. */
export async function removeOwn(name: string, id: string) {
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
