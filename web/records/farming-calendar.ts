// The farming calendar: what work is due in which months, and the tasks that each lot got of it for a year.
import type { Declaration } from './declaration'

/** Templates, by their code. */
export const FARMING_TEMPLATES = 'sanluong_nongvu_mau'
/** One document for each lot and year, "2026__VA10.12022". */
export const FARMING_PLANS = 'sanluong_nongvu_kh'

/** Months 1 to 12, the first not after the last. */
export interface MonthWindow {
  tu: number
  den: number
}

export interface FarmingTemplate {
  id: string
  /** Its code; older records have only the id. */
  ma?: string
  ten: string
  /** Work group. */
  nhom?: string
  /** Gardens in tapping, not yet tapped, or both; '' : both. */
  apDung?: 'KD' | 'KTCB' | 'TAT_CA' | ''
  /** Years of age, the planting year being year 1; 0 or none: no bound. */
  tuoiTu?: number | null
  tuoiDen?: number | null
  /** "lo": given to lots; anything else is a milestone that is only shown. */
  capDo?: string
  /** Hidden. */
  an?: boolean
  dot?: MonthWindow[]
  hangThang?: boolean
  /** Times in each window. */
  lap?: number
  dvt?: string
  /** "dt": the planned quantity is the lot's area. */
  klTheo?: string
  kichHoat?: string
  suKien?: string
  /** The minutes that accept the work: "bonphan" or a kind of farm work; '' : the team's own report completes it. */
  loaiBB?: string
  /** Of disease control: the disease that the minutes must name. */
  bbBenh?: string
  tieuChi?: string
  /** Technical basis. */
  canCu?: string
  thuTu?: number
  updatedAt?: string
  updatedBy?: string | null
  updatedByName?: string
}

const month = { is: 'number', min: 1, max: 12, whole: true } as const
export const FARMING_TEMPLATE_FIELDS: Declaration<FarmingTemplate> = {
  name: FARMING_TEMPLATES,
  holds: {
    // Each lot gets a task for each time.
    lap: { is: 'number', label: 'Số lần mỗi đợt', min: 0, max: 50, whole: true },
    dot: {
      is: 'rows',
      label: 'Đợt',
      of: { tu: { ...month, label: 'từ tháng' }, den: { ...month, label: 'đến tháng' } },
    },
  },
}

interface Said {
  by: string | null
  byName: string
  /** ISO time. */
  at: string
}
export interface DoneReport extends Partial<Said> {
  ngay: string
  kl: number | null
  ghiChu?: string
  /** From the fertiliser diary: never stored. */
  nhatKy?: true
}

export interface FarmingTask {
  /** Template, and the running number of its tasks in this lot and year. */
  ma: string
  lan: number
  tu: string
  den: string
  kl: number | null
  /** Its window had ended before it was planned. */
  truocLap?: true
  baoXong?: DoneReport
  hoan?: Said & { lyDo: string }
}

export interface FarmingPlan {
  id: string
  nam: number
  loCode: string
  loKey: string
  idphongban: string
  idbophan: string
  vc: 'KD' | 'KTCB'
  viec: FarmingTask[]
  updatedAt?: string
  updatedBy?: string | null
  updatedByName?: string
}
