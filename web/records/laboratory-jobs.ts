// Issued versions of the laboratory's table of jobs: who did what at which level, from a day on. They are only added.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

/** They lie among the laboratory's settings, under ids that begin so. */
export const ISSUED_JOBS = 'pccv_'

type Levels = Record<string, string>

/** A person's jobs; only those with a level are named. */
export interface JobRow {
  name: string
  /** As it was called then. */
  position: string
  svr: Levels
  ltx: Levels
  cv: Levels
}

export interface IssuedJobTable {
  id: string
  loai: 'pccv'
  mauBieu: string
  /** Without "/PCCV-QLCL": 01/26. */
  so: string
  /** `YYYY-MM-DD` */
  ngayApDung: string
  ngayLap: string
  rows: JobRow[]
  /** The version in force before. */
  thayTheSo: string | null
  thayTheNgay: string | null
  createdBy: string | null
  createdByName: string | null
  createdAt?: StoredDate
  deleted?: boolean
}

export const JOBS_FIELDS: Declaration<IssuedJobTable> = {
  name: 'qualitySettings',
  holds: { ngayApDung: { is: 'day', label: 'Áp dụng từ ngày', from: '2000-01-01', ahead: 366 } },
  texts: ['so', 'mauBieu', 'ngayLap'],
  tables: ['rows'],
}
