// People who tap: `cansanluong_workers`; and the tapping sessions: `cansanluong_phiencao`. Times are ISO texts.

import type { Declaration } from './declaration'

export interface Worker {
  /** Code in capitals, a prefix by `loai_cn` and five digits. Usually the document's id, but not in older records. */
  idnhanvien: string
  ten_nhanvien?: string
  /** Team; empty for people outside the production teams. */
  idphongban?: string
  /** Reception point. */
  idbophan?: string
  /** Kind of worker, which chose the code's prefix. */
  loai_cn?: string
  /** An account that stands for a group, not for one person. */
  la_daidien?: boolean
  /** Days `YYYY-MM-DD`. The leaving day is the last one at work: seasonal workers have theirs from the start. */
  ngay_vao_lam?: string
  ngay_nghi_viec?: string
  gioi_tinh?: string
  ngay_sinh?: string
  que_quan?: string
  chuc_vu?: string
  /** Department and section as the personnel file names them, for people of no production team. */
  phongBanHS?: string
  boPhanHS?: string
  /** Hidden from lists and weighing stations; the record stays and can be restored. */
  la_archived?: boolean
  archivedAt?: string
  archivedBy?: string
  archiveReason?: string
  restoredAt?: string
  restoredBy?: string
  createdAt?: string
  createdBy?: string
  updatedAt?: string
  updatedBy?: string
  source?: 'them-tay' | 'import-excel' | 'import-nhansu'
}

/** Codes that workers had before; nobody gets them again. By the code. */
export const FORMER_CODES = 'cansanluong_ma_cu'
export interface FormerCode {
  idnhanvien: string
  /** The code of the same person by now. */
  maMoi: string
  /** ISO text. */
  at: string
}

export const hasLeft = ({ la_archived, ngay_nghi_viec }: Partial<Worker>, day: string) =>
  !!la_archived || (!!ngay_nghi_viec && ngay_nghi_viec.slice(0, 10) < day)

/** Nobody begins to tap as a child. */
export const birthDay = { is: 'day', label: 'Ngày sinh', from: '1925-01-01', ahead: -15 * 365 } as const
export const firstDay = { is: 'day', label: 'Ngày vào làm', from: '1955-01-01', ahead: 92, usual: 31 } as const
export const leavingDay = { is: 'day', label: 'Ngày nghỉ việc', from: '1955-01-01', ahead: 366, usual: 92 } as const

export const WORKER_DAYS_FIELDS: Declaration<Worker> = {
  name: 'cansanluong_workers',
  holds: {
    idnhanvien: { is: 'code', label: 'Mã nhân viên' },
    ngay_sinh: birthDay,
    ngay_vao_lam: firstDay,
    ngay_nghi_viec: leavingDay,
  },
  rising: [
    ['ngay_sinh', 'ngay_vao_lam'],
    ['ngay_vao_lam', 'ngay_nghi_viec'],
  ],
}

/** One of the days of the tapping rota, A to D. No screen writes these. */
export interface TappingSession {
  /** Code; without it the document's id. */
  idphiencao: string
  ten_phiencao?: string
}
