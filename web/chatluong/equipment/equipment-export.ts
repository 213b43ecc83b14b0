// The register as a workbook.
import { showToast } from '#components/toast'
import { getEquipStatusText } from '#chatluong/equipment/core/devices'
import { loadLibrary } from '#chatluong/frame/libraries'
import { asStoredNow } from '#chatluong/frame/lists'
import { equipment } from '#chatluong/frame/page'
import { showDay, today } from '#utils/dates'
import { BaoCaoExcel, type ReportColumn } from '#utils/papers/excel-report'
import { devices, devicesInOrder } from './equipment'

/**
 * Cells are matched to these eleven columns by position alone: the array built for each device in
 * exportEquipment has to hold its eleven values in this same order. A column added or moved here
 * without the same change there puts values under the wrong heading.
 */
const columns: readonly ReportColumn[] = [
  { ten: 'STT', rong: 5, kieu: 'stt' },
  { ten: 'Mã TB', rong: 9, kieu: 'ma' },
  { ten: 'Tên thiết bị', rong: 24, kieu: 'chu', xuong: true },
  { ten: 'Hãng SX', rong: 11, kieu: 'chu' },
  { ten: 'Model', rong: 11, kieu: 'chu' },
  { ten: 'Số sê-ri', rong: 12, kieu: 'chu', xuong: true },
  { ten: 'Trạng thái', rong: 11, kieu: 'ma' },
  { ten: 'Ngày HC', nhom: 'HIỆU CHUẨN', rong: 10, kieu: 'ma' },
  { ten: 'HC tiếp theo', nhom: 'HIỆU CHUẨN', rong: 10, kieu: 'ma' },
  { ten: 'Đơn vị HC', nhom: 'HIỆU CHUẨN', rong: 22, kieu: 'chu', xuong: true },
  { ten: 'Ghi chú', rong: 20, kieu: 'chu', xuong: true },
]

/**
 * A note of up to 60 characters stays whole. A longer one is cut to its first 58 plus the
 * ellipsis, so 61 characters become 59.
 */
const shortNote = (note = '') => (note.length > 60 ? `${note.slice(0, 58)}…` : note)

export async function exportEquipment() {
  await loadLibrary('excel')
  // The list is read only after both waits, so the emptiness check, the count in the subtitle and
  // the rows all go by what it holds then.
  await asStoredNow(devices)
  if (!equipment.length) return showToast('Không có dữ liệu', 'warning')
  await BaoCaoExcel.xuat({
    tenTep: `ThietBiDo_${today()}.xlsx`,
    sheet: 'Thiet bi do',
    huong: 'ngang',
    tieuDe: 'DANH SÁCH THIẾT BỊ ĐO',
    phuDe: `${equipment.length} thiết bị · ngày lập ${showDay(today())}`,
    cot: columns,
    dong: devicesInOrder().map((device, at) => {
      const { code, name, brand, model, serial, status, calibDate, nextCalibDate, calibOrg, note } = device
      return [
        at + 1,
        code,
        name,
        brand,
        model,
        serial,
        getEquipStatusText(status),
        showDay(calibDate),
        showDay(nextCalibDate),
        calibOrg,
        shortNote(note),
      ]
    }),
  })
  showToast('Đã xuất Excel!', 'success')
}
