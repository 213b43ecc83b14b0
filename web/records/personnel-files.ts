// Personnel files of workers: `sanluong_nhansu`, one for each worker code, with personal data in a private part below it.
// Days are `YYYY-MM-DD`, times ISO texts. The document's id is
// `personnelFileId` of the code (`sanluong/workforce/core/worker-codes`).
import type { Declaration } from './declaration'
import { birthDay, firstDay, leavingDay } from './workers'

/** The files, and the personnel office's own catalogs of departments and sections. */
export const COL_HR = {
  nhansu: 'sanluong_nhansu',
  phongban: 'sanluong_nhansu_phongban',
  bophan: 'sanluong_nhansu_bophan',
} as const

/** The private part of a file is the one document `PII_DOC` of this collection under it. */
export const PII_SUB = 'private'
export const PII_DOC = 'info'

/** What only the private part holds: identity card, bank account, social and health insurance. */
export const PII_KEYS = [
  'cccd',
  'cccdNgayCap',
  'cccdNoiCap',
  'soTaiKhoan',
  'nganHang',
  'maSoThue',
  'soBHXH',
  'soBHYT',
  'noiKhamBHYT',
] as const
/** The same data under the names of older files: taken out of a file whenever it is written. */
export const SENSITIVE_KEYS = ['cmnd', 'soCMND', 'soCCCD', 'stk', 'bhxh', 'bhyt', 'mst'] as const

export interface WorkPeriod {
  /** From, to and what, as somebody typed them: "03/2015", "nay". */
  tu: string
  den: string
  nd: string
}

export interface PersonnelFile {
  /** Worker code. */
  maNV: string
  hoTen?: string
  /** Names of department, section and position, and the unit and reception point that bear the first two. */
  phongBan?: string
  boPhan?: string
  chucVu?: string
  idphongban?: string
  idbophan?: string
  /** Official first day, first day of probation, leaving day. */
  ngayChinhThuc?: string
  tvTu?: string
  ngayNghi?: string
  photoUrl?: string
  workHistory?: WorkPeriod[]
  source?: 'import'
  updatedAt?: string
  updatedBy?: string
}

export const FILE_DAYS_FIELDS: Declaration<PersonnelFile & { ngaySinh?: string; cccdNgayCap?: string }> = {
  name: COL_HR.nhansu,
  holds: {
    ngaySinh: birthDay,
    tvTu: { ...firstDay, label: 'Thử việc từ' },
    ngayChinhThuc: { ...firstDay, label: 'Ngày làm việc chính thức', usual: 92 }, // after two months on trial
    ngayNghi: leavingDay,
    cccdNgayCap: { is: 'day', label: 'Ngày cấp', from: '1976-01-01', ahead: 0 },
  },
}

export type PrivatePart = { maNV?: string } & Partial<Record<(typeof PII_KEYS)[number], string>>

/** A department or section of the personnel office. */
export interface HrUnit {
  ma: string
  ten: string
  /** Place in the order, as written. */
  stt: string
  /** Of a department: the unit above. Of a section: its department. */
  donViTrucThuoc?: string
  phongBan?: string
  updatedAt: string
}
