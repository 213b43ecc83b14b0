// In which order troughs are rolled: those that wait by their expected time, rolled ones by the clock across midnight.
//
//   troughPool(batches, '2026-03-08')          // the troughs of that day of coagulation, in the order of the work
//   minuteOnSheet(sheet, windows)('01:30')     // → absolute minute of a time that stands on a rolling sheet
//   rolledAt(sheets, windowsOf)                // → trough number → absolute minute of its rolling
import type { LineRecord, RolledTrough } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import { addDays, minutesOf } from '#utils/dates'
import { DAY_MINUTES, dayNumber } from '#sanxuat/core/clock'
import { productionDay } from '#sanxuat/lines/core/line-days'
import type { RollingWindow } from './rolling-windows'
import { type AvailableTrough, availableTroughs, troughOf } from './troughs'

/**
 * Latex that was poured in the afternoon is rolled from this minute of the day on. An earlier time that comes without a
 * day lies on the day after coagulation.
 */
const ROLLING_BEGINS = 18 * 60

// ---- troughs that wait

/** The day on which a time of rolling without a day lies; '' for no time. */
function expectedDay(coagulated: string, time: string | null | undefined): string {
  const minute = minutesOf(time)
  return minute === null ? '' : addDays(coagulated, minute < ROLLING_BEGINS ? 1 : 0)
}

/** The same as an absolute minute; null for no time. */
export function expectedMinute(coagulated: string, time: string | null | undefined): number | null {
  const day = expectedDay(coagulated, time)
  return day ? dayNumber(day) * DAY_MINUTES + minutesOf(time)! : null
}

/** Orders expected times of one night; null for no time. */
const expectedOrder = (time: string | null | undefined) => expectedMinute('1970-01-01', time)

const LAST = 999_999
type Waiting = { muong: number; tgCanDuKien?: string; seq?: number | null }

/** Troughs of one batch: by their expected time, those without one at the end, in the order of coagulation. */
export function byExpectedTime(a: Waiting, b: Waiting) {
  const order = (expectedOrder(a.tgCanDuKien) ?? LAST) - (expectedOrder(b.tgCanDuKien) ?? LAST)
  return order || (a.seq != null && b.seq != null ? a.seq - b.seq : a.muong - b.muong)
}

/** The troughs of a day of coagulation, batch by batch; the batch that is expected first goes first. */
export function troughPool(batches: readonly ProductionBatch[], day: string): AvailableTrough[] {
  const troughs = availableTroughs(batches, day)
  const first = new Map<string, number>()
  for (const { batchId, tgCanDuKien } of troughs)
    first.set(batchId, Math.min(first.get(batchId) ?? LAST, expectedOrder(tgCanDuKien) ?? LAST))
  const batchOrder = (a: string, b: string) => first.get(a)! - first.get(b)! || (a < b ? -1 : 1)
  return troughs.sort((a, b) => (a.batchId === b.batchId ? byExpectedTime(a, b) : batchOrder(a.batchId, b.batchId)))
}

// ---- troughs that were rolled

export const rolledTroughs = (record: Pick<LineRecord, 'stageData'> | null | undefined): readonly RolledTrough[] => {
  const rolled = record?.stageData?.canmu?.params?.canmuChannels
  return Array.isArray(rolled) ? rolled : []
}

/** So early before the shift a time still belongs to its first day; an earlier one lies a day later. */
const BEFORE_SHIFT = 90

/** Absolute minutes of the times that stand on a sheet. `windows`: those of its line, for the day that is worked. */
export function minuteOnSheet(record: Partial<LineRecord>, windows: readonly RollingWindow[] | null | undefined) {
  const window = windows?.find(({ code }) => code === record.shift)
  const start = minutesOf(window?.startTime)
  const day = window?.startDate || record.shiftStartDate || productionDay(record) || record.taodongDate
  const midnight = (dayNumber(day) || 0) * DAY_MINUTES
  const times = rolledTroughs(record).flatMap(({ tgBatDau }) => minutesOf(tgBatDau) ?? [])
  const overnight = Math.max(...times) - Math.min(...times) > DAY_MINUTES / 2
  return (time: string | null | undefined): number | null => {
    const minute = minutesOf(time)
    if (minute === null) return null
    if (start === null) return midnight + minute + (overnight && minute < DAY_MINUTES / 2 ? DAY_MINUTES : 0)
    const since = (minute - start + DAY_MINUTES) % DAY_MINUTES
    return midnight + start + (since > DAY_MINUTES - BEFORE_SHIFT ? since - DAY_MINUTES : since)
  }
}

/** When each trough was begun: the earliest absolute minute over all live sheets. */
export function rolledAt(
  records: readonly LineRecord[],
  windowsOf: (record: LineRecord) => readonly RollingWindow[] | null | undefined,
) {
  const found = new Map<number, number>()
  for (const record of records) {
    if (record.deletedAt) continue
    const minute = minuteOnSheet(record, windowsOf(record))
    for (const [at, rolled] of rolledTroughs(record).entries()) {
      const [trough, absolute] = [troughOf(rolled, at), minute(rolled.tgBatDau)]
      if (absolute !== null && absolute < (found.get(trough) ?? Infinity)) found.set(trough, absolute)
    }
  }
  return found
}

export interface RollingState {
  /** Production day of the sheet that holds it. */
  day: string
  tgBatDau: string
  canDate: string
  recordId: string
  line: string
  absolute: number | null
}

/** Where each trough of one day of coagulation was rolled, as the first sheet says. */
export function rollingStates(
  records: readonly LineRecord[],
  windowsOf: (record: LineRecord) => readonly RollingWindow[] | null | undefined,
) {
  const states = new Map<number, RollingState>()
  for (const record of records) {
    if (record.deletedAt) continue
    const minute = minuteOnSheet(record, windowsOf(record))
    for (const [at, rolled] of rolledTroughs(record).entries()) {
      const [trough, { tgBatDau, canDate }] = [troughOf(rolled, at), rolled]
      if (!tgBatDau || states.has(trough)) continue
      states.set(trough, {
        day: productionDay(record),
        tgBatDau,
        canDate: canDate || record.shiftStartDate || '',
        recordId: record.id,
        line: record.productionLine ?? '',
        absolute: minute(tgBatDau),
      })
    }
  }
  return states
}
