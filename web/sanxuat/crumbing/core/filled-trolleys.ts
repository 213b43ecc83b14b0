// How crumbing fills the drying trolleys: which numbers are free, what each trolley holds, and since when.
import type { FilledTrolley, LineRecord, RolledTrough } from '#records/line-records'
import { minutesOf } from '#utils/dates'
import { DAY_MINUTES } from '#sanxuat/core/clock'
import { dryingTrolleys, productionDay } from '#sanxuat/lines/core/line-days'
import { troughChoices } from '#sanxuat/rolling/core/troughs'

const whole = (value: unknown) => Math.max(0, Number.parseInt(String(value ?? ''), 10) || 0)

/** The list of a record, also of older ones that hold each trolley once with its boxes. */
export function filledTrolleys(list: unknown): FilledTrolley[] {
  if (!Array.isArray(list)) return []
  return (list as FilledTrolley[]).flatMap(({ boxMappings, ...trolley }) =>
    boxMappings?.length ? boxMappings.map((boxes) => ({ ...trolley, ...boxes })) : [trolley],
  )
}

const crumbed = (record: Partial<LineRecord>) => filledTrolleys(record.stageData?.taohat?.params?.trolleys)

// ---- times

/**
 * The first of the times of a shift. It may pass midnight, so that 22:10 goes before 00:40: the first is the one after the
 * longest pause of the clock. '' for none.
 */
export function firstTime(times: readonly (string | null | undefined)[]): string {
  const sorted = times
    .map((time) => ({ time: time!, minute: minutesOf(time)! }))
    .filter(({ minute }) => minute !== null)
    .sort((a, b) => a.minute - b.minute)
  let first = { time: '', pause: 0 }
  sorted.forEach(({ time, minute }, at) => {
    const before = sorted.at(at - 1)!.minute
    const pause = at ? minute - before : minute + DAY_MINUTES - before
    if (pause > first.pause) first = { time, pause }
  })
  return first.time
}

/** When the rolling of each trough began. */
export function rollingStarts(rolled: readonly RolledTrough[] | null | undefined): Map<number, string> {
  const starts = new Map<number, string[]>()
  for (const { muong, idx = 0, tgBatDau } of rolled ?? []) {
    if (minutesOf(tgBatDau) === null) continue
    const trough = muong || idx + 1
    starts.set(trough, [...(starts.get(trough) ?? []), tgBatDau!])
  }
  return new Map([...starts].map(([trough, times]) => [trough, firstTime(times)]))
}

export interface TrolleyLoad {
  troughs: number[]
  /** `HH:MM`; '' when nothing tells it. */
  filledAt: string
}

/** What each trolley holds, in the order of the list. One without a time was filled when its first trough was rolled. */
export function trolleyLoads(list: unknown, rolled?: readonly RolledTrough[] | null): Map<number, TrolleyLoad> {
  const loads = new Map<number, TrolleyLoad>()
  for (const { trolleyNo, muongNo, xhTime } of filledTrolleys(list)) {
    const number = whole(trolleyNo)
    if (!number) continue
    const load = loads.get(number) ?? { troughs: [], filledAt: '' }
    const trough = whole(muongNo)
    if (trough && !load.troughs.includes(trough)) load.troughs.push(trough)
    load.filledAt = xhTime || load.filledAt
    loads.set(number, load)
  }
  const starts = rollingStarts(rolled)
  for (const load of loads.values()) load.filledAt ||= firstTime(load.troughs.map((trough) => starts.get(trough)))
  return loads
}

export const recordLoads = (record: Partial<LineRecord> | null | undefined) =>
  trolleyLoads(record?.stageData?.taohat?.params?.trolleys, record?.stageData?.canmu?.params?.canmuChannels)

// ---- numbers

/** Trolleys are numbered by line and day of coagulation. */
export interface Numbering {
  /** The record that is edited. */
  recordId?: string
  factory?: string
  line?: string
  /** Without it no other record is known to share the numbers. */
  coagulation: string
}

/** The other records that take their numbers from the same row. */
const sharingNumbers = (records: readonly LineRecord[], { recordId, factory, line, coagulation }: Numbering) =>
  records.filter(
    (record) =>
      !!coagulation &&
      record.id !== recordId &&
      (!line || (record.productionLine ?? '') === line) &&
      (!factory || !record.factory || record.factory === factory) &&
      (record.taodongDate || record.date) === coagulation,
  )

/** A row as it is typed: numbers may be texts. */
export interface TypedTrolley extends Pick<FilledTrolley, 'bin' | 'binLabel' | 'xhTime'> {
  trolleyNo?: unknown
  fromBox?: unknown
  toBox?: unknown
  muongNo?: unknown
}

const isWhole = ({ fromBox, toBox }: TypedTrolley) => !whole(fromBox) && !whole(toBox)
const numbersOf = (rows: readonly { trolleyNo?: unknown }[]) => rows.map((row) => whole(row.trolleyNo)).filter(Boolean)

/** Trolleys that other records dry or have dried, or have filled whole; one that is partly filled goes on. */
export const takenTrolleys = (records: readonly LineRecord[], numbering: Numbering): Set<number> =>
  new Set(
    sharingNumbers(records, numbering).flatMap((record) => [
      ...numbersOf(dryingTrolleys(record)),
      ...numbersOf(crumbed(record).filter(isWhole)),
    ]),
  )

/** The number of the next trolley that is filled: no record of the day and no row has it. */
export function nextTrolley(
  records: readonly LineRecord[],
  numbering: Numbering,
  rows: readonly TypedTrolley[],
): number {
  const used = new Set([...takenTrolleys(records, numbering), ...numbersOf(rows)])
  for (const record of sharingNumbers(records, numbering))
    for (const number of numbersOf(crumbed(record))) used.add(number)
  let next = 1
  while (used.has(next)) next++
  return next
}

const LEAST_CHOICES = 60
const MORE_CHOICES = 30

/** What a row may choose: its own number, and those that neither another record nor another row has whole. */
export function trolleyChoices(taken: ReadonlySet<number>, rows: readonly TypedTrolley[], row: number): number[] {
  const own = whole(rows[row]?.trolleyNo)
  const claimed = new Set([...taken, ...numbersOf(rows.filter((one, at) => at !== row && isWhole(one)))])
  const last = Math.max(LEAST_CHOICES, Math.max(own, ...claimed) + MORE_CHOICES)
  return Array.from({ length: last }, (_, at) => at + 1).filter((number) => number === own || !claimed.has(number))
}

/** As it is stored; a row without a trolley, a box and an origin says nothing. Null for an empty table. */
export function typedTrolleys(rows: readonly TypedTrolley[]): FilledTrolley[] | null {
  const list = rows.map(({ trolleyNo, fromBox, toBox, muongNo, bin, binLabel, xhTime }) => ({
    trolleyNo: whole(trolleyNo) || null,
    fromBox: whole(fromBox) || null,
    toBox: whole(toBox) || null,
    muongNo: whole(muongNo) || null,
    ...(bin && { bin, binLabel: binLabel ?? '' }),
    ...(xhTime && { xhTime }),
  }))
  const kept = list.filter((row) => row.trolleyNo || row.fromBox || row.toBox || row.muongNo || row.bin)
  return kept.length ? kept : null
}

// ---- trolleys of other records

export interface TransferTrolley {
  trolleyNo: number
  fromDCLine: string
  fromRecordId: string
  muongs: number[]
  xhTime: string
}

/**
 * Trolleys filled on the same day elsewhere that no oven has yet; `chosen` are those of the open drying table. `worked`: the
 * day on which its shift works, for the sheets of a night bear the next one.
 */
export function transferableTrolleys(
  records: readonly LineRecord[],
  { recordId, factory, day, worked = '' }: { recordId?: string; factory: string; day: string; worked?: string },
  chosen: readonly number[] = [],
): TransferTrolley[] {
  if (!day || !factory) return []
  const taken = new Set([...chosen, ...numbersOf(records.flatMap(dryingTrolleys))])
  return records
    .filter(
      (record) =>
        record.id !== recordId &&
        record.factory === factory &&
        (record.date === day || (!!worked && productionDay(record) === worked)),
    )
    .flatMap((record) =>
      [...recordLoads(record)]
        .filter(([number]) => !taken.has(number))
        .map(([trolleyNo, { troughs, filledAt }]) => ({
          trolleyNo,
          fromDCLine: record.productionLine || '?',
          fromRecordId: record.id,
          muongs: troughs,
          xhTime: filledAt,
        })),
    )
}

/** Numbers that another record still has in an oven. */
export const stillInOven = (records: readonly LineRecord[], numbering: Numbering): Set<number> =>
  new Set(
    numbersOf(
      sharingNumbers(records, numbering)
        .flatMap(dryingTrolleys)
        .filter(({ timeIn, timeOut }) => timeIn && !timeOut),
    ),
  )

/** "M3, M4 " as it stands beside a trolley; '' for none. */
export const showTroughs = (troughs: readonly unknown[] | null | undefined) =>
  troughChoices(troughs ?? [])
    .map((trough) => `M${trough}`)
    .join(', ')
