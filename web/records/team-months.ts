// The sheet by which the company accepts a team's work of a month: `sanluong_klnt`, one document for each month and team.

/** "2026-05__DV.VA" */
export const TEAM_MONTHS = 'sanluong_klnt'

/** Accepted latex of the month in kg: dry, and fresh with an F. */
export interface TeamOutput {
  nuoc: number
  chen: number
  day: number
  dong: number
  nuocF: number
  chenF: number
  dayF: number
  dongF: number
  /** All dry rubber; of it on weekdays and on Sundays. */
  tong: number
  thuong: number
  cn: number
  /** Days with output. */
  ngay: number
  /** Names of the units in the weighbridge system. */
  donVi: string[]
}

export interface WorkLine {
  nd: string
  dvt: string
  kl: number
  gc: string
}

/** What nobody types: reckoned anew at each reading, and kept as it is when the sheet is locked. */
export interface TeamFigures {
  sl: TeamOutput
  /** Dry kg that were returned to the team, or taken. */
  quiTra: number
  khNam: number | null
  cv: WorkLine[]
  /** Tappers that were graded, in all and by grade. */
  tn: { tong: number; loai: Record<string, number> }
  soChuyen: number
  nguon: 'server' | 'harvestData'
}

export interface ExtraRow {
  /** Its own, so that two people's rows stay apart. */
  id: string
  nd: string
  dvt: string
  kl: number | null
  gc: string
}
export interface Score {
  diem: number | null
  nx: string
  /** The suggestion that was taken over. As long as the remark says the same, nobody has written it himself. */
  goiY?: string
}

/** What people enter. */
export interface TeamEntries {
  /** The month's plan in tonnes. */
  kh: { thang: number | null }
  /** Man-days of loading latex, samples for the TSC. */
  cong: { doMu: number | null; tsc: number | null }
  /** Items of section II, and their remarks. */
  iii: Record<string, number | null>
  iiiGc: Record<string, string>
  slRieng: ExtraRow[]
  cvRieng: ExtraRow[]
  cd: {
    p3: Score[]
    p4: Score[]
    ngay: string
    khNam: number | null
    tgs: string
    daiDien: string
    canCu: string
    danhGia: string
    tonTai: string
    kienNghi: string
  }
  /** Title and name of who signs for the team. */
  kyCd: string
  kyTen: string
}

export interface TeamMonth extends TeamEntries {
  thang: string
  doiId: string
  doiTen: string
  /** Locked: administrators alone change it. */
  chot: boolean
  soLieu?: TeamFigures | null
  chotAt?: string
  chotBy?: string | null
  chotByName?: string
  moChotAt?: string
  moChotByName?: string
  createdAt?: string
  createdBy?: string | null
  updatedAt?: string
  updatedBy?: string | null
  updatedByName?: string
}
