// The laboratory's test sheets: one document for each indicator and day, with a row for each sample of each lot.
import type { StoredDate } from './values'

export type Reading = number | string | null

/** Known by lot and sample number. What the indicator's columns name stands beside these fields. */
export interface TestRow {
  /** The laboratory's number; whose lot it is, `core/lot-identity` says. */
  lot: string
  sampleNo: number | string | null
  grade?: string
  note?: string
  /** A result of 0 is a result. */
  result?: number | null
  /** Who typed these readings, by account; rows from before have the sheet's tester alone. */
  testers?: Record<string, string>
  /** Filled in for practice, measured by nobody: it never counts. */
  generated?: boolean
  /** Of such a row the readings that somebody has measured since, by their fields. */
  measured?: string[]
  /** Taken out of the count, because the lot needs fewer samples now. */
  archived?: boolean
  archivedAt?: string
  archivedReason?: string
  [reading: string]: unknown
}

/** Times of day on one date, `HH:MM`; '' while not typed. */
export interface TimeSlot {
  start: string
  end: string
  date?: string
}

/** Instruments that tested some lots together, and when ("lần"). */
export interface EquipmentRun {
  lots?: string[]
  equipNames?: string[]
  /** Instrument by its category. */
  equipFixed?: Record<string, string>
  /** The same, in older records the only one. */
  equipTRO?: Record<string, string>
  /** By the step of the method. */
  times?: Record<string, TimeSlot>
  /** Why an instrument was not fit on the day on which it was chosen, by its name: "quá hạn hiệu chuẩn từ 24/11/2026". */
  warnings?: Record<string, string>
  /** Mooney: what the instrument can tell apart. */
  resolution?: number
  /** Older forms. */
  equipName?: string
  startTime?: string
  endTime?: string
}

export interface TestSheet {
  id: string
  indicator: string
  /** `YYYY-MM-DD`: the day on which its samples were prepared. */
  testDate: string
  rows?: TestRow[]
  tester?: string
  /** As the method was called when the sheet was begun; older ones have none. */
  testMethod?: string
  equipAssignments?: EquipmentRun[]
  /** Older ash sheets. */
  nungSessions?: { lots?: string[]; startTime?: string; endTime?: string }[]
  /** Closed by its tester: nobody changes it until an administrator opens it again. */
  submittedBy?: string | null
  submittedByName?: string
  submittedAt?: string
  createdAt?: StoredDate
  updatedAt?: StoredDate
  /** Merged into another sheet, or removed. */
  deletedAt?: StoredDate
  /** Says why the sheet has fewer rows now: without a new one the server refuses a shorter sheet. */
  trimReason?: string
}
