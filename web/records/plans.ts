// What yield is measured by, each year: plans of the teams and of latex purchases, `sanluong_kehoach_sl`, and dry rubber
// that is returned to a team outside the weighings, `sanluong_quitra`. Times are ISO texts.
import type { Declaration } from './declaration'

/** The document's id is the year: "2026". */
export const YEAR_PLANS = 'sanluong_kehoach_sl'
export const RUBBER_RETURNS = 'sanluong_quitra'

export interface YearPlan {
  year: number
  /** By team, in kg of dry rubber: for the year and for each month. */
  doi?: Record<string, { khNam?: number; khThang?: number }>
  /** The company's plan as the parent group gave it, in tonnes. */
  khTapDoan?: number | null
  updatedAt?: string
  updatedBy?: string
  thuMua?: PurchasePlan
}

/** Latex purchases in tonnes: of the year, and by month "1" to "12". */
export interface PurchasePlan {
  khNamTan?: number | null
  khThangTan?: Record<string, number>
  updatedAt?: string
  updatedBy?: string
}

export interface ReturnedRubber {
  year: number
  /** "01" to "12" */
  month: string
  idphongban: string
  /** Name of the team when it was entered. */
  tenDoi: string
  /** Dry kg; may be negative. */
  amount: number
  note: string
  createdAt: string
  createdBy: string
}

/** Of a year, wherever they stand in its plan: by team in kg of dry rubber, of the company and of purchases in tonnes. */
export const PLAN_FIGURES_FIELDS: Declaration<{
  [Name in 'khNam' | 'khThang' | 'khTapDoan' | 'khNamTan']: number | null
}> = {
  name: YEAR_PLANS,
  holds: {
    khNam: { is: 'number', label: 'Kế hoạch năm', unit: 'kg', min: 0, max: 50_000_000, usual: [10_000, 5_000_000] },
    khThang: { is: 'number', label: 'Kế hoạch tháng', unit: 'kg', min: 0, max: 10_000_000, usual: [1_000, 800_000] },
    khTapDoan: {
      is: 'number',
      label: 'Kế hoạch Tập đoàn giao',
      unit: 'tấn',
      min: 0,
      max: 200_000,
      usual: [100, 60_000],
    },
    khNamTan: { is: 'number', label: 'Kế hoạch thu mua', unit: 'tấn', min: 0, max: 200_000, usual: [10, 60_000] },
  },
}

export const RETURNED_RUBBER_FIELDS: Declaration<ReturnedRubber> = {
  name: RUBBER_RETURNS,
  holds: {
    year: { is: 'year', label: 'Năm', from: 2000, ahead: 1 },
    month: { is: 'choice', label: 'Tháng', of: Array.from({ length: 12 }, (_, at) => String(at + 1).padStart(2, '0')) },
    amount: { is: 'number', label: 'Số lượng', unit: 'kg', min: -500_000, max: 500_000, usual: [-5_000, 20_000] },
  },
}
