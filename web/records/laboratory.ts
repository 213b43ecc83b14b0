// The quality laboratory: the collections of its large lists, how devices follow them, and who works there.
import type { Declaration } from './declaration'
import { QTY_RULES } from './laboratory-plan'
import type { StoredDate } from './values'

export const SAMPLES = 'qualitySamples'
export const RECEIVE_LOG = 'qualityReceiveLog'
export const LATEX_SAMPLES = 'qualityLatexSamples'
export const LATEX_RECEIVE_LOG = 'qualityLatexReceiveLog'
export const TESTS_SVR = 'qualityTestsSVR'
export const TESTS_LATEX = 'qualityTestsLatex'
export const LAB_EQUIPMENT = 'qualityEquipment'
export const LAB_ASSIGNMENTS = 'qualityRoleAssignments'
export const PRODUCTS = 'categoryProducts'
export const SAMPLING_TRACKING = 'qualitySamplingTracking'

/** Every write to these lists carries the server's time as `_syncAt`: by it other programs read only what changed. */
export const stampedLists: readonly string[] = [SAMPLES, TESTS_SVR, SAMPLING_TRACKING, QTY_RULES]

/** Its `n` rises when documents of these lists are deleted: then those programs read the whole list again. */
export const SYNC_EPOCH = 'qualitySyncMeta/epoch'

/** The oldest build of the laboratory page that may still write: `{ minVersion }`. */
export const VERSION_GATE = 'appConfig/qlclVersionGate'

/** Main performer, substitute, may perform, under supervision. Older records say `true` for the first. */
export type LabLevel = 'chinh' | 'R' | 'C' | 'G' | boolean
export type LabPermission =
  | 'canInput'
  | 'canEdit'
  | 'canDelete'
  | 'canApprove'
  | 'canReport'
  | 'canAIFill'
  | 'canEditSampleQty'
  | 'canManageHR'

/** What somebody does in the laboratory, for a time. */
export interface LabAssignment {
  id: string
  /** Account id; older records hold the e-mail or the user name. */
  userId?: string
  name?: string
  position?: string
  svrIndicators?: Record<string, LabLevel>
  latexIndicators?: Record<string, LabLevel>
  congViec?: Record<string, LabLevel>
  permissions?: Partial<Record<LabPermission, boolean>>
  /** `YYYY-MM-DD`; empty: without end. */
  validFrom?: string | null
  validTo?: string | null
  note?: string
  deleted?: boolean
  createdAt?: StoredDate
  updatedAt?: StoredDate
  updatedBy?: string | null
}

export const ASSIGNMENTS_FIELDS: Declaration<LabAssignment> = {
  name: LAB_ASSIGNMENTS,
  holds: {
    validFrom: { is: 'day', label: 'Từ ngày', from: '1990-01-01', ahead: 366 },
    validTo: { is: 'day', label: 'Đến ngày', from: '1990-01-01', ahead: 18_300 },
  },
  rising: [['validFrom', 'validTo']],
  maps: ['svrIndicators', 'latexIndicators', 'congViec', 'permissions'],
  others: 'text',
}

/** What an account may do by its assignments; the document's id is the account's. Written by the server alone. */
export const LAB_RIGHTS = 'qualityPermIndex'
export interface LabRights {
  canManageHR: boolean
  canApprove: boolean
  assigned: boolean
  /** Ids of the assignments behind it. */
  assignments: string[]
  updatedAt?: StoredDate
  updatedBy?: string
}

/** A factory as the laboratory names it: a department, by its code. */
export interface LabFactory {
  id: string
  code?: string
  name?: string
  description?: string
  manager?: string
  phone?: string
  active?: boolean
}

/** On the device, until they are sent: readings of the test sheets, and an account's new records of a register. */
export const LAB_READINGS = 'qualityTests__waiting'
export const labRecords = (register: string, uid: string) => `${register}__local_${uid}`
