// Who tapped which panel from when to when, `cansanluong_phancong`, and the moves of workers, `cansanluong_luanchuyen`.
// Days are `YYYY-MM-DD`, times ISO texts.
import type { Declaration } from './declaration'

export const ASSIGNMENTS = 'cansanluong_phancong'
export const TRANSFERS = 'cansanluong_luanchuyen'

/** One worker on one panel; the ledger only grows: a change closes the line and opens another. */
export interface AssignmentLine {
  /** Panel code and tapping session. */
  phanCaoId: string
  phien: string
  idnhanvien: string
  /** Name when the line was opened. */
  tenNhanVien: string
  loId: string
  doiId: string
  toId: string
  /** First and last day, both included; null while the line is open. */
  tuNgay: string
  denNgay: string | null
  trangThai: 'active' | 'closed'
  /** Reason of the last opening or closing: "phancong", "taiphancong", "luanchuyen_doi", "nghi_viec" … */
  lyDo: string
  /** What opened the line: "manual", "transfer", "seed", "import-pc:" and the import's id; and what closed it. */
  source: string
  closedSrc?: string
  /** The panel that the worker left for this one. */
  thaythePhanCao?: string
  createdAt: string
  createdBy: string
  updatedAt?: string
}

export interface TransferRecord {
  idnhanvien: string
  tenNhanVien: string
  /** To another team, or to another reception point. */
  loai: 'doi' | 'to'
  tuDoi: string
  tuTo: string
  denDoi: string
  denTo: string
  ngayHieuLuc: string
  /** Done by the organisation or by the team. */
  capThucHien: 'tochuc' | 'doi' | ''
  nguoiThucHien: string
  ghiChu?: string
  /** Lines closed, panels freed and received. */
  soPhanCaoDong: number
  soGiaiPhong?: number
  soNhan?: number
  pairs?: { tu: string; den: string }[]
  createdAt: string
}

const day = (label: string) => ({ is: 'day', label, from: '2000-01-01', ahead: 731 }) as const

export const ASSIGNMENT_FIELDS: Declaration<AssignmentLine> = {
  name: ASSIGNMENTS,
  holds: { tuNgay: day('Từ ngày'), denNgay: day('Đến ngày') },
  texts: ['phanCaoId', 'phien', 'idnhanvien', 'tenNhanVien', 'loId', 'doiId', 'toId', 'lyDo', 'source'],
}
export const TRANSFERS_FIELDS: Declaration<TransferRecord> = {
  name: TRANSFERS,
  holds: { ngayHieuLuc: day('Ngày hiệu lực') },
  texts: ['idnhanvien', 'tenNhanVien', 'tuDoi', 'tuTo', 'denDoi', 'denTo', 'ghiChu'],
}
