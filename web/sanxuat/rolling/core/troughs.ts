// Troughs ("mương") link a production batch with the line records that roll it: by their number and day of coagulation.
import type { LineRecord, RolledTrough, TroughLink } from '#records/line-records'
import type { ProductionBatch, Trough } from '#records/production-batches'
import type { StoredDate } from '#records/values'
import { dayOf } from '#utils/dates'
import { mean, round } from '#utils/numbers'
import { dryingTrolleys } from '#sanxuat/lines/core/line-days'

/** The day of a batch however it is stored; batches without one have the day on which they were made. */
export const batchDay = (batch: { date?: StoredDate; createdAt?: StoredDate }) =>
  dayOf(batch.date) || dayOf(batch.createdAt)

/** The troughs of a batch in the order of coagulation. */
export const troughsOf = (batch: Pick<ProductionBatch, 'stageData' | 'techParams'>): Trough[] =>
  batch.stageData?.taodong?.params?.channels ?? batch.techParams?.channels ?? []

/** The latex is poured into equal troughs, and the last one takes what rounding leaves. */
export function troughSplit(usable: number, each: number, count: number) {
  const last = round(usable - each * (count - 1), 1)
  return { last, equal: Math.abs(usable - each * (count - 1) - each) < 0.1 }
}

export interface TroughRange {
  from: number
  to: number
}

/** Runs of consecutive numbers, in the order given. */
export function troughRanges(numbers: readonly (number | null | undefined)[]): TroughRange[] {
  const ranges: TroughRange[] = []
  for (const number of numbers) {
    if (number === null || number === undefined) continue
    const current = ranges.at(-1)
    if (current && number === current.to + 1) current.to = number
    else ranges.push({ from: number, to: number })
  }
  return ranges
}

/** What can be chosen from a list of numbers or texts: each trough once, ascending. */
export const troughChoices = (numbers: readonly unknown[]) =>
  [...new Set(numbers.map((number) => Number.parseInt(String(number), 10)))]
    .filter((number) => number > 0)
    .sort((a, b) => a - b)

/** Older sheets know the trough only by its place. */
export const troughOf = ({ muong, idx }: RolledTrough, at: number) => muong || (idx ?? at) + 1

/** The troughs that a record takes; older ones are known by their rolling alone. */
export function recordTroughs(record: Partial<LineRecord> | null | undefined): number[] {
  if (record?.muongNumbers?.length) return troughChoices(record.muongNumbers)
  const rolled = record?.stageData?.canmu?.params?.canmuChannels ?? []
  return troughChoices(rolled.map(troughOf))
}

/** The day whose latex a sheet rolls; older ones have only their own. */
export const latexDay = ({ taodongDate, date }: Partial<LineRecord>) => taodongDate || date || ''

/**
 * What a sheet rolls: numbers are those of a factory's day. Trolleys that stayed in the oven over night bring their origin to the
 * next sheet, and no troughs.
 */
export const rolledBy = (
  sheet: Partial<LineRecord> | null | undefined,
  of: Partial<LineRecord> | null = sheet ?? null,
) =>
  !sheet || sheet.deletedAt || latexDay(sheet) !== latexDay(of ?? {}) || sheet.factory !== of?.factory
    ? []
    : (sheet.muongNumbers ?? []).map(Number)

/** The batches that hold these troughs; one that two batches name is linked to both. */
export function batchLinks(batches: readonly ProductionBatch[], numbers: readonly number[]): TroughLink[] {
  const wanted = new Set(numbers.map(Number))
  return batches.flatMap((batch) => {
    const held = troughChoices(troughsOf(batch).map(({ muong }) => muong)).filter((trough) => wanted.has(trough))
    return held.length ? [{ batchId: batch.id, batchNo: batch.batchNo || batch.id, muongs: held }] : []
  })
}

export interface AvailableTrough {
  muong: number
  batchId: string
  batchNo: string
  /** Expected time of rolling, `HH:MM`. */
  tgCanDuKien: string
  /** Place in the order of coagulation. */
  seq: number
}

/** Troughs that coagulated on a day and can be rolled. Where two batches name one, the first keeps it. */
export function availableTroughs(batches: readonly ProductionBatch[], day: string): AvailableTrough[] {
  const found = new Map<number, AvailableTrough>()
  for (const batch of batches) {
    if (batch.deletedAt || (batch.status !== 'taodong_done' && batch.status !== 'completed')) continue
    if (batch.date && dayOf(batch.date) !== day) continue
    const tgCanDuKien = batch.stageData?.taodong?.params?.paramTGCanDuKien || batch.techParams?.paramTGCanDuKien || ''
    for (const { muong } of troughsOf(batch))
      if (muong && !found.has(muong))
        found.set(muong, { muong, batchId: batch.id, batchNo: batch.batchNo || batch.id, tgCanDuKien, seq: found.size })
  }
  return [...found.values()]
}

export interface SavedRolling {
  tgBatDau: string
  /** The record that holds it. */
  fromRid: string
  canDate: string
}

/** When each trough of a line began to be rolled, as the first record says. */
export function savedRollings(records: readonly LineRecord[]) {
  const saved = new Map<number, SavedRolling>()
  for (const { id, stageData, shiftStartDate } of records)
    for (const [at, rolled] of (stageData?.canmu?.params?.canmuChannels ?? []).entries()) {
      const [trough, { tgBatDau, canDate }] = [troughOf(rolled, at), rolled]
      if (tgBatDau && !saved.has(trough))
        saved.set(trough, { tgBatDau, fromRid: id, canDate: canDate || shiftStartDate || '' })
    }
  return saved
}

/** The later step of a record that already uses a trough. */
export function laterStep(record: Partial<LineRecord>, trough: number): 'Sấy' | 'Băm tinh' | null {
  if (dryingTrolleys(record).some(({ muongNos }) => muongNos?.some((number) => Number(number) === trough))) return 'Sấy'
  const { trolleys, muongThung } = record.stageData?.taohat?.params ?? {}
  const filled = trolleys?.some(({ muongNo }) => Number.parseInt(String(muongNo), 10) === trough)
  const counted = muongThung?.some(({ muong, soThung }) => Number(muong) === trough && Number(soThung) > 0)
  return filled || counted ? 'Băm tinh' : null
}

export interface BlockedClear {
  muong: number
  step: 'Sấy' | 'Băm tinh'
  recDate: string
  shift: string
}

/** Troughs whose rolling cannot be taken back any more, ascending. */
export function blockedClears(records: readonly LineRecord[], cleared: readonly number[]): BlockedClear[] {
  const blocked = new Map<number, BlockedClear>()
  for (const record of records)
    for (const muong of (record.stageData?.canmu?.params?.canmuChannels ?? []).map(troughOf)) {
      if (blocked.has(muong) || !cleared.includes(muong)) continue
      const step = laterStep(record, muong)
      if (step) blocked.set(muong, { muong, step, recDate: record.date || '', shift: record.shift || '' })
    }
  return [...blocked.values()].sort((a, b) => a.muong - b.muong)
}

// ---- the troughs of a batch while it is poured

/** More than any factory has: a slip of the finger must not bring thousands of rows. */
const MOST_TROUGHS = 500

/** All numbers of the ranges in their order; 6–4 is 4–6. */
export function rangeNumbers(ranges: readonly TroughRange[]): number[] {
  const numbers: number[] = []
  for (const { from, to } of ranges)
    for (let number = Math.min(from, to); number <= Math.max(from, to); number++) {
      if (numbers.length === MOST_TROUGHS) return numbers
      numbers.push(number)
    }
  return numbers
}

/** Each number that comes more than once, in the order of its second place. */
export const repeatedNumbers = (numbers: readonly number[]) => [
  ...new Set(numbers.filter((number, at) => numbers.indexOf(number) < at)),
]

/** The live batches that coagulate on the same day beside this one; without a day all of them. */
export const batchesBeside = (batches: readonly ProductionBatch[], batch: string, day: string) =>
  batches.filter((one) => one.id !== batch && !one.deletedAt && (!day || batchDay(one) === day))

/** What stands in each trough already: kilograms, and the batch that was poured into it last. */
export function troughsInUse(batches: readonly ProductionBatch[]) {
  const used = new Map<number, { kg: number; batchNo: string }>()
  for (const batch of batches)
    for (const { muong, klTuoi } of troughsOf(batch))
      if (muong)
        used.set(Number(muong), {
          kg: (used.get(Number(muong))?.kg ?? 0) + (Number(klTuoi) || 0),
          batchNo: batch.batchNo || batch.id,
        })
  return used
}

/** One pH for a trough: older entries have up to three readings. */
export function troughPh({ ph, phDau, phGiua, phCuoi }: Partial<Trough>): number | null {
  if (typeof ph === 'number') return ph
  const average = mean([phDau, phGiua, phCuoi])
  return average === null ? null : round(average, 2)
}
