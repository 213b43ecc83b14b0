// Paper forms of the equipment procedure, and the yearly versions of the register.
import type { Declaration } from './declaration'
import type { LabDevice } from './laboratory-devices'
import type { StoredDate } from './values'

/** Internal checks, maintenance, checks between two calibrations. */
export const equipmentSheets = {
  KT: 'equipCheckSheets',
  BT: 'equipMaintenanceSheets',
  GKHC: 'equipIntermediateSheets',
} as const
export type SheetType = keyof typeof equipmentSheets

export interface EquipmentSheet {
  id: string
  soPhieu: string
  tenThietBi: string
  soHieu: string
  chuKy: string
  ngayThucHien: string
  chiTieuSD: string
  noiSuDung: string
  noiDung: string
  ketLuan: string
  nguoiThucHien: string
  kienNghi: string
  createdAt?: StoredDate
  updatedAt?: StoredDate
}

/** Of each kind. */
export const EQUIPMENT_SHEET_FIELDS: Declaration<EquipmentSheet> = {
  name: equipmentSheets.KT,
  holds: { ngayThucHien: { is: 'day', label: 'Ngày thực hiện', from: '1990-01-01', ahead: 1 } },
  others: 'text',
}

/** The register of a year as it was issued; later changes of a device leave it alone. */
export const EQUIPMENT_PLANS = 'qualityEquipmentPlans'
export interface EquipmentPlan {
  id: string
  nam: number
  /** 0 for the first of the year, then the number of the supplement. */
  lan: number
  trangThai: 'draft' | 'active' | 'obsolete'
  ngayLap: string
  nguoiLap: string | null
  nguoiLapTen: string
  lyDo: string
  thietBi: LabDevice[]
  createdAt: string
  ngayDuyet?: string
  nguoiDuyet?: string | null
  nguoiDuyetTen?: string
}
