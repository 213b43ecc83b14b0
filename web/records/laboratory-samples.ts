// The laboratory's books: the samples of finished lots and of centrifuged latex, and what was received for them.
import type { FinishedLot } from './finished-lots'
import type { StoredDate } from './values'

/** Dirt, ash, nitrogen, volatile matter, plasticity and its retention, colour, Mooney viscosity. */
export type SvrIndicator = 'CB' | 'TRO' | 'NITO' | 'BH' | 'PRI' | 'MAU' | 'ML'
/** On a sample: is the lot tested for the indicator? */
export type SvrFlag = `chk${SvrIndicator}`
/** On a sample: how many samples the indicator needs. */
export type SvrQuantity = `qty${SvrIndicator}`

export type SampleStatus = 'pending' | 'testing' | 'completed'

/** What every sample has. Days are texts `YYYY-MM-DD`. */
export interface LabSample {
  id: string
  /** The laboratory's number ("P.KN"). It begins again each production year: see `core/lot-identity`. */
  batchPKN?: string
  /** The factory's number. */
  batchNM?: string
  grade?: string
  /** Production day of the lot. */
  sampleDate?: string
  /** The day on which it is prepared and tested: test sheets are dated by it. */
  prepDate?: string
  preparer?: string
  status?: SampleStatus
  createdAt?: StoredDate
  updatedAt?: StoredDate
  /** Hidden: it keeps its number. */
  deletedAt?: StoredDate
}

/** How the lot is packed, as the catalogs had it when the sample was entered. */
export type Packing = Pick<
  FinishedLot,
  | 'baleTypeId'
  | 'baleTypeName'
  | 'baleWeight'
  | 'balesPerPackage'
  | 'packagesPerLot'
  | 'wrapTypeId'
  | 'wrapTypeName'
  | 'palletTypeId'
  | 'palletTypeName'
>

/** A finished lot of block rubber in the sample book. */
export interface SvrSample
  extends LabSample, Packing, Partial<Record<SvrFlag, boolean>>, Partial<Record<SvrQuantity, number | null>> {
  /** "A1"; older samples name the site, "NMVALT": see `factoriesOf`. */
  factory?: string
  factoryName?: string
  /** Id of the material source; empty: none. */
  materialSource?: string
  /** Stands right behind the factory's number where the lot is named: "121K". */
  materialSuffix?: string
  /** When the kept sample may be thrown away: after 6 months, CV grades after 9. */
  liquidDate6?: string
  liquidDate9?: string
  type?: 'SVR'
  /** Tonnes of the lot; absent: they follow from its packing. */
  lotWeightTon?: number
  /** Grades that it had before, with results: the server writes them. */
  testedAs?: string[]
  deletedBy?: string
  deletedByName?: string
  deleteReason?: string
  restoredAt?: string
  restoredBy?: string
  archived?: boolean
  /** Quantities that were changed by hand, with the reason. */
  qtyAdjustLog?: unknown[]
  syncedFrom?: string
}

export type LatexFlag = 'chkTSC' | 'chkDRC' | 'chkNH3' | 'chkMST' | 'chkVFA' | 'chkKOH' | 'chkPH' | 'chkViscosity'

export interface LatexSample extends LabSample, Partial<Record<LatexFlag, boolean>> {
  storage?: string
  type?: 'Latex'
  note?: string
  result?: string | null
  createdBy?: string | null
  updatedBy?: string | null
  /** "lytam": from the workbook of the centrifuge, with the fields below. */
  nguon?: string
  factory?: string
  lyTamLoId?: string
  lyTamLoaiMau?: string
}

/** Who brought and who took the samples of a day from a factory. */
export interface SampleDelivery {
  id: string
  receiveDate: string
  factory: string
  deliveredBy?: string
  receiveBy?: string
  note?: string
  createdAt?: StoredDate
  updatedAt?: StoredDate
  updatedBy?: string | null
}

export interface LatexReceipt {
  id: string
  receiveDate: string
  latexType: string
  batchNM: string
  /** Litres. */
  volume?: number | null
  sender?: string
  receiver?: string
  note?: string
  createdAt?: StoredDate
  createdBy?: string | null
  updatedAt?: StoredDate
  updatedBy?: string | null
}
