// What yield is measured by, each year: plans of the teams and of latex purchases, `sanluong_kehoach_sl`, and dry rubber
// that is returned to a team outside the weighings, `sanluong_quitra`. Times are ISO texts.

/** The document's id is the year: "2026". */
export const PLANS = 'sanluong_kehoach_sl'
export const RETURNED = 'sanluong_quitra'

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
