// What the laboratory keeps to show that its results are right.
import type { Attachment } from './attachments'
import type { Declaration } from './declaration'
import { dueDay, pastDay, type RegisterRecord } from './laboratory-registers'
import type { StoredDate } from './values'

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
  /** As the method was called then; older ones have none. */
  testMethod?: string
  performerId: string
  evaluatorId: string
  /** As they were called then; older ones have none. */
  performerName?: string
  evaluatorName?: string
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

/** Satisfactory; questionable; unsatisfactory. */
export type PtSymbol = 'Đạt' | '1*' | '2*'
export interface PtRow {
  /** Key of the indicator. */
  ma: string
  /** As the method was called when the result was entered; older ones have none. */
  phuongPhap?: string
  nguoiThucHien: string
  kqPhong: number | null
  /** Assigned value and standard deviation of the round. */
  giaTriGan: number | null
  sd: number | null
  z: number | null
  /** Typed from the provider's report, and never reckoned again. */
  zTay?: boolean
  kyHieu: PtSymbol | null
  kyHieuTay?: boolean
  hoSo: Attachment[]
  ghiChu: string
  correctiveActionId?: string
}
export interface PtRound extends Round {
  /** Rounds without one are of "SVR". */
  nhom?: 'SVR' | 'Latex'
  chuongTrinh: string
  nhaCungCap: string
  tuNgay: string
  denNgay: string
  chiTieu: PtRow[]
  /** Registration, assignment, report of the provider, other papers. */
  tepDangKy?: Attachment[]
  tepPhanCong?: Attachment[]
  tepBaoCao?: Attachment[]
  tepKhac?: Attachment[]
  createdBy?: string
  updatedBy?: string
}

/** Internal audits, and assessments by outside bodies. */
export const AUDIT_ROUNDS = 'qlclAuditRounds'
export interface Finding {
  /** Of its own in the round; older ones get theirs when they are read. */
  id: string
  /** "NC1-02" */
  ma: string
  mucDo: string
  dieuKhoan: string
  boPhan: string
  moTa: string
  /** The corrective action that was raised for it. */
  carId?: string
}
const auditFiles = [
  'tepKeHoach',
  'tepLich',
  'tepGhiChep',
  'tepBaoCao',
  'tepTongHop',
  'tepThongBao',
  'tepPhanCong',
  'tepBanKy',
] as const
export type AuditFiles = (typeof auditFiles)[number]
export interface AuditRound extends Round, Partial<Record<AuditFiles, Attachment[]>> {
  /** Rounds without one are internal. */
  loai?: 'noibo' | 'benngoai'
  /** Names an outside assessment. */
  tenDot: string
  hinhThuc: string
  tuNgay: string
  denNgay: string
  /** The outside body. */
  toChuc: string
  /** The lead auditor of an internal one, by id. */
  truongDoan: string
  thanhVien: string
  phamVi: string
  phatHien: Finding[]
  ghiChu: string
  createdBy?: string
  updatedBy?: string
}

export const METHOD_VALIDATIONS = 'qlclMethodValidation'
/** What a method can do for one grade: limits of repeatability and reproducibility, bias, expanded uncertainty. */
export const validationFigures = ['r', 'rPct', 'R', 'RPct', 'bias', 'U'] as const
export type ValidationFigure = (typeof validationFigures)[number]
export type ValidationEntry = Record<ValidationFigure, number | null>
/** By indicator, then by grade. */
export type ValidationTable = Record<string, Record<string, ValidationEntry>>

export interface UncertaintyFields {
  SR: number | null
  Sr: number | null
  n: number | null
  p: number | null
  ganDinh: number | null
  ptn: number | null
}
/** Raw results from which figures were reckoned, as they were pasted. */
export interface ValidationComputation {
  dan: string
  /** The grades of its columns. */
  hang: string[]
  /** Results of each analyst. */
  nLap: number
  gioiHan: Partial<Record<'r' | 'rPct' | 'R' | 'RPct', number | null>>
  u: Record<string, UncertaintyFields>
  phienBan: string
  luc: string
  nguoi: string
  tomTat: Record<string, unknown>[]
}

/** One issue of the table. */
export interface MethodValidation extends RegisterRecord {
  version: string
  effectiveDate: string
  decisionRef: string
  reference: string
  note: string
  status: 'draft' | 'active' | 'superseded'
  data: ValidationTable
  tinhToan?: Record<string, ValidationComputation>
  /** Files by dossier. */
  tepHoSo?: Record<string, Attachment[]>
  plan?: Record<string, string>
  conditions?: Record<string, string | boolean | null>
  decision?: Record<string, string | null>
  supersededBy?: string
  supersededAt?: StoredDate
  createdBy?: string | null
  updatedBy?: string | null
}

/** The company's profile; `docCodes` holds its codes of ISO documents. */
export const COMPANY_PROFILE = 'companyProfile/main'

export const ASSURANCE_PLAN_FIELDS: Declaration<AssurancePlan> = {
  name: ASSURANCE_PLANS,
  holds: {
    year: { is: 'year', label: 'Năm', from: 2000, ahead: 2, texts: true },
    planItems: {
      is: 'rows',
      label: 'Chỉ tiêu',
      by: ['indicator'],
      of: {
        frequency: { is: 'number', label: 'Tần suất', unit: 'lần/năm', min: 0, max: 366, whole: true, usual: [1, 60] },
      },
    },
  },
  others: 'text',
}

export const EVALUATIONS_FIELDS: Declaration<Evaluation> = {
  name: EVALUATIONS,
  holds: { evalDate: pastDay('Ngày đánh giá') },
  tables: ['rows'],
  others: 'text',
}

export const VALIDATIONS_FIELDS: Declaration<MethodValidation> = {
  name: METHOD_VALIDATIONS,
  holds: { effectiveDate: { is: 'day', label: 'Ngày hiệu lực', from: '1990-01-01', ahead: 366 } },
  maps: ['data', 'tinhToan', 'tepHoSo', 'plan', 'conditions', 'decision'],
  others: 'text',
}

export const PT_ROUNDS_FIELDS: Declaration<PtRound> = {
  name: PT_ROUNDS,
  holds: {
    nam: { is: 'year', label: 'Năm', from: 2000, ahead: 1 },
    dot: { is: 'number', label: 'Đợt', min: 1, max: 99, whole: true },
    tuNgay: dueDay('Từ ngày', 2),
    denNgay: dueDay('Đến ngày', 2),
    chiTieu: {
      is: 'rows',
      label: 'Chỉ tiêu',
      of: {
        kqPhong: { is: 'number', label: 'Kết quả' },
        giaTriGan: { is: 'number', label: 'Giá trị gán' },
        sd: { is: 'number', label: 'Độ lệch chuẩn', min: 0 },
        z: { is: 'number', label: 'z' },
      },
    },
  },
  rising: [['tuNgay', 'denNgay']],
  lacking: { chiTieu: [] },
  tables: ['tepDangKy', 'tepPhanCong', 'tepBaoCao', 'tepKhac'],
  others: 'text',
}

export const AUDIT_ROUNDS_FIELDS: Declaration<AuditRound> = {
  name: AUDIT_ROUNDS,
  holds: {
    nam: { is: 'year', label: 'Năm', from: 2000, ahead: 1 },
    dot: { is: 'number', label: 'Đợt', min: 1, max: 99, whole: true },
    tuNgay: dueDay('Từ ngày', 2),
    denNgay: dueDay('Đến ngày', 2),
  },
  rising: [['tuNgay', 'denNgay']],
  tables: ['phatHien', ...auditFiles],
  others: 'text',
}
