// The laboratory's instruments in the calibration list of a year.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const CALIBRATION_LIST = 'equipCalibrationList'

export interface CalibrationItem {
  id: string
  year: number
  /** Its place in the list. */
  stt?: number
  tenThietBi?: string
  /** The device's number. */
  soHieu?: string
  /** Year in which it was put into use. */
  namSD?: string
  nuocSanXuat?: string
  phamViDo?: string
  /** Correction, uncertainty, and what the tests ask for: texts with signs and units. */
  shc?: string
  kdbdd?: string
  yeuCauSuDung?: string
  /** The calibration's conclusion: fit, unfit, or none yet. */
  ketLuan?: 'PH' | 'KPH' | ''
  /** How it is controlled: legal verification, calibration, internal checks, maintenance. */
  kiemSoatKD?: boolean
  kiemSoatHC?: boolean
  kiemSoatKT?: boolean
  kiemSoatBT?: boolean
  ngayCapNhat?: string
  /** The indicators that it serves, of block rubber and of latex. */
  chiTieuSD?: string[]
  /** Its parts. */
  subItems?: { tenThietBi: string; soHieu: string }[]
  createdAt?: StoredDate
  updatedAt?: StoredDate
  createdBy?: string
  updatedBy?: string
}

export const CALIBRATION_ITEM_FIELDS: Declaration<CalibrationItem> = {
  name: CALIBRATION_LIST,
  holds: {
    stt: { is: 'number', label: 'Số thứ tự' },
    year: { is: 'year', label: 'Năm', from: 2000, ahead: 2 },
    ngayCapNhat: { is: 'day', label: 'Ngày cập nhật', from: '1990-01-01', ahead: 1 },
  },
  lists: ['chiTieuSD'],
  tables: ['subItems'],
  others: 'text',
}
