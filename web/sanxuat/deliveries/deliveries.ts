// Delivery notes of the field: the newest ones, saved, deleted, written to Excel.
import { DELIVERY_NOTES, type DeliveryNote, deliveryStatuses } from '#records/delivery-notes'
import { loadMapPlots } from '#sanxuat/gardens/company-plots'
import { gardens, loadGardens } from '#sanxuat/gardens/supplier-gardens'
import { deleteOwn, ownList, saveOwn, sayStored, updateStamps } from '#sanxuat/own-records'
import { SxPerm } from '#sanxuat/perm'
import { correctReceipt } from '#sanxuat/reception/receipt-correction'
import { collection, db, doc } from '#utils/db'
import { instantOf, showDay, thisMoment } from '#utils/dates'
import { ExportService } from '#utils/papers/export-service'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { notify } from '#utils/notify'
import { readRows } from '#utils/lists/whole-collection'
import { plotsOfBoth } from './core/plots-of-both'

const MOST_NOTES = 100

export type StoredNote = DeliveryNote & { id: string }

/** The newest first. */
export const noteList = ownList<StoredNote>(DELIVERY_NOTES, MOST_NOTES)
export const deliveries = noteList.rows

/** What lies behind the newest, once somebody has looked for a note or wants all of them in a file. */
let older: StoredNote[] | undefined

/** Of two versions of a note that of the list counts: it knows what waits on the device. */
export const allNotes = (): readonly StoredNote[] =>
  older ? [...deliveries, ...older.filter(({ id }) => !noteList.byId(id))] : deliveries

async function addOlder() {
  const stored = await readRows<StoredNote>(collection(db, DELIVERY_NOTES))
  const made = ({ createdAt }: StoredNote) => +(instantOf(createdAt) ?? 0)
  older = stored.sort((one, other) => made(other) - made(one))
}

/** False when they cannot be read now. */
export async function readOlder(): Promise<boolean> {
  if (older || deliveries.length < MOST_NOTES) return true
  return addOlder().then(
    () => true,
    (error) => {
      console.warn('[deliveries] older ones:', error)
      return false
    },
  )
}

/** First the device's copy, then the notes as they are stored. */
export async function loadDeliveries() {
  void loadMapPlots().catch((error: Error) => console.warn('[garden map]', error.message))
  if (!gardens.length) void loadGardens()
  await noteList.load()
  if (older) await addOlder().catch((error) => console.warn('[deliveries] older ones:', error))
}

declare module '#utils/news' {
  interface News {
    /** One was written, or deleted. */
    deliveryNotes: void
  }
}

/** Of a stored note the fields that were changed. Rejects when the back end refuses. */
export async function saveDelivery(values: Partial<DeliveryNote>, id?: string, shown: Partial<DeliveryNote> = {}) {
  if (id) {
    const lists = (stored: object) => plotsOfBoth(shown, values, stored)
    const how = { weight: 'grossWeight', shown, lists } as const
    const saved = await correctReceipt(doc(db, DELIVERY_NOTES, id), values, updateStamps(), how)
    sayStored(saved, 'Cập nhật thành công!')
  } else await saveOwn(DELIVERY_NOTES, { ...values, createdAt: thisMoment() }, id, 'Tạo phiếu thành công!')
  changed('deliveryNotes')
}

export async function deleteDelivery(id: string) {
  if (!SxPerm.guard('giaonhan', 'delete')) return
  if (await deleteOwn(DELIVERY_NOTES, id, 'Bạn có chắc muốn xóa phiếu giao nhận này?')) changed('deliveryNotes')
}

export const materialNames: Record<string, string> = { latex: 'Mủ nước', coagulum: 'Mủ đông' }
export const plotText = (names: unknown) => (Array.isArray(names) ? names.join(', ') : '')

/** `chosen`: those of all notes that belong in the file. */
export async function exportDeliveries(chosen: (all: readonly StoredNote[]) => readonly StoredNote[]) {
  if (!(await readOlder()))
    notify(
      `Chưa tải được các phiếu cũ: tệp Excel chỉ lấy từ ${deliveries.length} phiếu mới nhất. Có mạng thì xuất lại.`,
      'warning',
    )
  await ExportService.toExcel({
    data: [...chosen(allNotes())],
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
}

publish({ deliveries })
