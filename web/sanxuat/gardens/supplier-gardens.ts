// Gardens of other owners that sell latex to the factory.
import { showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { SUPPLIER_GARDENS, type SupplierGarden } from '#records/supplier-gardens'
import { SxPerm } from '#sanxuat/perm'
import {
  answered,
  addDoc,
  collection,
  db,
  deleteDoc,
  doc,
  getDocs,
  orderBy,
  query,
  serverTimestamp,
  updateDoc,
} from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { ExportService } from '#utils/export-service'
import { modules, publish } from '#utils/modules'
import { whenSaved } from '#utils/when-saved'

export type Garden = SupplierGarden & { id: string }

/** The newest first. */
export const gardens: Garden[] = []
export const catalog = { failed: false, done: false }

const hold = (list: readonly Garden[]) => gardens.splice(0, gardens.length, ...list)

const statuses: Record<string, string> = {
  pending: 'Chờ xác minh',
  compliant: 'Tuân thủ',
  non_compliant: 'Không tuân thủ',
}
export const statusChoices = Object.entries(statuses).map(([value, label]) => ({ value, label }))
export const getEudrStatusText = (status = 'pending') => statuses[status] ?? status

/** First the device's copy, then the list as it is stored. */
export async function loadGardens() {
  const copy = gardens.length ? undefined : deviceValue<Garden[]>(SUPPLIER_GARDENS)
  if (Array.isArray(copy) && copy.length) {
    hold(copy)
    catalog.done = true
    redraw()
  }
  try {
    const { docs } = answered(await getDocs(query(collection(db, SUPPLIER_GARDENS), orderBy('createdAt', 'desc'))))
    hold(docs.map((one) => ({ ...(one.data({ serverTimestamps: 'estimate' }) as SupplierGarden), id: one.id })))
    keepOnDevice(SUPPLIER_GARDENS, gardens)
    Object.assign(catalog, { failed: false, done: true })
  } catch (error) {
    console.warn('[gardens]', (error as Error).message)
    catalog.failed = true
  }
  redraw()
}

/** Rejects when the back end refuses. */
export async function saveGarden(values: Omit<SupplierGarden, 'createdAt' | 'updatedAt'>, id?: string) {
  const by = modules.currentUser?.id ?? null
  const record = { ...values, updatedAt: serverTimestamp(), updatedBy: by }
  const saved = await whenSaved(
    id
      ? updateDoc(doc(db, SUPPLIER_GARDENS, id), record)
      : addDoc(collection(db, SUPPLIER_GARDENS), { ...record, createdAt: serverTimestamp(), createdBy: by }),
  )
  if (!saved) showToast('Đã lưu offline!', 'warning')
  else showToast(id ? 'Cập nhật thành công!' : 'Thêm mới thành công!')
  void loadGardens()
}

export async function deleteGarden(id: string) {
  if (!SxPerm.guard('vuon', 'delete')) return
  if (!(await showConfirm('Bạn có chắc muốn xóa vườn cây này?'))) return
  try {
    await whenSaved(deleteDoc(doc(db, SUPPLIER_GARDENS, id)))
  } catch (error) {
    console.error('[gardens]', error)
    return showToast(`Lỗi xóa dữ liệu: ${(error as Error).message}`, 'error')
  }
  showToast('Đã xóa!')
  await loadGardens()
}

export const exportGardens = () =>
  ExportService.toExcel({
    data: gardens,
    fileName: 'VuonCay',
    sheetName: 'Vườn Cây',
    columns: [
      { key: 'code', header: 'Mã Vườn', width: 15 },
      { key: 'ownerName', header: 'Chủ Vườn', width: 25 },
      { key: 'ownerPhone', header: 'Điện Thoại', width: 15 },
      { key: 'area', header: 'Diện Tích (ha)', width: 15 },
      { key: 'address', header: 'Địa Chỉ', width: 35 },
      { key: 'location.lat', header: 'Vĩ Độ', width: 15 },
      { key: 'location.lng', header: 'Kinh Độ', width: 15 },
      {
        key: 'eudrStatus',
        header: 'Trạng Thái EUDR',
        width: 18,
        format: (status) => getEudrStatusText((status as string) || undefined),
      },
      { key: 'eudrCertDate', header: 'Ngày Chứng Nhận', width: 18 },
    ],
  })

publish({ gardens })
declare module '#utils/modules' {
  interface Modules {
    gardens: typeof gardens
  }
}
