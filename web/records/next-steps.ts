// What somebody confirmed by hand after a record was made: a label put on, a notice given. It stands in the record itself.

export interface StepTick {
  /** Account id; '' when the page could not tell. */
  by: string
  byName: string
  /** ISO text. */
  at: string
  ghiChu: string
}

/** A record whose next steps are followed. Forms never write `buocTiep`: ticks that were made meanwhile would be lost. */
export interface FollowedRecord {
  /** Without one it is not stored yet, and nothing is followed. */
  id?: string
  buocTiep?: Record<string, StepTick>
}

export type StoredRecord = FollowedRecord & { id: string }
