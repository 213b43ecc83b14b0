// Internal audits of the management system: plans with their questions and answers, the question sets, and the
// nonconformities as the management system reads them in the shared register.
import type { Declaration } from './declaration'
import type { SharedStatus } from './shared-register'
import type { StoredDate } from './values'

export const ISO_AUDIT_PLANS = 'isoAuditPlans'
/** The question sets that the company has changed, by standard. */
export const QUESTION_SETS = 'isoConfig/auditChecklists'

export interface Question {
  clause: string
  question: string
}
/** Passed, a small or large nonconformity, not applicable; '' for not answered. */
export type Result = '' | 'pass' | 'minor' | 'major' | 'na'
export interface AuditItem extends Question {
  status?: Result
  evidence?: string
  note?: string
}

export interface AuditPlan {
  id: string
  name?: string
  standard?: string
  department?: string
  /** `YYYY-MM-DD` */
  plannedDate?: string
  auditorUid?: string
  scope?: string
  /** Missing: planned. A completed audit is final. */
  status?: 'planned' | 'in_progress' | 'completed'
  /** Copied from the question set when the plan was made: their places never change. */
  checklist?: AuditItem[]
  conclusion?: string
  completedAt?: StoredDate
  completedBy?: string
  createdAt?: StoredDate
  createdBy?: string
  updatedAt?: StoredDate
  updatedBy?: string
}

export const AUDIT_PLAN_FIELDS: Declaration<AuditPlan> = {
  name: 'isoAuditPlans',
  holds: {
    plannedDate: { is: 'day', label: 'Ngày đánh giá', from: '2000-01-01', ahead: 1096, usual: 400, usualPast: 92 },
    status: { is: 'choice', label: 'Trạng thái', of: ['planned', 'in_progress', 'completed'] },
  },
}

export interface NcrStep {
  /** ISO time. */
  at: string
  /** A key of `NCR_ACTION_LABELS`. */
  action: string
  by: string
  note: string
}

/** What the management system's entries of the shared register hold; the laboratory's hold more (`CORRECTIONS_FIELDS`). */
export const NCR_FIELDS: Declaration<Nonconformity> = {
  name: 'isoNCRs',
  holds: {
    dueDate: { is: 'day', label: 'Hạn khắc phục', from: '2000-01-01', ahead: 1830, usual: 400, usualPast: 31 },
    verifyDueDate: {
      is: 'day',
      label: 'Ngày kiểm lại hiệu lực',
      from: '2000-01-01',
      ahead: 1830,
      usual: 800,
      usualPast: 31,
    },
  },
}

/** An entry of the register `ISO_NCRS`. Those of the laboratory carry its own fields as well. */
export interface Nonconformity {
  id: string
  ncrCode?: string
  /** Missing: open. */
  status?: SharedStatus | ''
  severity?: string
  description?: string
  clause?: string
  evidence?: string
  immediateAction?: string
  assigneeUid?: string
  dueDate?: string
  rootCause?: string
  similarCheck?: string
  correctiveAction?: string
  verifyDueDate?: string
  effectiveness?: '' | 'effective' | 'not_effective'
  verifyNote?: string
  verifiedBy?: string
  verifiedAtStr?: string
  verifiedAt?: StoredDate
  history?: NcrStep[]
  /** The audit and its question from which it was raised. */
  sourcePlanId?: string
  sourceItemIdx?: number
  createdAt?: StoredDate
  createdBy?: string
  updatedAt?: StoredDate
  /** `lab17025`: the laboratory's, which edits it on its own page. */
  domain?: string
  labKind?: string
  /** Signed scans of a corrective action: with one it is locked. */
  tepDaKy?: unknown[]
}
