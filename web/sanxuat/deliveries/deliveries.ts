// Delivery notes of the field: the newest ones, saved, deleted, written to Excel.
import { showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { DELIVERY_NOTES, type DeliveryNote, deliveryStatuses } from '#records/delivery-notes'
import { SxPerm } from '#sanxuat/perm'
import { gardens, loadGardens } from '#sanxuat/gardens/supplier-gardens'
import { loadMapPlots } from '#sanxuat/gardens/company-plots'
import {
  answered,
  addDoc,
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
import { showDay } from '#utils/dates'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { ExportService } from '#utils/export-service'
import { modules, publish } from '#utils/modules'
import { whenSaved } from '#utils/when-saved'

const MOST_NOTES = 100

export type Note = DeliveryNote & { id: string }

/** The newest first. */
export const deliveries: Note[] = []
export const notes = { failed: false, done: false }

const hold = (list: readonly Note[]) => deliveries.splice(0, deliveries.length, ...list)

/** First the device's copy, then the notes as they are stored. */
export async function loadDeliveries() {
  void loadMapPlots().catch((error: Error) => console.warn('[garden map]', error.message))
  if (!gardens.length) void loadGardens()
  const copy = deliveries.length ? undefined : deviceValue<Note[]>(DELIVERY_NOTES)
  if (Array.isArray(copy) && copy.length) {
    hold(copy)
    notes.done = true
    redraw()
  }
  try {
    const newest = query(collection(db, DELIVERY_NOTES), orderBy('createdAt', 'desc'), limit(MOST_NOTES))
    const { docs } = answered(await getDocs(newest))
    hold(docs.map((one) => ({ ...(one.data({ serverTimestamps: 'estimate' }) as DeliveryNote), id: one.id })))
    keepOnDevice(DELIVERY_NOTES, deliveries)
    Object.assign(notes, { failed: false, done: true })
  } catch (error) {
    console.warn('[deliveries]', (error as Error).message)
    notes.failed = true
  }
  redraw()
}

/** Rejects when the back end refuses. */
export async function saveDelivery(values: Omit<DeliveryNote, 'createdAt' | 'updatedAt'>, id?: string) {
  const by = modules.currentUser?.id ?? null
  const record = { ...values, updatedAt: serverTimestamp(), updatedBy: by }
  const saved = await whenSaved(
    id
      ? updateDoc(doc(db, DELIVERY_NOTES, id), record)
      : addDoc(collection(db, DELIVERY_NOTES), { ...record, createdAt: serverTimestamp(), createdBy: by }),
  )
  if (!saved) showToast('Đã lưu offline!', 'warning')
  else showToast(id ? 'Cập nhật thành công!' : 'Tạo phiếu thành công!')
  void modules.TabDelivery?.loadDeliveries()
}

export async function deleteDelivery(id: string) {
  if (!SxPerm.guard('giaonhan', 'delete')) return
  if (!(await showConfirm('Bạn có chắc muốn xóa phiếu giao nhận này?'))) return
  try {
    await whenSaved(deleteDoc(doc(db, DELIVERY_NOTES, id)))
  } catch (error) {
    console.error('[deliveries]', error)
    return showToast(`Lỗi xóa dữ liệu: ${(error as Error).message}`, 'error')
  }
  showToast('Đã xóa!')
  await modules.TabDelivery?.loadDeliveries()
}

export const materialNames: Record<string, string> = { latex: 'Mủ nước', coagulum: 'Mủ đông' }
export const plotText = (names: unknown) => (Array.isArray(names) ? names.join(', ') : '')

export const exportDeliveries = () =>
  ExportService.toExcel({
    data: deliveries,
    fileName: 'GiaoNhanMu',
    sheetName: 'Giao Nhận Mủ',
    columns: [
      { key: 'deliveryNo', header: 'Số Phiếu', width: 15 },
      { key: 'tappingTime', header: 'Ngày', width: 12, format: (time) => showDay(time as DeliveryNote['tappingTime']) },
      { key: 'gardenCode', header: 'Mã Vườn/Đội', width: 15 },
      { key: 'tappingSession', header: 'Phiên Cạo', width: 12 },
      { key: 'plotNames', header: 'Lô Thu Hoạch', width: 25, format: plotText },
      { key: 'eudrCompliant', header: 'EUDR Compliant', width: 15, format: (yes) => (yes ? 'Có' : 'Không') },
      {
        key: 'materialType',
        header: 'Loại Mủ',
        width: 12,
        format: (type) => materialNames[String(type)] ?? type,
      },
      { key: 'grossWeight', header: 'TL Thô (kg)', width: 14 },
      { key: 'drcPercent', header: 'DRC (%)', width: 10 },
      { key: 'dryWeight', header: 'TL Quy Khô (kg)', width: 16 },
      { key: 'vehicleNo', header: 'Biển Số Xe', width: 14 },
      {
        key: 'status',
        header: 'Trạng Thái',
        width: 16,
        format: (status) => deliveryStatuses[status as DeliveryNote['status']] ?? deliveryStatuses.pending,
      },
      { key: 'deliveryPerson', header: 'Người Giao', width: 15 },
      { key: 'notes', header: 'Ghi Chú', width: 25 },
    ],
  })

publish({ deliveries })
declare module '#utils/modules' {
  interface Modules {
    deliveries: typeof deliveries
  }
}
