// Tables that a stage has in the form beside its fields: rolling times, trolleys, the oven, packages.
//
// To plug one in:
//   1. Keep what is typed in ./form-state and draw from it: it then survives every redraw. Fields come from ./form-fields
//      (`numberInput('id')`, `timeInput('id')`), `fieldText`, `fieldNumber` and `setField` read and write them, lists go through
//      `setFieldList`, and `onFieldChange` says what follows from a change. The sheet that is open is `openedSheet` below; its
//      head stands in the same state (`lineRecordDCLine`, `lineRecordProductionDate`, `lineRecordTaodongDate` …), the ticked
//      troughs in `tickedTroughs()`.
//   2. `registerRows('taohat', { view, load, collect, check })` at the end of your file; a stage takes several.
//   3. Import the file in `sanxuat/lines/line-stages.ts`.
// In tests: `await modules.openLineRecordModal('id', 'taohat')`, type, `await modules.TabMES.saveLineRecord()`.
import type { LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import type { StageEntry, StageParams } from '#records/production-stages'
import type { Transaction } from '#utils/db'
import { stageParts } from './form-fields'
import { formState } from './form-state'

/** An entry of `stageData`: the stage's parameters, and what stands beside them. */
export type StoredStage = StageEntry & Record<string, unknown>
/** What a table stores: `params` go among the stage's parameters, the rest beside them. `null` takes a value out. */
export type CollectedRows = { params?: StageParams } & Record<string, unknown>

export interface StageRows {
  /** Drawn below the fields of the stage, at every redraw. */
  view: () => unknown
  /** Takes the rows of a stored entry, without one empties them. May read; the form is ready when it is done. */
  load: (entry: StoredStage | undefined) => unknown
  collect: () => CollectedRows
  /** What hinders the save, in words; `''` for nothing. */
  check?: () => string | Promise<string>
  /**
   * Lists that other machines may change while the form is open, with the key of a row: only rows that were changed here
   * are written over theirs.
   */
  shared?: Record<string, (row: any) => unknown>
  /** Sets right what the rows of such a list say about each other, when theirs came in between. */
  merged?: Record<string, (rows: any) => unknown>
  /** Other documents that are stored in the same transaction: reads here, and answers what writes them. */
  together?: (transaction: Transaction, recordId: string) => Promise<() => void>
}

export const stageRows: Record<string, StageRows[]> = {}

export function registerRows(stage: string, rows: StageRows) {
  const all = (stageRows[stage] ??= [])
  all.push(rows)
  stageParts[stage] = () => all.map(({ view }) => view())
}

/** What is in the form, as it was when it was opened. */
export const openedSheet = {
  /** Nothing for a new line record, and while the form shows a batch. */
  record: undefined as LineRecord | undefined,
  /** Older batches went through the line stages themselves. */
  batch: undefined as ProductionBatch | undefined,
}

/** Numbers of the ticked troughs, ascending. */
export const tickedTroughs = () => (formState.lists.lineRecordMuongs ?? []) as readonly number[]
