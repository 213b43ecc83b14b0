// The troughs as they lie in the factory: which still hold coagulum, which one each line is rolling, in which order they
// were rolled. A trough is filled again after its rolling, so one number stands for the latex of several days.
//
//   const runs = mergeRuns(days.map((day) => troughRuns(day, batches, sheets, minuteOf)))  // oldest day first
//   addTyped(runs, starts)                       // what the rolling table holds and nobody has saved yet
//   const floor = troughFloor(runs, newestDay)   // ends, order numbers, colours, the time in which it happens
//   stateAt(floor.byMuong.get(5), minute)        // 'none', 'chua', 'dang', 'da'
import type { LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import { addDays } from '#utils/dates'
import { DAY_MINUTES, dayNumber } from '#sanxuat/core/clock'
import { expectedMinute, rolledTroughs } from './rolling-order'
import { availableTroughs, batchDay, troughChoices, troughsOf, troughOf } from './troughs'

/** So many troughs are drawn at least. */
const LEAST_TROUGHS = 40
/** Minutes: the last trough of a shift, whose end nobody writes down; what is shown before and after the work. */
const LAST_ROLLING = 40
const MARGIN_MINUTES = 30

/** Minutes are absolute. */
export interface TroughRun {
  muong: number
  /** Day of coagulation. */
  td: string
  batchId: string
  batchNo: string
  product: string
  /** Id of the material source. */
  source: string
  tgCanDuKien: string
  tgBatDau?: string
  startAbs: number | null
  endAbs: number | null
  /** The line, shift, crew and sheet that rolled it. */
  dc: string
  ca: string
  crew: string
  recordId: string | null
  /** Its place in the order of the line. */
  order: number | null
  seqColor: string
}

export type MinuteOf = (record: LineRecord) => (time: string | null | undefined) => number | null

const runOf = (muong: number, td: string, more: Partial<TroughRun> = {}): TroughRun => ({
  muong,
  td,
  batchId: '',
  batchNo: '',
  product: '',
  source: '',
  tgCanDuKien: '',
  startAbs: null,
  endAbs: null,
  dc: '',
  ca: '',
  crew: '',
  recordId: null,
  order: null,
  seqColor: '',
  ...more,
})

/** The troughs that were filled on a day. Of several starts the earliest counts. */
export function troughRuns(
  day: string,
  batches: readonly ProductionBatch[],
  sheets: readonly LineRecord[],
  minuteOf: MinuteOf,
): Map<number, TroughRun> {
  const runs = new Map<number, TroughRun>()
  const byId = new Map(batches.map((batch) => [batch.id, batch]))
  for (const { muong, batchId, batchNo, tgCanDuKien } of availableTroughs(batches, day)) {
    const { product = '', materialSource, sourceType } = byId.get(batchId) ?? {}
    const batch = { batchId, batchNo, product, source: materialSource || sourceType || '', tgCanDuKien }
    runs.set(Number(muong), runOf(Number(muong), day, batch))
  }
  for (const record of sheets) {
    if (record.deletedAt || (record.taodongDate || '') !== day) continue
    const minute = minuteOf(record)
    for (const [at, rolled] of rolledTroughs(record).entries()) {
      const [trough, startAbs] = [Number(troughOf(rolled, at)), minute(rolled.tgBatDau)]
      if (startAbs === null) continue
      const run = runs.get(trough) ?? runOf(trough, day)
      runs.set(trough, run)
      if (run.startAbs !== null && run.startAbs <= startAbs) continue
      const { productionLine: dc = '', shift: ca = '', crew = '', id: recordId } = record
      Object.assign(run, { startAbs, tgBatDau: rolled.tgBatDau, dc, ca, crew, recordId })
    }
  }
  return runs
}

/** Oldest day first. A trough that was not rolled yet still holds its old latex, whatever a later day says of it. */
export function mergeRuns(days: readonly ReadonlyMap<number, TroughRun>[]): Map<number, TroughRun> {
  const merged = new Map<number, TroughRun>()
  for (const runs of days)
    for (const [trough, run] of runs) {
      const older = merged.get(trough)
      if (!older || older.startAbs !== null) merged.set(trough, run)
    }
  return merged
}

/** A row of the rolling table; `startAbs` is null while it has no time. */
export type TypedStart = Pick<TroughRun, 'muong' | 'td' | 'dc' | 'startAbs'> & { tgBatDau: string }

export function addTyped(runs: Map<number, TroughRun>, rows: readonly TypedStart[]) {
  for (const { muong, td, dc, startAbs, tgBatDau } of rows) {
    const run = runs.get(muong) ?? runOf(muong, td)
    runs.set(muong, run)
    if (startAbs !== null && run.startAbs === null && run.td === td) Object.assign(run, { startAbs, tgBatDau, dc })
  }
}

// ---- the whole floor

const LINE_COLOURS = ['#1d4ed8', '#7c3aed', '#0e7490', '#b45309']
const NO_LINE = 'rgba(15,23,42,0.72)'

export interface TroughFloor {
  byMuong: Map<number, TroughRun>
  maxMuong: number
  winStartAbs: number
  winEndAbs: number
}

const groupsBy = (runs: readonly TroughRun[], key: (run: TroughRun) => string) => {
  const groups = new Map<string, TroughRun[]>()
  for (const run of runs) groups.set(key(run), [...(groups.get(key(run)) ?? []), run])
  return groups
}

/** `main`: the newest day of coagulation. */
export function troughFloor(byTrough: Map<number, TroughRun>, main: string): TroughFloor {
  const runs = [...byTrough.values()]
  const expected = ({ td, tgCanDuKien }: TroughRun) => expectedMinute(td || main, tgCanDuKien)
  const inTime = (minute: (run: TroughRun) => number | null) => (a: TroughRun, b: TroughRun) => {
    const [first, second] = [minute(a) ?? Infinity, minute(b) ?? Infinity]
    return first === second ? a.muong - b.muong : first - second
  }

  const rolled = runs.filter(({ startAbs }) => startAbs !== null)
  for (const shift of groupsBy(rolled, ({ dc, ca }) => `${dc}|${ca}`).values()) {
    shift.sort(inTime(({ startAbs }) => startAbs))
    for (const [at, run] of shift.entries()) run.endAbs = shift[at + 1]?.startAbs ?? run.startAbs! + LAST_ROLLING
  }

  const lines = [...groupsBy(runs, ({ dc }) => dc)].sort(([a], [b]) => (a < b ? -1 : 1)).filter(([dc]) => dc)
  for (const run of runs) run.seqColor = NO_LINE
  for (const [at, [, line]] of lines.entries()) {
    line.sort(inTime((run) => run.startAbs ?? expected(run)))
    for (const [place, run] of line.entries())
      Object.assign(run, { order: place + 1, seqColor: LINE_COLOURS[at % LINE_COLOURS.length] })
  }

  const times = runs.flatMap((run) => expected(run) ?? [])
  const midnight = dayNumber(main) * DAY_MINUTES
  const [from, to] = rolled.length
    ? [Math.min(...rolled.map(({ startAbs }) => startAbs!)), Math.max(...rolled.map(({ endAbs }) => endAbs!))]
    : times.length
      ? [Math.min(...times), Math.max(...times) + LAST_ROLLING]
      : [midnight + 22 * 60 + MARGIN_MINUTES, midnight + 28 * 60 - MARGIN_MINUTES]
  return {
    byMuong: byTrough,
    maxMuong: Math.max(LEAST_TROUGHS, ...byTrough.keys()),
    winStartAbs: from - MARGIN_MINUTES,
    winEndAbs: to + MARGIN_MINUTES,
  }
}

export type TroughState = 'none' | 'chua' | 'dang' | 'da'

export function stateAt(run: TroughRun | undefined, minute: number): TroughState {
  if (!run) return 'none'
  if (run.startAbs === null || minute < run.startAbs) return 'chua'
  return run.endAbs === null || minute < run.endAbs ? 'dang' : 'da'
}

// ---- troughs that are being filled

export interface PendingTrough {
  batchId: string
  batchNo: string
  td: string
}

/** Troughs of batches whose coagulation was not finished: on these days, oldest first, and the one after them. */
export function pendingTroughs(
  batches: readonly ProductionBatch[],
  days: readonly string[],
  runs: ReadonlyMap<number, TroughRun>,
): Map<number, PendingTrough> {
  const pending = new Map<number, PendingTrough>()
  const wanted = new Set([...days, addDays(days.at(-1) ?? '', 1)])
  for (const batch of batches) {
    const td = batchDay(batch)
    if (batch.deletedAt || batch.status === 'taodong_done' || batch.status === 'completed' || !wanted.has(td)) continue
    for (const troughNo of troughChoices(troughsOf(batch).map((trough) => trough.muong)))
      if (!runs.has(troughNo) && !pending.has(troughNo))
        pending.set(troughNo, { batchId: batch.id, batchNo: batch.batchNo || '', td })
  }
  return pending
}
