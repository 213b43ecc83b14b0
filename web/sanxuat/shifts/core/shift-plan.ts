// A day's shift plan as it is edited and stored. The document of a day holds the shifts that begin on it, so what belongs
// together lies in two of them: the latex of a day is worked on that day or the next one, and a production day of the
// coagulum factory, on which its shifts end, begins in the evening before.
import type { ShiftDefinition } from '#records/factories'
import type { LineSchedules, ShiftEntry, ShiftSchedule } from '#records/shift-schedules'
import { addDays, minutesOf } from '#utils/dates'
import { DAY_MINUTES } from '#sanxuat/core/clock'
import { shiftEnd } from './moments'
import { isPlanned, shiftsOfGroup } from './shifts'

export interface PlanKind {
  /** The field of an entry that names the day that is planned. */
  tag: 'coagDate' | 'prodDate'
  /** The other document, in days from that day; also the `dayOffset` of its entries. */
  other: 1 | -1
}
export const byCoagulation: PlanKind = { tag: 'coagDate', other: 1 }
export const byProduction: PlanKind = { tag: 'prodDate', other: -1 }

/** The plans of the day itself and of its neighbour; null where nothing is stored. */
export interface PlanPair<Plan = Pick<ShiftSchedule, 'lineSchedules' | 'shifts'> | null> {
  own: Plan
  other: Plan
}

export interface PlanRow {
  /** Line group and place of the shift: `muNuoc_0`. */
  id: string
  group: string
  code: string
  name: string
  active: boolean
  dayOffset: -1 | 0 | 1
  startTime: string
  endTime: string
  openEnded: boolean
  crew: string
}

const untagged = ({ coagDate, prodDate }: ShiftEntry) => !coagDate && !prodDate

/** Is it this day's entry? Those from before there were tags belong to the production day on which they begin. */
function isOf(kind: PlanKind, day: string, entry: ShiftEntry, place: keyof PlanPair) {
  const onProductionDay = (kind === byProduction) === (place === 'own')
  return entry[kind.tag] === day || (onProductionDay && untagged(entry))
}

export const endsNextDay = (shift: Parameters<typeof shiftEnd>[0]) => (shiftEnd(shift) ?? 0) >= DAY_MINUTES

/** New times of a shift. A production day is the one on which its shifts end, so a night shift begins on the evening before. */
export function retimed(kind: PlanKind, row: PlanRow, times: Partial<PlanRow>): Partial<PlanRow> {
  const night = endsNextDay({ ...row, ...times })
  if (kind === byCoagulation || night === endsNextDay(row)) return times
  return { ...times, dayOffset: night ? kind.other : 0 }
}

/** Shifts of one line group that work at the same time: 06–18 and 14–22. */
export function overlappingShifts(rows: readonly PlanRow[]): string[] {
  const spans = rows.flatMap((row) => {
    const [start, end] = [minutesOf(row.startTime), minutesOf(row.endTime)]
    if (!row.active || row.openEnded || start === null || end === null) return []
    const from = row.dayOffset * DAY_MINUTES + start
    return { row, from, to: from + ((end - start + DAY_MINUTES) % DAY_MINUTES) }
  })
  return spans.flatMap((one, at) =>
    spans
      .slice(at + 1)
      .filter((other) => other.row.group === one.row.group && one.from < other.to && other.from < one.to)
      .map((other) => `${one.row.name} và ${other.row.name} làm cùng lúc`),
  )
}

/** One row for each shift of a line group: as it is stored, or as new plans begin. */
export function planRows(
  kind: PlanKind,
  day: string,
  group: string,
  definitions: readonly ShiftDefinition[],
  plans: PlanPair,
): PlanRow[] {
  const stored = (['own', 'other'] as const).flatMap((place) =>
    shiftsOfGroup(plans[place], group)
      .filter((entry) => isOf(kind, day, entry, place))
      .map((entry) => ({ entry, dayOffset: place === 'own' ? (0 as const) : kind.other })),
  )
  const isKnown = (code: string) => definitions.some((one) => one.code === code)
  return definitions.map(({ code, name, defaultStart = '', defaultEnd = '' }, at) => {
    const named = stored.filter(({ entry }) => entry.name === name && !isKnown(entry.code))
    const coded = stored.filter(({ entry }) => entry.code === code)
    const own = coded.length ? coded : named
    const saved = own.find(({ entry }) => entry[kind.tag]) ?? own[0]
    const startTime = saved?.entry.startTime || defaultStart
    const openEnded = !!saved?.entry.openEnded
    const endTime = openEnded ? '' : saved?.entry.endTime || defaultEnd
    const night = endsNextDay({ startTime, endTime, openEnded })
    return {
      id: `${group}_${at}`,
      group,
      // The day's sheets and counts name the code that the shift had then.
      code: saved?.entry.code ?? code,
      name,
      // Once something is planned, a shift that is missing was left out on purpose.
      active: saved ? saved.entry.active !== false : !stored.length && !!startTime && !!endTime,
      dayOffset: saved?.dayOffset ?? (kind === byCoagulation ? 1 : night ? -1 : 0),
      startTime,
      endTime,
      openEnded,
      crew: saved?.entry.crew ?? '',
    }
  })
}

export interface ForeignShift {
  group: string
  entry: ShiftEntry
  /** Day on which it begins. */
  day: string
}

/** Shifts that begin on `start` and serve another day than the one that is planned. */
export const foreignShifts = (
  schedules: LineSchedules | null | undefined,
  start: string,
  kind: PlanKind,
  day: string,
): ForeignShift[] =>
  Object.entries(schedules ?? {}).flatMap(([group, entries]) =>
    entries
      .filter((entry) => isPlanned(entry) && !!entry[kind.tag] && entry[kind.tag] !== day)
      .map((entry) => ({ group, entry, day: start })),
  )

const isTime = (text: string) => /^\d{2}:\d{2}$/.test(text) && minutesOf(text) !== null
export const isComplete = ({ active, startTime, endTime, openEnded }: PlanRow) =>
  !active || (isTime(startTime) && (openEnded || isTime(endTime)))

/** Older plans have one list for all groups. */
const schedulesOf = (plan: PlanPair['own'], groups: readonly string[]): LineSchedules =>
  plan?.lineSchedules
    ? { ...plan.lineSchedules }
    : Object.fromEntries(plan?.shifts ? groups.map((group) => [group, plan.shifts!]) : [])

/** Both documents with the rows in them. Entries of other days, and groups without rows, stay as they are. */
export function withRows(
  kind: PlanKind,
  day: string,
  rows: readonly PlanRow[],
  plans: PlanPair,
  groups: readonly string[],
): PlanPair<LineSchedules> {
  const next = { own: schedulesOf(plans.own, groups), other: schedulesOf(plans.other, groups) }
  for (const row of rows) {
    const { group, code, name, startTime, endTime, openEnded, dayOffset } = row
    for (const place of ['own', 'other'] as const)
      next[place][group] = (next[place][group] ?? []).filter(
        (entry) => entry.code !== code || !isOf(kind, day, entry, place),
      )
    if (!row.active) continue
    const crew = row.crew.trim()
    next[dayOffset ? 'other' : 'own'][group]!.push({
      code,
      name,
      startTime,
      active: true,
      [kind.tag]: day,
      dayOffset,
      ...(crew && { crew }),
      ...(openEnded ? { openEnded } : { endTime }),
    })
  }
  return next
}

/** The shifts of a production day of the coagulum factory: those within it, then those of the evening before. */
export const shiftsOfProductionDay = (group: string, day: string, { own, other }: PlanPair): ShiftEntry[] => [
  ...(own?.lineSchedules?.[group] ?? []).filter((entry) => isPlanned(entry) && (entry.prodDate ?? day) === day),
  ...(other?.lineSchedules?.[group] ?? []).filter((entry) => isPlanned(entry) && entry.prodDate === day),
]

/** Shifts with which times can be compared, by line group. */
export const usableShifts = (plan: PlanPair['own'], groups: readonly string[]): LineSchedules =>
  Object.fromEntries(
    Object.entries(schedulesOf(plan, groups)).map(([group, entries]) => [
      group,
      entries.filter((entry) => isPlanned(entry) && (!!entry.endTime || !!entry.openEnded)),
    ]),
  )

// ---- a month

export interface CrewTotal {
  crew: string
  shifts: number
  nights: number
  /** Of shifts with a fixed end. */
  minutes: number
  openEnded: number
}

/** What each crew worked, in the order of its first shift; '' for shifts without one. */
export function crewTotals(entries: readonly ShiftEntry[]): CrewTotal[] {
  const totals = new Map<string, CrewTotal>()
  for (const { crew = '', startTime, endTime = '', openEnded = false } of entries) {
    const total = totals.get(crew) ?? { crew, shifts: 0, nights: 0, minutes: 0, openEnded: 0 }
    totals.set(crew, total)
    total.shifts++
    if (openEnded) {
      total.openEnded++
      continue
    }
    const night = endsNextDay({ startTime, endTime, openEnded })
    const [start, end] = [minutesOf(startTime), minutesOf(endTime)]
    if (night) total.nights++
    if (start !== null && end !== null) total.minutes += end - start + (night ? DAY_MINUTES : 0)
  }
  return [...totals.values()]
}

export const otherDay = (kind: PlanKind, day: string) => addDays(day, kind.other)
