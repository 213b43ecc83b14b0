// The laboratory's measuring equipment: its register, the plan by which each device is controlled, and its dossier.
import type { Attachment } from './attachments'
import type { Declaration } from './declaration'
import type { StepTick } from './next-steps'
import type { StoredDate } from './values'

/** Certificates and sheets of the devices. The devices themselves are `LAB_EQUIPMENT` of `records/laboratory`. */
export const EQUIPMENT_RECORDS = 'qualityEquipmentRecords'

/** Calibration by an outside body, verification by a designated one, the laboratory's own check, maintenance. */
export type PlannedWork = 'hieuchuan' | 'kiemdinh' | 'kiemtra' | 'baotri'
/** With the check between two calibrations, which is reckoned from these. */
export type DeviceWork = PlannedWork | 'gkhc'

export interface PlanEntry {
  /** Months; 0 when not given. */
  chuKy: number
  /** The day from which the cycle is counted; `YYYY-MM` for work that is planned by month; '' when not given. */
  moc: string
}
/** At most one of calibration and verification: that is the main work. */
export type ControlPlan = Partial<Record<PlannedWork, PlanEntry>>

/** Fit for use, or not. */
export type Conformity = 'PH' | 'KPH'
export type DeviceStatus = 'active' | 'calibration-due' | 'broken'

/** A check before a device is used again. */
export interface ReturnCheck {
  ngay: string
  lyDo: string
  noiDung: string
  ketQua: string
  nguoiKiemTra: string
  /** Who allowed the use. */
  nguoiChoPhep: string
}

export interface LabDevice {
  id: string
  code?: string
  name?: string
  brand?: string
  model?: string
  serial?: string
  /** The year in the catalog, beside the country of manufacture. */
  year?: number | null
  /** In use since. */
  yearInUse?: number | null
  country?: string
  range?: string
  resolution?: string
  /** Of `uValue` and `reqValue`. */
  unit?: string
  /** Measurement uncertainty U, by the last certificate or check. */
  uValue?: number | null
  /** The largest U that the tests done with the device accept. */
  reqValue?: number | null
  /** `auto`, also when missing: follows from U and the requirement. Else a person has judged. */
  conclusion?: 'auto' | Conformity | ''
  location?: string
  /** On the page also `calibration-due` from the day on which the calibration is due. */
  status?: DeviceStatus
  /** The instrument that this is a part or a probe of. */
  parentId?: string
  /** Correction that users apply. */
  shc?: string
  /** What a user must know before measuring. */
  thongSoVanHanh?: string
  calibOrg?: string
  /** First part of the numbers of its maintenance sheets. */
  maintNo?: string
  note?: string
  plan?: ControlPlan
  /** These four follow the main work of the plan. Months, or null. */
  cycleMonths?: number | null
  calibDate?: string
  /** The latest certificate says that it failed: it is unfit until a later one, or a person, says otherwise. */
  khongDat?: boolean
  /** `YYYY-MM-DD` or '', never null: other pages ask for a range of it. */
  nextCalibDate?: string
  controlType?: 'hieuchuan' | 'kiemdinh' | ''
  /** `SVR_ML`, `LATEX_TSC` …: the tests that use the device. Older records may hold an empty list. */
  indicators?: Record<string, boolean> | []
  /** Acceptance reports. */
  tepNghiemThu?: Attachment[]
  kiemTraTroLai?: ReturnCheck[]
  createdAt?: StoredDate
  createdBy?: string | null
  updatedAt?: StoredDate
  updatedBy?: string | null
}

/** `suco`: an incident. */
export type DeviceRecordKind = DeviceWork | 'suco'

/** `plan` is left out: its main work follows from these. */
export type DeviceBefore = Pick<LabDevice, 'id'> &
  Partial<
    Pick<
      LabDevice,
      | 'controlType'
      | 'cycleMonths'
      | 'calibDate'
      | 'nextCalibDate'
      | 'conclusion'
      | 'status'
      | 'uValue'
      | 'reqValue'
      | 'unit'
    >
  >

export interface DeviceRecord {
  id: string
  equipId: string
  loai: DeviceRecordKind
  /** `YYYY-MM-DD` */
  ngay: string
  /** Who did the work: a body or a person. */
  donVi?: string
  /** Number of the certificate or sheet. */
  soGiay?: string
  noiDung?: string
  /** When it is due again, by the certificate; '' when not said. */
  hanKeTiep?: string
  uValue?: number | null
  reqValue?: number | null
  unit?: string
  ketQua?: 'Đạt' | 'Không đạt' | ''
  fileUrl?: string
  fileName?: string
  filePath?: string
  /** Written by the next-step engine alone. */
  buocTiep?: Record<string, StepTick>
  /** What this record changed in the register, as it stood there before; `id`: of which device. */
  truoc?: DeviceBefore
  createdAt?: StoredDate
  createdBy?: string | null
  updatedAt?: StoredDate
  updatedBy?: string | null
}

/** Thermometers and weights have the longest cycles. */
const LONGEST_CYCLE = 120
/** In the unit of the device, from grams to micrograms. */
const uncertainty = { is: 'number', min: 0, max: 1_000_000, usual: [0, 1000] } as const

export const DEVICE_FIELDS: Declaration<LabDevice> = {
  name: 'qualityEquipment',
  holds: {
    code: { is: 'code', label: 'Mã thiết bị' },
    year: { is: 'year', label: 'Năm sản xuất', from: 1950, ahead: 1 },
    yearInUse: { is: 'year', label: 'Năm sử dụng', from: 1950, ahead: 1 },
    uValue: { ...uncertainty, label: 'Độ không đảm bảo đo U' },
    reqValue: { ...uncertainty, label: 'Yêu cầu sử dụng' },
    cycleMonths: {
      is: 'number',
      label: 'Chu kỳ',
      unit: 'tháng',
      min: 0,
      max: LONGEST_CYCLE,
      usual: [1, 60],
      whole: true,
    },
    // A first calibration may be planned.
    calibDate: { is: 'day', label: 'Mốc hiệu chuẩn', from: '1990-01-01', ahead: 731, usualPast: 2200 },
    nextCalibDate: { is: 'day', label: 'Hạn hiệu chuẩn', from: '1990-01-01', ahead: 4400 },
    kiemTraTroLai: {
      is: 'rows',
      label: 'Kiểm tra',
      of: { ngay: { is: 'day', label: 'Ngày', from: '1990-01-01', ahead: 1 } },
    },
  },
  maps: ['plan', 'indicators'],
  tables: ['tepNghiemThu'],
  others: 'text',
}

export const DEVICE_RECORD_FIELDS: Declaration<DeviceRecord> = {
  name: EQUIPMENT_RECORDS,
  holds: {
    // Done, not planned; a device's clock may run ahead at midnight.
    ngay: { is: 'day', label: 'Ngày thực hiện', from: '1990-01-01', ahead: 1, usualPast: 1900 },
    hanKeTiep: { is: 'day', label: 'Hạn kế tiếp', from: '1990-01-01', ahead: 3700, usual: 1900 },
    uValue: { ...uncertainty, label: 'U' },
    reqValue: { ...uncertainty, label: 'Yêu cầu sử dụng' },
    ketQua: { is: 'choice', label: 'Kết quả', of: ['Đạt', 'Không đạt', ''] },
  },
  rising: [['ngay', 'hanKeTiep']],
  maps: ['truoc'],
  others: 'text',
}
