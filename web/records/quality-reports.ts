// Quality reports of the laboratory: signed by two people, then published with the results of their lots.
import type { Declaration } from './declaration'
import type { SvrIndicator } from './laboratory-samples'

export const QUALITY_REPORTS = 'qualityReports'
/** Who tests, compiles and approves. Administrators write it. */
export const APPROVAL_SETTINGS = 'appConfig/qualityApprovalConfig'

/** What buyers see of a lot: its result as it was published, one document for each production lot. */
export const LOT_RESULTS = 'qualityLotResults'
/** By production year, the lots whose results nobody changes. The server keeps it after each change of a report. */
export const PUBLISHED_LOTS = 'qualityPublishedLots'
/** By year, the last number that a published report got. */
export const REPORT_NUMBERS = 'qualityReportNumbers'

/** People are account ids. */
export interface ApprovalSettings {
  /** Testers work on nothing but the indicators that are given to them. */
  strictIsolation: boolean
  knvByIndicator: Partial<Record<string, string[]>>
  /** Compilers: they draw reports up and sign first. */
  tkklUids: string[]
  /** Approvers: they sign second, or send a report back. */
  tpknUids: string[]
  /** Only kept here: requests go through the settings that all pages share. */
  signEndpoint: string
  /** First production day of the reports that are drawn up by themselves. */
  autoFrom: string
}

export type ReportStatus =
  | 'DRAFT'
  | 'PENDING_APPROVAL'
  | 'APPROVED'
  | 'PUBLISHED'
  | 'REJECTED'
  | 'AMENDED'
  | 'SUPERSEDED'

export interface ReportedLot {
  /** The laboratory's number, of the year in which the report's lots were produced. */
  pkn: string
  /** The factory's number with its suffix. */
  nm: string
  grade: string
  factory: string
  source: string
  required: SvrIndicator[]
  /** Required, and without a result. */
  missing: SvrIndicator[]
  /** The verdict when the report was drawn up; none while results are missing. */
  ketLuan?: 'A' | 'B' | 'RH'
  /** Tells whether the lot still has the results that the report's PDF shows. */
  seal?: string
  withdrawn?: boolean
  withdrawnAt?: string
  withdrawnBy?: string | null
  withdrawnByName?: string
  withdrawnReason?: string
}

/** A place for a signature on the last page: millimetres from its upper left corner. */
export interface SignAnchor {
  /** The compiler's, or the approver's. */
  role: 'TKKL' | 'TPKN'
  /** From 1. */
  page: number
  x: number
  y: number
  width: number
  height: number
}

export interface ReportStep {
  action: string
  actor: string | null
  actorName: string
  timestamp: string
  note: string
}

/** Times are ISO texts, days `YYYY-MM-DD`. */
export interface QualityReport {
  id: string
  type: 'SVR' | 'LATEX'
  /** '': all factories. */
  factory: string
  /** '': all sources. */
  materialSource: string
  /** Production day of the lots. */
  sampleDate: string
  /** Older reports over a period have these instead. */
  fromDate?: string
  toDate?: string
  standard: string
  status: ReportStatus
  createdBy: string | null
  createdByName: string
  createdAt: string
  updatedAt?: string
  lotsSnapshot: ReportedLot[]
  signAnchors: SignAnchor[]
  /** '' until the report is published. */
  certNumber: string
  history: ReportStep[]
  draftPdfUrl: string
  signedPdfUrl: string
  finalPdfUrl: string
  rejectReason?: string
  rejectedBy?: string | null
  rejectedByName?: string
  rejectedAt?: string
  /** A lot was withdrawn after the report had been published. */
  needsAmendment?: boolean
  publishedAt?: string
  /** Drawn up by itself, for a block of factories; `lan` counts the supplements of a day. */
  auto?: boolean
  khoi?: 'VA' | 'MO' | 'CTY'
  lan?: number
  /** An amendment names the report that it replaces, by id and number. */
  amends?: string
  amendsNumber?: string
  /** The amendment that took its place. */
  amendedBy?: string
}

export interface PublishedCheck {
  name: string
  /** Value and limit as they are shown. */
  display: string
  limit: string
  status: 'A' | 'B' | 'RH' | 'no_data'
  /** The result itself; the others are figures of the same indicator. */
  primary: boolean
  method: string
}

/** Days are `YYYY-MM-DD`, times ISO texts. */
export interface LotResult {
  factory: string
  grade: string
  batchNM: string
  materialSource: string
  materialSuffix: string
  lotCode: string
  /** The laboratory's number, of the year of production. */
  pkn: string
  productionDate: string
  /** The finished lot that had this number when the result was published; older results know none. */
  lotId?: string
  testDate: string
  standard: string
  status: 'pending' | 'A' | 'B' | 'RH'
  statusText: string
  indicators: PublishedCheck[]
  certNumber: string
  reportId: string
  reportType: string
  publishedAt: string
  /** Of the whole report: it names other lots too, so strangers do not get it. */
  finalPdfUrl: string
  updatedAt: string
}

export const QUALITY_REPORT_FIELDS: Declaration<QualityReport> = {
  name: QUALITY_REPORTS,
  lacking: { lotsSnapshot: [] },
  holds: { lan: { is: 'number', label: 'Bổ sung', min: 0, whole: true } },
  tables: ['lotsSnapshot', 'signAnchors', 'history'],
  others: 'text',
}

/** Of a production year: the published reports that hold a lot, with its production day, by the laboratory's number. */
export interface PublishedLots {
  lots: Record<string, Record<string, string>>
}

/** Where its files lie: the draft, the one with the compiler's signature, the published one. */
export const reportFile = (id: string, name: 'draft' | 'signed-1' | 'final') => `${QUALITY_REPORTS}/${id}/${name}.pdf`

/** Published reports lock their lots. */
export const isPublished = ({ status }: Pick<QualityReport, 'status'>) => status === 'PUBLISHED' || status === 'AMENDED'
