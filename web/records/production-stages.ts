// The seven steps from latex to packed rubber. A production batch holds the first two, a line record the other five.

export const BATCH_STAGES = ['xulymu', 'taodong'] as const
export const LINE_STAGES = ['canmu', 'taohat', 'say', 'epbanh', 'baogoi'] as const
export const STAGES = [...BATCH_STAGES, ...LINE_STAGES] as const

export type BatchStage = (typeof BATCH_STAGES)[number]
export type LineStage = (typeof LINE_STAGES)[number]
export type Stage = (typeof STAGES)[number]

/** Values by the id of their field: numbers, texts and the lists of the stage's tables. */
export type StageParams = Record<string, unknown>

export interface ShiftName {
  code: string
  name: string
}

/** Who left the stage, and when: a server time, in older records a day. */
interface Completion {
  completedAt?: unknown
  completedBy?: string | null
  completedByName?: string
}

/** What every stage of a batch or line record stores beside its own lists. */
export interface StageEntry<Params = StageParams> extends Completion {
  params?: Params
  /** ISO time of the device, unlike the record's own `updatedAt`. */
  updatedAt?: string
  updatedBy?: string | null
  updatedByName?: string
  /** `HH:MM` */
  stageTimeStart?: string
  stageTimeEnd?: string
  shift?: string | ShiftName | null
  shiftIn?: ShiftName | null
  shiftOut?: ShiftName | null
}

/** A line of the change history of a batch or line record; sheets and repair tools write `at` and `by`. */
export interface TimelineEntry {
  action: string
  stage?: string
  userId?: string | null
  userName?: string
  userRole?: string
  userDepartment?: string
  /** ISO time of the device. */
  timestamp?: string
  at?: string
  by?: string | null
  note?: string
  from?: unknown
  to?: unknown
  details?: {
    /** A stage, "taodong_done" or "completed". */
    fromStage?: string
    toStage?: string
    fromStatus?: string
    toStatus?: string
    changedParams?: string[]
  }
}

/** Bales by day and shift: "2026-02-14|SX-1"; the shift alone in older records. */
export type BaleCounts = Record<string, number>

/** Who counted the bales of a day and shift. */
export interface CountedBy {
  /** ISO time. */
  luc?: string
  boi?: string
  boiId?: string | null
}

/** Bales of another grade out of the same batch or compartment. */
export interface ExtraBales extends CountedBy {
  /** Day and shift, as in `BaleCounts`. */
  key: string
  grade?: string
  baleTypeId?: string
  count: number
}
