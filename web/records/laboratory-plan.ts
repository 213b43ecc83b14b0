// How many samples a lot needs: rules by factory, grade, material source and indicator, and the sampling plan's memory.
import type { SvrFlag } from './laboratory-samples'
import type { StoredDate } from './values'

export const QTY_RULES = 'qualitySampleQtyRules'
/** By grade and indicator, from before there were rules. */
export const QTY_SETTINGS = 'qualitySampleQtySettings/default'
export const SAMPLING_SEASONS = 'qualitySamplingSeasons'
/** Standards and decision rules, one document each. */
export const LAB_SETTINGS = 'qualitySettings'
export const UNCERTAINTY_SETTINGS = 'qualityUncertaintySettings/default'
/** `summary` counts the samples; `pendingLots` names lots that wait for results. */
export const LAB_STATS = 'qualityStats'

/** One version; a change is a new one, and a withdrawn one stays. */
export interface QtyRule {
  id: string
  factory: string
  grade: string
  /** '' for lots without a source. */
  materialSource?: string
  indicator: SvrFlag
  qty: number
  /** From this factory number on, in the year of `fromDate`; 0: by date. */
  fromBatchNM: number
  fromDate: string
  reason: string
  createdAt: string
  createdBy: string | null
  createdByName: string
  archivedAt?: string
  archivedBy?: string | null
  archivedByName?: string
}

export type InspectionMode = 'normal' | 'tight' | 'reduced'

/** The verdict of a lot, as the sampling plan follows it. */
export interface Tracking {
  id: string
  factory?: string
  factoryName?: string
  grade?: string
  materialSource?: string
  lotPKN?: string
  lotNM?: string
  date?: string
  /** Production day: its year belongs to `lotPKN`. */
  sampleDate?: string
  result?: 'A' | 'NA'
  qualifiesForReductionTrigger?: boolean
  archived?: boolean
  /** How it stood when it was written; shown only. */
  phase?: 1 | 2
  method?: 's' | 'sigma'
  mode?: InspectionMode
  autoCreated?: boolean
  autoSynced?: boolean
  /** "_auto", or who wrote it by hand: then no automatic writer changes it. */
  createdBy?: string
  createdAt?: StoredDate
  updatedAt?: StoredDate
  note?: string
  deletedAt?: StoredDate
  deletedBy?: string
  deletedByName?: string
  deleteReason?: string
  restoredAt?: string
  restoredBy?: string
}

export interface SamplingSeason {
  id: string
  factory: string
  startDate: string
  seasonLabel?: string | null
  note?: string | null
  createdBy?: string | null
  createdAt?: string
}
