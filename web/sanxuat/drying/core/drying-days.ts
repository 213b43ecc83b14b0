// The drying table of a line for one day: the trolleys that it shows, the days on which their times lie, and the times that
// follow from the interval of the oven.
import type { DryingTrolley, LineRecord } from '#records/line-records'
import { absoluteMinutes, addDays, minutesOf, showMinutes } from '#utils/dates'
import { DAY_MINUTES, dayNumber } from '#sanxuat/core/clock'
import { recordLoads, type TrolleyLoad } from '#sanxuat/crumbing/core/filled-trolleys'
import { dryingTrolleys, productionDay, toldElsewhere } from '#sanxuat/lines/core/line-days'
import { type RollingWindow, STRAY_DAYS } from '#sanxuat/rolling/core/rolling-windows'
import { onOrAfter } from '#sanxuat/shifts/core/moments'

/** The day whose table shows a sheet: the day after coagulation, or the later one on which it was rolled. */
export function dryingDay(record: Partial<LineRecord>): string {
  const after = record.taodongDate ? addDays(record.taodongDate, 1) : ''
  const rolled = productionDay(record)
  return (rolled > after ? rolled : after) || record.date || ''
}

// ---- trolleys

export interface TableTrolley {
  /** The sheet that holds it, and its number. */
  key: string
  record: LineRecord
  trolleyNo: number
  /** Undefined: crumbing filled it, and the oven has not seen it. */
  stored?: DryingTrolley
  load: TrolleyLoad
  /** It entered on an earlier day. */
  carried: boolean
}

export const trolleyKey = (record: string, trolleyNo: unknown) => `${record}|${Number(trolleyNo) || 0}`
const isInside = ({ timeIn, timeOut }: DryingTrolley) => !!timeIn && !timeOut
const isWaiting = ({ stored }: TableTrolley) => !stored?.timeIn && !stored?.timeOut
const enteredAt = ({ record, stored }: TableTrolley) =>
  absoluteMinutes(stored?.dateIn || dryingDay(record), stored?.timeIn ?? '') ?? 0

/** The line's own sheets, the latex of the day before in front; the first one takes what no other sheet owns. */
export const sheetsOfTable = (records: readonly LineRecord[], line: string, day: string) =>
  records
    .filter((record) => !record.deletedAt && record.productionLine === line && dryingDay(record) === day)
    .sort(
      (a, b) =>
        (b.taodongDate ?? '').localeCompare(a.taodongDate ?? '') ||
        (a.shiftStartDate ?? '').localeCompare(b.shiftStartDate ?? '') ||
        (a.shift ?? '').localeCompare(b.shift ?? ''),
    )

export interface TableChoice {
  /** Also trolleys that crumbing added after a sheet had its list. */
  filled?: boolean
  removed?: Pick<ReadonlySet<string>, 'has'>
}

/** Trolleys of earlier days that are still inside or count for this one, by their entry; then the day's own, by number. */
export function tableTrolleys(
  records: readonly LineRecord[],
  line: string,
  day: string,
  { filled, removed }: TableChoice = {},
): TableTrolley[] {
  const sheets = sheetsOfTable(records, line, day)
  const loads = new Map(sheets.map((record) => [record.id, recordLoads(record)]))
  const row = (record: LineRecord, stored: DryingTrolley, carried = false): TableTrolley => {
    const load = carried || stored.transferred ? undefined : loads.get(record.id)?.get(Number(stored.trolleyNo))
    return {
      key: trolleyKey(record.id, stored.trolleyNo),
      record,
      trolleyNo: Number(stored.trolleyNo),
      stored,
      load: {
        troughs: load?.troughs.length ? load.troughs : (stored.muongNos ?? []).map(Number),
        filledAt: load?.filledAt || stored.xhTime || '',
      },
      carried,
    }
  }
  const isTold = toldElsewhere(records)
  const held = sheets.flatMap((record) =>
    dryingTrolleys(record)
      .filter((trolley) => Number(trolley.trolleyNo) && !(trolley.overnight && isTold(record, trolley)))
      .map((stored) => row(record, stored, !!stored.overnight && !!record.stageData?.say?.overnightFrom)),
  )
  const takesIn = ({ stageData: { say, taohat } = {} }: LineRecord) =>
    filled || !(say?.trolleyDrying ?? say?.params?.trolleyDrying) || (taohat?.updatedAt ?? '') > (say.updatedAt ?? '') // crumbed since
  const fresh = sheets.flatMap((record) =>
    [...loads.get(record.id)!]
      .filter(([trolleyNo, { troughs }]) => {
        const same = held.filter((one) => one.trolleyNo === trolleyNo)
        return !same.some((one) => one.record === record || one.load.troughs.some((trough) => troughs.includes(trough)))
      })
      .map(([trolleyNo, load]): TableTrolley => ({
        key: trolleyKey(record.id, trolleyNo),
        record,
        trolleyNo,
        load,
        carried: false,
      })),
  )
  const own = [...held, ...fresh].filter(({ key }) => !removed?.has(key)).sort((a, b) => a.trolleyNo - b.trolleyNo)

  // What another oven took over waits here no longer: the very trolley, where its number came along, else one with the same
  // load; of each trough those that were taken out here, then the last ones.
  const gone = new Set<TableTrolley>()
  const elsewhere = records
    .filter((record) => record.productionLine !== line)
    .flatMap(dryingTrolleys)
    .filter(({ transferred }) => transferred)
  const hasLoadOf = (taken: DryingTrolley) => (one: TableTrolley) =>
    one.load.troughs.join() === (taken.muongNos ?? []).map(Number).join()
  const isItself = (taken: DryingTrolley) => (one: TableTrolley) =>
    one.trolleyNo === Number(taken.trolleyNo) && hasLoadOf(taken)(one)
  const waiting = ({ fromRecordId, muongNos }: DryingTrolley) =>
    own.filter(
      (one) =>
        one.record.id === fromRecordId &&
        isWaiting(one) &&
        !gone.has(one) &&
        muongNos?.some((trough) => one.load.troughs.includes(Number(trough))),
    )
  const others = elsewhere.filter((taken) => {
    const itself = waiting(taken).find(isItself(taken))
    if (itself) gone.add(itself)
    return !itself
  })
  for (const taken of others) {
    const left = waiting(taken).sort((a, b) => Number(!a.stored) - Number(!b.stored))
    const one = left.filter(hasLoadOf(taken)).at(-1) ?? left.at(-1)
    if (one) gone.add(one)
  }

  const carried = records
    .filter((record) => !record.deletedAt && record.productionLine === line && dryingDay(record) < day)
    .flatMap((record) =>
      dryingTrolleys(record)
        .filter((trolley) => trolley.timeIn && (isInside(trolley) || trolley.ngaySanXuat === day))
        .filter((trolley) => !isTold(record, trolley))
        .map((trolley) => row(record, trolley, true)),
    )
  const here = own.filter((one) => !gone.has(one) && (one.stored || takesIn(one.record)))
  const stayed = [...carried, ...here.filter((one) => one.carried)]
  // They leave in the order in which they entered; some stand on a sheet of this day by now.
  stayed.sort((a, b) => enteredAt(a) - enteredAt(b) || a.trolleyNo - b.trolleyNo)
  return [...stayed, ...here.filter((one) => !one.carried)]
}

/** Entries that lie too far from the day of their sheet. */
export const strayTrolleys = (record: LineRecord): DryingTrolley[] =>
  dryingTrolleys(record).filter(
    ({ dateIn }) => Math.abs(dayNumber(dateIn) - dayNumber(record.date)) > STRAY_DAYS, // no day, no distance
  )

export interface CrossOffer {
  line: string
  muong: number
  coagulated: string
  remaining: number
  record: LineRecord
  /** Its rolling, `HH:MM`; '' when it is not known. */
  rolled: string
}

/** Trolleys of other lines that no oven has yet, by trough. */
export function crossOffers(records: readonly LineRecord[], line: string, day: string): CrossOffer[] {
  const others = records.filter((record) => record.productionLine !== line && dryingDay(record) === day)
  return [...new Set(others.map(({ productionLine = '' }) => productionLine))].sort().flatMap((other) => {
    const waiting = tableTrolleys(records, other, day, { filled: true }).filter((one) => !one.carried && isWaiting(one))
    const offers = new Map<string, CrossOffer>()
    for (const { record, load, stored } of waiting) {
      const [trough] = load.troughs
      if (!trough || stored?.transferred) continue
      const key = `${record.id}|${trough}`
      const rolled =
        record.stageData?.canmu?.params?.canmuChannels?.find((one) => Number(one.muong) === trough)?.tgBatDau ?? ''
      const offer = offers.get(key) ?? {
        line: other,
        muong: trough,
        coagulated: record.taodongDate ?? '',
        remaining: 0,
        record,
        rolled,
      }
      offer.remaining++
      offers.set(key, offer)
    }
    return [...offers.values()].sort((a, b) => a.muong - b.muong)
  })
}

// ---- days

/** So much earlier than the trolley before, minutes, one may enter; what is earlier still lies on the next day. */
const OUT_OF_TURN = 180

/** The first minute of a day's table: its first shift opens. Null without a plan. */
export const tableStart = (day: string, windows: readonly RollingWindow[] | null | undefined) =>
  windows?.[0] ? dayNumber(addDays(day, -1)) * DAY_MINUTES + windows[0].absStart : null

export interface TimedTrolley {
  carried: boolean
  timeIn: string
  timeOut: string
  stored?: Pick<DryingTrolley, 'timeIn' | 'dateIn' | 'timeOut' | 'dateOut' | 'overnight'>
  load?: Pick<TrolleyLoad, 'troughs'>
  /** Absolute; null where nobody knows it. */
  filled?: number | null
}
export interface TrolleyMinutes {
  /** Absolute; null for no time. */
  entry: number | null
  exit: number | null
}

/**
 * When each trolley entered and left. They enter one after the other, so that the order tells where midnight was; one that
 * was added late has a high number, but entered with the others of its trough, and soon after it was filled.
 */
export function trolleyMinutes(rows: readonly TimedTrolley[], day: string, start: number | null): TrolleyMinutes[] {
  let before: number | null = null
  const ofTrough = new Map<number, number>()
  return rows.map(({ carried, timeIn, timeOut, stored, load, filled = null }): TrolleyMinutes => {
    const [into, out] = [minutesOf(timeIn), minutesOf(timeOut)]
    const known = stored?.timeIn === timeIn ? absoluteMinutes(stored.dateIn ?? '', timeIn) : null
    const troughs = load?.troughs ?? []
    const entry = into === null ? null : (known ?? (carried ? null : besideOthers(next(into, filled), troughs)))
    // What was inside over night, or is stored under an earlier day, says nothing about those that enter on this one.
    const isEarlier = stored?.overnight || (start !== null && entry !== null && entry < start)
    if (entry !== null && !carried && !isEarlier) {
      before = Math.max(before ?? entry, entry)
      for (const trough of troughs) ofTrough.set(trough, entry)
    }
    if (out === null) return { entry, exit: null }
    const kept =
      stored?.timeOut === timeOut && stored.timeIn === timeIn ? absoluteMinutes(stored.dateOut ?? '', timeOut) : null
    if (kept !== null) return { entry, exit: kept }
    if (!carried) return { entry, exit: entry === null ? null : onOrAfter(out, entry) }
    // It leaves on the day in view, which may have begun on the evening before.
    const midnight = dayNumber(day) * DAY_MINUTES
    const evening = start !== null && start < midnight && midnight - DAY_MINUTES + out >= start
    return { entry, exit: Math.max(midnight + out - (evening ? DAY_MINUTES : 0), onOrAfter(out, entry ?? 0)) }
  })

  /** Nearly a whole day after another trolley of its trough: it was the same day. */
  function besideOthers(entry: number, troughs: readonly number[]): number {
    const other = troughs.map((trough) => ofTrough.get(trough)).find((minute) => minute !== undefined)
    return other !== undefined && entry - other > DAY_MINUTES - OUT_OF_TURN ? entry - DAY_MINUTES : entry
  }
  function next(minute: number, filled: number | null): number {
    if (before !== null) {
      const inTurn = onOrAfter(minute, before - OUT_OF_TURN)
      return filled === null ? inTurn : Math.min(inTurn, onOrAfter(minute, filled - OUT_OF_TURN))
    }
    if (start !== null) return onOrAfter(minute, start)
    // Without a plan: what entered in the afternoon did so on the evening before.
    return dayNumber(day) * DAY_MINUTES + minute - (minute >= DAY_MINUTES / 2 ? DAY_MINUTES : 0)
  }
}

/** By number: the last load of the oven stayed over night and left on the second day, all before it on the first. */
export function dividedDays(trolleys: readonly DryingTrolley[], capacity: number, first: string, second: string) {
  const left = trolleys.filter(({ timeOut }) => timeOut).sort((a, b) => a.trolleyNo - b.trolleyNo)
  return new Map(left.map(({ trolleyNo }, at) => [trolleyNo, at < left.length - capacity ? first : second]))
}

/** An exit that was entered in the table of another day is only shown in this one. */
export const isElsewhere = (exit: number | null, start: number | null, carried: boolean) =>
  exit !== null && start !== null && (carried ? exit < start : exit >= start + DAY_MINUTES)

// ---- the interval

/** So many minutes before a trolley was filled did it enter, by the clock; 0 when it was filled in time. */
export function enteredBefore(entry: string, filledAt: string): number {
  const [into, filled] = [minutesOf(entry), minutesOf(filledAt)]
  if (into === null || filled === null) return 0
  const early = (filled - into + DAY_MINUTES) % DAY_MINUTES
  return early < DAY_MINUTES / 2 ? early : 0
}

/**
 * Entries of trolleys that have none, by row: an interval after the one before, the first one at `first`, and none before
 * it was filled.
 */
export function missingEntries(
  rows: readonly { timeIn: string; filledAt?: string }[],
  interval: number,
  first: string,
): Map<number, string> {
  const times = new Map<number, string>()
  let next = minutesOf(first)
  rows.forEach(({ timeIn, filledAt = '' }, at) => {
    const known = minutesOf(timeIn)
    next = known ?? next
    if (next === null) return
    if (known === null) {
      next += enteredBefore(showMinutes(next), filledAt)
      times.set(at, showMinutes(next))
    }
    next += interval
  })
  return times
}

/**
 * Exits of trolleys that lay in the oven when the day began: each leaves when one enters that finds the oven full.
 * `first`: when the first one of the day entered.
 */
export const carriedExits = (inside: number, capacity: number, interval: number, first: number) =>
  Array.from({ length: inside }, (_, at) => first + Math.max(0, at + capacity - inside) * interval)
