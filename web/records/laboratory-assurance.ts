// What the laboratory keeps to show that its results are right.
import type { RegisterRecord } from './laboratory-registers'

export const ASSURANCE_PLANS = 'qlclAssurancePlan'
export interface PlanItem {
  /** Key of the indicator. */
  indicator: string
  /** Checks in the year. */
  frequency: number
  responsibleUserId: string
  note: string
}
/** One for each year. */
export interface AssurancePlan extends RegisterRecord {
  year: number | string
  planItems: PlanItem[]
  createdBy?: string | null
  updatedBy?: string | null
}

/** How near an analyst's repeated measurements are. */
export const EVALUATIONS = 'qlclAccuracyEvaluations'
export interface EvaluationRow {
  lot: string
  sampleNo: string
  result1: number | null
  result2: number | null
  /** The difference of the two. */
  deviationR: number | null
  /** The largest that the method allows. */
  allowedR: number | null
  pass: boolean
}
export interface Evaluation extends RegisterRecord {
  /** `YYYY-MM-DD` */
  evalDate: string
  location: string
  indicator: string
  grade: string
  /** Version of the validation that gave the limit. */
  mvVersion: string
  performerId: string
  evaluatorId: string
  conclusion: string
  rows: EvaluationRow[]
  overallResult: 'pass' | 'fail' | null
  status: 'draft' | 'signed'
  signedAt?: string | null
  signedByUserId?: string | null
  signedByName?: string | null
  createdBy?: string | null
  updatedBy?: string | null
  correctiveActionId?: string
  deleted?: boolean
}

/** Rounds of proficiency tests, and two older lists. */
export const PT_ROUNDS = 'qlclPTRounds'
export const OLDER_PT = 'qlclProficiencyTests'
export const PT_PROVIDERS = 'qlclPTProviders'
/** Rounds have a year and a number in it. */
export interface Round extends RegisterRecord {
  nam: number
  dot: number
  deleted?: boolean
}

export const AUDIT_ROUNDS = 'qlclAuditRounds'

export const METHOD_VALIDATIONS = 'qlclMethodValidation'

/** The company's profile; `docCodes` holds its codes of ISO documents. */
export const COMPANY_PROFILE = 'companyProfile/main'
