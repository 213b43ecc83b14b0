// Gardens of other owners that sell latex to the factory.
import { SUPPLIER_GARDENS, type SupplierGarden } from '#records/supplier-gardens'
import { deleteOwn, ownList, saveOwn } from '#sanxuat/own-records'
import { SxPerm } from '#sanxuat/perm'
import { ExportService } from '#utils/papers/export-service'
import { publish } from '#utils/modules'

export type Garden = SupplierGarden & { id: string }

/** The newest first. */
export const gardenList = ownList<Garden>(SUPPLIER_GARDENS)
export const gardens = gardenList.rows

const statuses: Record<string, string> = {
  pending: 'Chờ xác minh',
  compliant: 'Tuân thủ',
  non_compliant: 'Không tuân thủ',
}
export const statusChoices = Object.entries(statuses).map(([value, label]) => ({ value, label }))
export const getEudrStatusText = (status = 'pending') => statuses[status] ?? status

/** First the device's copy, then the list as it is stored. */
export const loadGardens = () => gardenList.load()

/** Of a stored garden the fields that were changed since it was `shown`. Rejects when the back end refuses. */
export async function saveGarden(values: Partial<SupplierGarden>, id?: string, shown?: object) {
  await saveOwn(SUPPLIER_GARDENS, values, id, 'Thêm mới thành công!', shown)
  void loadGardens()
}

export async function deleteGarden(id: string) {
  if (!SxPerm.guard('vuon', 'delete')) return
  if (await deleteOwn(SUPPLIER_GARDENS, id, 'Bạn có chắc muốn xóa vườn cây này?')) await loadGardens()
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
