// The bales of a tank: which shifts press them, what each shift has counted, which trolleys are still to come, and how
// much dry rubber they should weigh.
import type { ProductionBatch } from '#records/production-batches'
import type { BaleCounts, ExtraBales } from '#records/production-stages'
import type { ShiftEntry } from '#records/shift-schedules'
import { addDays, thisMoment, today } from '#utils/dates'
import { round } from '#utils/numbers'
import { wholeNumber } from './bales'
import { dayNumber } from '#sanxuat/core/clock'
import { endsNextDay } from '#sanxuat/shifts/core/shift-plan'
import { isPlanned } from '#sanxuat/shifts/core/shifts'
import type { TankTrolley, TankTrolleys } from './tank-trolleys'
import type { PressingShift } from '#sanxuat/drying/core/trolley-shift'
import { troughsOf } from '#sanxuat/rolling/core/troughs'

export const shiftKey = (day: string, code: string) => `${day}|${code}`
/** Older counts have only the code of the shift. */
export function splitKey(key = '') {
  const at = key.indexOf('|')
  return { day: key.slice(0, Math.max(at, 0)), code: key.slice(at + 1) }
}

// ---- shifts

export interface ShiftGroup {
  key: string
  /** Production day. */
  day: string
  code: string
  line: string
  crew: string
  /** In the order in which they left. */
  trolleys: TankTrolley[]
}
export interface ShiftGroups {
  groups: ShiftGroup[]
  /** A shift plan is still being read. */
  pending: boolean
  /** Trolleys that left while no shift was planned. */
  unplaced: TankTrolley[]
}

/** The shifts that press the bales of a tank, as its trolleys leave the oven. `pressed`: see `pressingShift`. */
export function shiftGroups(
  { thungs }: Pick<TankTrolleys, 'thungs'>,
  pressed: (trolley: TankTrolley) => PressingShift | null | undefined,
): ShiftGroups {
  const found = new Map<string, ShiftGroup>()
  const unplaced: TankTrolley[] = []
  let pending = false
  const left = Object.values(thungs).filter(({ raLo }) => raLo)
  for (const trolley of left.sort((one, other) => (one.raLoAbs ?? 0) - (other.raLoAbs ?? 0))) {
    const shift = pressed(trolley)
    if (shift === undefined) pending = true
    if (!shift) continue
    const code = shift.code || trolley.raLoCa
    const day = shift.endDay || trolley.dateOut
    const key = shiftKey(day, code)
    const group = found.get(key)
    if (!code) unplaced.push(trolley)
    else if (group) group.trolleys.push(trolley)
    else found.set(key, { key, day, code, line: trolley.dc, crew: shift.crew, trolleys: [trolley] })
  }
  return { groups: [...found.values()], pending, unplaced }
}

export interface BaleCell {
  key: string
  /** '' in older counts. */
  day: string
  code: string
  /** Undefined: no trolley is known that left in this shift. */
  group?: ShiftGroup
  bales?: number
}

/** What can be counted up to the day in view: the shifts of the trolleys, then other counts that the tank has. */
export function baleCells(counts: BaleCounts | undefined, groups: readonly ShiftGroup[], viewed: string): BaleCell[] {
  const left = new Map(Object.entries(counts ?? {}))
  const take = (key: string) => {
    const bales = left.get(key)
    left.delete(key)
    return bales
  }
  const isShown = (day: string) => !day || !viewed || day <= viewed
  const cells = groups
    .filter(({ day }) => isShown(day))
    .map((group): BaleCell => {
      const { key, day, code } = group
      const only = groups.filter((one) => one.code === code).length === 1
      return { key, day, code, group, bales: left.has(key) || !only ? take(key) : take(code) }
    })
  const others = [...left].map(([key, bales]): BaleCell => ({ key, ...splitKey(key), bales }))
  return [...cells, ...others.filter(({ day }) => isShown(day))]
}

/** The shifts that count for a day: those that end on it. `before` is the plan of the day before. */
export function shiftsEndingOn(before: readonly ShiftEntry[], own: readonly ShiftEntry[]): ShiftEntry[] {
  const codes = new Set<string>()
  return [...before.filter(endsNextDay), ...own.filter((shift) => !endsNextDay(shift))].filter(
    (shift) => isPlanned(shift) && !codes.has(shift.code) && !!codes.add(shift.code),
  )
}

/** Other grades that were counted for no shift. */
export const withoutShift = (lines: readonly ExtraBales[] | undefined) =>
  (lines ?? []).filter(({ key, count }) => !key && wholeNumber(count) > 0).length

// ---- trolleys

const VIETNAM_SECONDS = 7 * 3600

/** Has it left the oven, as seen on the day in view? Exits are also entered ahead of time. */
export function hasLeft({ raLo, raLoAbs, dateOut }: TankTrolley, viewed: string, now = thisMoment()): boolean {
  if (!raLo) return false
  if (viewed && viewed < today(now)) return dateOut <= viewed
  return (raLoAbs ?? 0) <= now.getTime() / 1000 + VIETNAM_SECONDS
}

export interface TroughRow {
  muong: number
  /** By their number. */
  trolleys: TankTrolley[]
  expected: number
  out: number
  /** Filled, and not in the oven yet. */
  waiting: number
  /** False: it coagulated, and crumbing has not counted its trolleys. */
  crumbed: boolean
}

export function troughRows(
  batch: Pick<ProductionBatch, 'stageData' | 'techParams'> | null | undefined,
  { thungs, muongThung }: TankTrolleys,
  isOut: (trolley: TankTrolley) => boolean,
): TroughRow[] {
  const all = Object.values(thungs)
  const numbers = [
    ...(batch ? troughsOf(batch) : []).map(({ muong }) => Number(muong)),
    ...Object.keys(muongThung).map(Number),
    ...all.flatMap(({ muongs }) => muongs),
  ]
  return [...new Set(numbers)]
    .filter(Boolean)
    .sort((a, b) => a - b)
    .map((trough) => {
      const trolleys = all.filter(({ muongs }) => muongs.includes(trough)).sort((a, b) => a.trolleyNo - b.trolleyNo)
      const expected = muongThung[trough] || trolleys.length
      const out = trolleys.filter(isOut).length
      return {
        muong: trough,
        trolleys,
        expected,
        out,
        waiting: Math.max(0, expected - trolleys.length),
        crumbed: expected > 0,
      }
    })
}

export const isTroughOut = ({ expected, out }: TroughRow) => expected > 0 && out >= expected

// ---- dry rubber

/**
 * What may be weighed against each other on a production day: the troughs that are out by its last shift, and the bales of the
 * shifts up to it. What leaves in the night after it is pressed for the next day.
 */
export function weighedOn(
  viewed: string,
  batch: ProductionBatch,
  tank: TankTrolleys,
  groups: readonly ShiftGroup[],
): { troughs: number[]; batch: ProductionBatch } {
  const later = new Set(groups.filter(({ day }) => day > viewed).flatMap(({ trolleys }) => trolleys))
  const rows = troughRows(batch, tank, (trolley) => hasLeft(trolley, viewed) && !later.has(trolley))
  const isCounted = (key = '') => splitKey(key).day <= viewed
  const counts = Object.entries(batch.soBanhByCa ?? {})
  return {
    troughs: rows.filter(isTroughOut).map(({ muong }) => muong),
    batch: {
      ...batch,
      soBanhByCa: Object.fromEntries(counts.filter(([key]) => isCounted(key))),
      soBanhThucTe: counts.length ? undefined : batch.soBanhThucTe,
      hoBanhExtra: batch.hoBanhExtra?.filter(({ key }) => isCounted(key)),
    },
  }
}

export interface DryShare {
  /** Estimate for the chosen troughs, kg; their own sum, and that of all. */
  A: number
  raw: number
  rawAll: number
  /** Of the blending tank; 0 while it is not known. */
  hoDry: number
  based: 'ho' | 'muong'
  /** How far the troughs are from the tank, and whether that is too much. */
  dev: number
  warn: boolean
  selN: number
  allN: number
  /** Troughs that were not chosen. */
  missing: number[]
}
const MOST_DEVIATION = 0.05

/** The dry rubber of some troughs of a tank: their share of what the blending tank weighed. */
export function dryShare(
  batch: Pick<ProductionBatch, 'stageData' | 'techParams'>,
  chosen: Record<number, boolean | undefined>,
  tankDry: number,
): DryShare {
  const channels = troughsOf(batch)
  const picked = channels.filter(({ muong }) => chosen[Number(muong)])
  const sum = (of: typeof channels, field: 'klTuoi' | 'klKho') =>
    of.reduce((total, channel) => total + (Number(channel[field]) || 0), 0)
  const [raw, rawAll] = [sum(picked, 'klKho'), sum(channels, 'klKho')]
  const shares = [
    [sum(picked, 'klTuoi'), sum(channels, 'klTuoi')],
    [raw, rawAll],
    [picked.length, channels.length],
  ] as const
  const [part, whole] = shares.find(([some, all]) => some > 0 && all > 0) ?? [0, 1]
  const scaled = tankDry > 0 && part > 0
  const dev = tankDry > 0 && rawAll > 0 ? (rawAll - tankDry) / tankDry : 0
  return {
    A: scaled ? round(tankDry * Math.min(part / whole, 1), 1) : raw,
    raw,
    rawAll,
    hoDry: tankDry,
    based: scaled ? 'ho' : 'muong',
    dev,
    warn: Math.abs(dev) > MOST_DEVIATION,
    selN: picked.length,
    allN: channels.length,
    missing: channels
      .flatMap(({ muong }) => (Number(muong) && !chosen[Number(muong)] ? Number(muong) : []))
      .sort((a, b) => a - b),
  }
}

// ---- which tanks a day is about

/** Those whose latex the day works, and older ones with trolleys or bales of this day or still in the oven. */
export function concernsDay(
  { thungs }: TankTrolleys,
  { coagulated, groups, counts }: { coagulated: string; groups: readonly ShiftGroup[]; counts?: BaleCounts },
  viewed: string,
): boolean {
  const inside = ({ dateIn, dateOut }: TankTrolley) => dateIn <= viewed && (!dateOut || dateOut > viewed)
  return (
    coagulated === addDays(viewed, -1) ||
    groups.some(({ day }) => day === viewed) ||
    Object.keys(counts ?? {}).some((key) => splitKey(key).day === viewed) ||
    Object.values(thungs).some((trolley) => inside(trolley) && dayNumber(viewed) - dayNumber(trolley.dateIn) <= 1)
  )
}
