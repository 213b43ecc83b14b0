// What stands in the form of a dossier's record before somebody types: taken from the device and its plan.
import type { DeviceRecord, DeviceRecordKind, LabDevice, PlannedWork } from '#records/laboratory-devices'
import { controlPlanOf, workInYear, isMain, TB_VIEC } from '#chatluong/equipment/core/control-plan'
import { deviceConformity } from '#chatluong/equipment/core/devices'
import { congThang } from '#chatluong/frame/core/month-rule'
import type { Attachment } from '#records/attachments'

export interface Entry {
  ngay: string
  donVi: string
  soGiay: string
  noiDung: string
  hanKeTiep: string
  uValue: number | null
  reqValue: number | null
  unit: string
  ketQua: '' | 'Đạt' | 'Không đạt'
  /** The planned month for which the work was done, `YYYY-MM`. */
  dot: string
  file?: File
  /** The file is stored already, though the record is not. */
  uploaded?: Attachment
  dueHint: string
  /** Somebody is filling it in. */
  touched?: boolean
  /** Typed by the person: suggestions leave these alone. */
  typed: Partial<Record<'hanKeTiep' | 'ketQua', boolean>>
}

export const isByMonth = (kind: string) => !!TB_VIEC.find(({ ma }) => ma === kind)?.theoThang

const cycleOf = (device: LabDevice, kind: DeviceRecordKind) => controlPlanOf(device)[kind as PlannedWork]?.chuKy ?? 0

/** When it is due again, by the cycle in the device's plan. */
export function suggestDue(entry: Entry, device: LabDevice, kind: DeviceRecordKind) {
  const months = cycleOf(device, kind)
  if (entry.typed.hanKeTiep || !entry.ngay || !(months > 0)) return
  entry.hanKeTiep = congThang(entry.ngay, months)
  entry.dueHint = `Tự tính từ chu kỳ ${months} tháng — sửa được nếu đơn vị hiệu chuẩn ghi khác.`
}

/** Fit or not by the figures in the form, unless a person has judged the device. */
export const conformityOf = (entry: Entry, { conclusion }: LabDevice) => deviceConformity({ ...entry, conclusion })

export function suggestResult(entry: Entry, device: LabDevice, kind: DeviceRecordKind) {
  if (entry.typed.ketQua || kind === 'suco') return
  const conformity = conformityOf(entry, device)
  entry.ketQua = conformity ? (conformity === 'PH' ? 'Đạt' : 'Không đạt') : ''
}

export function newEntry(device: LabDevice, kind: DeviceRecordKind, today: string): Entry {
  const { calibDate = '', calibOrg = '', uValue = null, reqValue = null, unit = '' } = device
  const main = isMain(kind)
  // The first calibration may only be planned: what is entered now has been done.
  const known = main && calibDate <= today
  const nextCalibDate = (known && device.nextCalibDate) || ''
  const entry: Entry = {
    ngay: (known && calibDate) || today,
    donVi: main ? calibOrg : '',
    soGiay: '',
    noiDung: '',
    hanKeTiep: nextCalibDate,
    uValue,
    reqValue,
    unit,
    ketQua: '',
    dot: '',
    dueHint: nextCalibDate ? 'Lấy từ ngày đã khai trong danh mục — sửa được.' : '',
    typed: {},
  }
  if (main && !nextCalibDate) suggestDue(entry, device, kind)
  suggestResult(entry, device, kind)
  return entry
}

export function entryFromRecord(record: DeviceRecord, device: LabDevice): Entry {
  const { ngay, donVi = '', soGiay = '', noiDung = '', hanKeTiep = '', unit = '', ketQua = '' } = record
  const { uValue = null, reqValue = null, loai } = record
  const entry: Entry = {
    ngay,
    donVi,
    soGiay,
    noiDung,
    hanKeTiep,
    uValue,
    reqValue,
    unit,
    ketQua,
    dot: ngay.slice(0, 7),
    dueHint: '',
    typed: {},
  }
  // What followed from its date and figures follows them when these are corrected; the rest somebody chose.
  const suggested = { ...entry }
  suggestDue(suggested, device, loai)
  suggestResult(suggested, device, loai)
  entry.typed = { hanKeTiep: suggested.hanKeTiep !== hanKeTiep, ketQua: suggested.ketQua !== ketQua }
  return entry
}

/** The months of the year in which the work is planned; those that have a record cannot be chosen again. */
export function batchesOf(device: LabDevice, kind: DeviceRecordKind, records: readonly DeviceRecord[], year: number) {
  const months = isByMonth(kind) ? (workInYear(device, year)[kind as PlannedWork]?.thang ?? []) : []
  return months.map((month) => {
    const value = `${year}-${String(month).padStart(2, '0')}`
    const disabled = records.some(({ loai, ngay }) => loai === kind && ngay?.startsWith(value))
    return { value, disabled, label: `Tháng ${month}/${year}${disabled ? ' — đã có hồ sơ' : ''}` }
  })
}

/** "BT-05/02/2026": the second maintenance of the year. '' where the device has no number or the month is not planned. */
function maintenanceSheetNumber(device: LabDevice, month: string) {
  const [year = '', number = ''] = month.split('-')
  const at = workInYear(device, +year).baotri?.thang.indexOf(+number) ?? -1
  const own = device.maintNo?.trim()
  return own && at >= 0 ? `${own}/${String(at + 1).padStart(2, '0')}/${year}` : ''
}

export function chooseBatch(entry: Entry, device: LabDevice, kind: DeviceRecordKind, today: string) {
  const { dot } = entry
  if (!dot) return
  // Done before its month, it was done today at the latest.
  if (!entry.ngay.startsWith(dot)) entry.ngay = today.slice(0, 7) <= dot ? today : `${dot}-01`
  if (kind === 'baotri') entry.soGiay ||= maintenanceSheetNumber(device, dot)
  suggestDue(entry, device, kind)
}
