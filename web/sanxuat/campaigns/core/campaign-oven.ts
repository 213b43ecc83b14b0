// The oven of the coagulum line over all its campaigns: it is full, so that a trolley that enters pushes the first one out.
// Entries are absolute seconds, exits absolute minutes.
import type { DryingTrolley, OvenChange } from '#records/line-records'
import { absoluteMinutes } from '#utils/dates'
import { productionDayAt, typedMinute } from './campaign-clock'
import { dayNumber, secondsOf } from '#sanxuat/core/clock'
import type { CampaignWindow } from './campaign-windows'

const DAY_SECONDS = 86_400

// ---- how the oven is set

export interface OvenSetting {
  /** Holds from this second on. */
  from: number
  /** Seconds between two trolleys. */
  cycle: number
  /** Places in the oven. */
  trolleys: number
}

/** By their start; what a change leaves open is as in the beginning. */
export function ovenSettings(base: Omit<OvenSetting, 'from'>, changes: readonly OvenChange[]): OvenSetting[] {
  const later = changes.flatMap(({ date, time, intMin, intSec, cap }): OvenSetting[] => {
    const minute = absoluteMinutes(date ?? '', time ?? '')
    if (minute === null) return []
    const cycle = (Number(intMin) || 0) * 60 + (Number(intSec) || 0)
    return [
      {
        from: minute * 60,
        cycle: cycle > 0 ? cycle : base.cycle,
        trolleys: Number(cap) > 0 ? Number(cap) : base.trolleys,
      },
    ]
  })
  return [{ from: -Infinity, ...base }, ...later.sort((a, b) => a.from - b.from)]
}

export const settingAt = (settings: readonly OvenSetting[], second: number) =>
  settings.reduce((holds, one) => (one.from <= second ? one : holds))

// ---- who pushes whom

/** The seconds at which trolleys leave; null: nobody has pushed them out yet. `entries` in the order of the oven. */
export function pushedOut(entries: readonly number[], settings: readonly OvenSetting[]): (number | null)[] {
  const exits: (number | null)[] = entries.map(() => null)
  let first = 0
  for (const [at, entry] of entries.entries()) {
    const { trolleys } = settingAt(settings, entry)
    while (trolleys > 0 && at - first >= trolleys) exits[first++] = entry
  }
  return exits
}

interface Entered {
  trolleyNo: number
  entry: number | null
}

/** As they lie in the oven; those without an entry come last. */
const ovenOrder = <Trolley extends Entered>(trolleys: readonly Trolley[]): Trolley[] =>
  [...trolleys].sort(
    (a, b) => (a.entry ?? Infinity) - (b.entry ?? Infinity) || a.trolleyNo - b.trolleyNo || 0, // both inside: NaN
  )

function pushes<Trolley extends Entered>(trolleys: readonly Trolley[], settings: readonly OvenSetting[]) {
  const inside = ovenOrder(trolleys.filter(({ entry }) => entry !== null))
  const exits = pushedOut(
    inside.map(({ entry }) => entry!),
    settings,
  )
  return new Map(inside.map((trolley, at) => [trolley, exits[at] ?? null]))
}

// ---- a trolley's times

/** The second with this clock time that lies nearest to a stored minute, which may have been rounded. */
const nearest = (minute: number, seconds: number) =>
  seconds + DAY_SECONDS * Math.round((minute * 60 - seconds) / DAY_SECONDS)

/** Null without a time. */
export function entrySecond(
  windows: readonly CampaignWindow[],
  date: string,
  timeIn: string | undefined,
  stored?: Pick<DryingTrolley, 'timeIn' | 'entryAbs'>,
): number | null {
  const seconds = secondsOf(timeIn)
  const day = dayNumber(date)
  if (seconds === null || Number.isNaN(day)) return null
  if (stored?.entryAbs && stored.timeIn === timeIn) return nearest(stored.entryAbs, seconds)
  return typedMinute(windows, day, Math.floor(seconds / 60)) * 60 + (seconds % 60)
}

/** The first minute after the entry with this clock time. Without an entry: on the production day. */
export function exitMinute(timeOut: string | undefined, entry: number | null, date: string): number | null {
  const seconds = secondsOf(timeOut)
  const start = entry ?? dayNumber(date) * DAY_SECONDS
  if (seconds === null || Number.isNaN(start)) return null
  return Math.floor((seconds + DAY_SECONDS * Math.ceil((start - seconds) / DAY_SECONDS)) / 60)
}

const clockOf = (second: number) => new Date((second % DAY_SECONDS) * 1000).toISOString().slice(11, 19)

/** As it is stored; the minute that was reckoned with the time holds while the time does. */
const storedExit = ({ timeOut, exitAbs }: DryingTrolley, entry: number | null, date: string) => {
  const seconds = secondsOf(timeOut)
  if (seconds === null) return null
  const holds = exitAbs && exitAbs % 1440 === Math.floor(seconds / 60)
  return holds ? exitAbs : exitMinute(timeOut, entry, date)
}

export interface CampaignTrolley {
  /** Production day of its entry. */
  date: string
  trolleyNo: number
  timeIn: string
  /** Undefined until somebody types an exit. */
  typedOut?: string
  stored?: DryingTrolley
}
export interface CampaignTimes {
  entry: number | null
  exit: number | null
  timeOut: string
  /** The same as if nobody had typed it. */
  before: string
}

export interface OvenRequest {
  windows: readonly CampaignWindow[]
  /** The production day that is worked on: what left before it stays as it is. */
  day: string
  settings: readonly OvenSetting[]
  /** The stored trolleys and settings: an exit that follows from them follows the new ones, any other was typed. */
  before: { trolleys: readonly { date: string; stored: DryingTrolley }[]; settings: readonly OvenSetting[] }
  /** Typed exits give way, too. */
  anew?: boolean
  /** The minute by which a typed exit has been; none for any. */
  now?: number
}

/** The times of all trolleys of the line, in the order given. */
export function campaignTimes(trolleys: readonly CampaignTrolley[], request: OvenRequest): CampaignTimes[] {
  const { windows, day, settings, before, anew } = request
  const entered = (date: string, stored: DryingTrolley) => ({
    stored,
    trolleyNo: Number(stored.trolleyNo),
    entry: entrySecond(windows, date, stored.timeIn, stored),
  })
  const old = new Map<DryingTrolley, number | null>()
  for (const [{ stored }, exit] of pushes(
    before.trolleys.map(({ date, stored }) => entered(date, stored)),
    before.settings,
  ))
    old.set(stored, exit)

  const rows = trolleys.map((trolley) => ({
    ...trolley,
    entry: entrySecond(windows, trolley.date, trolley.timeIn, trolley.stored),
  }))
  const now = pushes(rows, settings)
  const minute = (second: number | null | undefined) => (second == null ? null : Math.floor(second / 60))
  const untyped = (row: (typeof rows)[number]) => {
    const { date, stored } = row
    const pushed = now.get(row) ?? null
    const reckoned = { exit: minute(pushed), timeOut: pushed === null ? '' : clockOf(pushed) }
    if (!stored) return reckoned
    const exit = storedExit(stored, entrySecond(windows, date, stored.timeIn, stored), date)
    const kept = { exit, timeOut: exit === null ? '' : stored.timeOut! }
    if (exit !== null && productionDayAt(windows, exit) < dayNumber(day)) return kept
    // Without an exit a trolley waits for the one that pushes it, unless somebody took its exit away.
    const followed = exit === null ? stored.exitConfirmed !== false : exit === minute(old.get(stored))
    const changed = pushed === null ? exit !== null : secondsOf(stored.timeOut) !== pushed % DAY_SECONDS
    return changed && (followed || (anew && pushed !== null)) ? reckoned : kept
  }
  /** Over a day without work a trolley stays inside for more than a day: its exit is typed on the day on which it leaves. */
  const onThisDay = (first: number | null, exit: number | null) => {
    if (first === null || (exit !== null && productionDayAt(windows, exit) < dayNumber(day))) return first
    const typed = typedMinute(windows, dayNumber(day), first % 1440)
    return typed > first && typed <= (request.now ?? Infinity) ? typed : first
  }
  return rows.map((row): CampaignTimes => {
    const { date, entry, typedOut } = row
    const { exit, timeOut } = untyped(row)
    if (typedOut === undefined || typedOut === timeOut) return { entry, exit, timeOut, before: timeOut }
    return { entry, exit: onThisDay(exitMinute(typedOut, entry, date), exit), timeOut: typedOut, before: timeOut }
  })
}

/** Entries that are missing, one cycle after the trolley before, by place in the list; the first one enters at `first`. */
export function nextEntries(
  entries: readonly (number | null)[],
  first: number | null,
  settings: readonly OvenSetting[],
): Map<number, string> {
  const found = new Map<number, string>()
  let next = first
  for (const [at, known] of entries.entries()) {
    const entry = known ?? next
    if (entry === null) continue
    if (known === null) found.set(at, clockOf(entry))
    const { cycle } = settingAt(settings, entry)
    next = cycle > 0 ? entry + cycle : null
  }
  return found
}
