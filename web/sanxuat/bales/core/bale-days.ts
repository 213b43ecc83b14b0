// Are the bales of a day all counted? A shift is complete when it is over and every place (a tank, or a compartment of the
// coagulum line) whose trolleys left the oven in it has a count for it; 0 is a count. The store takes over whole days.
import type { ProductionBatch } from '#records/production-batches'
import type { BaleCounts, CountedBy, ExtraBales } from '#records/production-stages'
import type { BaleClosing, DayClosing, ShiftEntry } from '#records/shift-schedules'
import { absoluteMinutes, addDays, thisMoment } from '#utils/dates'
import { isShiftOver, UNTIL_USED_UP } from '#sanxuat/shifts/core/shifts'
import { type ShiftGroup, splitKey } from './tank-balance'
import type { TankTrolleys } from './tank-trolleys'

/** Where bales are counted, and what left the oven for it on the day. */
export interface CountedPlace {
  name: string
  counts: BaleCounts | undefined
  extra: readonly ExtraBales[] | undefined
  /** Trolleys by the code of their shift. One that holds rubber of two tanks is in both. */
  left: ReadonlyMap<string, readonly string[]>
}

const VIETNAM_MINUTES = 7 * 60
/** Nothing dries longer: somebody forgot to enter the exit. Minutes. */
const LONGEST_DRYING = 720

export const tankPlace = (
  { id, batchNo, soBanhByCa, hoBanhExtra }: ProductionBatch,
  groups: readonly ShiftGroup[],
  day: string,
): CountedPlace => ({
  name: `Hồ ${batchNo || id}`,
  counts: soBanhByCa,
  extra: hoBanhExtra,
  left: new Map(
    groups
      .filter((group) => group.day === day)
      .map(({ code, trolleys }) => [code, trolleys.map(({ recordId, trolleyNo }) => `${recordId}|${trolleyNo}`)]),
  ),
})

/** Trolleys that went in on the day or the one before, and should have left long ago. */
export function hangingTrolleys(tanks: readonly TankTrolleys[], day: string, now = thisMoment()): number {
  const minute = Math.floor(now.getTime() / 60_000) + VIETNAM_MINUTES
  const hanging = tanks.flatMap(({ thungs }) =>
    Object.entries(thungs).flatMap(([key, { raLo, dateIn, timeIn }]) => {
      const entry = absoluteMinutes(dateIn, timeIn)
      const isOfDay = dateIn === day || dateIn === addDays(day, -1)
      return !raLo && isOfDay && entry !== null && minute - entry > LONGEST_DRYING ? key : []
    }),
  )
  return new Set(hanging).size
}

export interface ClosingShift {
  code: string
  name: string
  crew: string
  start: string
  end: string
  /** Trolleys or counts name it, and the day's plan does not. */
  outside: boolean
  trolleys: number
  bales: number
  /** Places without a count, with their trolleys. */
  lacking: { name: string; trolleys: number }[]
  over: boolean
  complete: boolean
}
export interface ClosingOfDay {
  shifts: ClosingShift[]
  hanging: number
  complete: boolean
}

/** `expected`: the shifts that end on the day. */
export function closingOfDay(
  day: string,
  expected: readonly ShiftEntry[],
  places: readonly CountedPlace[],
  hanging: number,
  now = thisMoment(),
): ClosingOfDay {
  const bales = new Map<string, number>()
  const counted = places.map(({ counts, extra = [] }) => {
    const lines = [...Object.entries(counts ?? {}), ...extra.map(({ key, count }) => [key, count] as const)]
    const codes = new Set<string>()
    for (const [key, count] of lines) {
      const shift = splitKey(key ?? '')
      if (shift.day !== day || !shift.code) continue
      codes.add(shift.code)
      const number = Number.parseInt(String(count), 10)
      if (!Number.isNaN(number)) bales.set(shift.code, (bales.get(shift.code) ?? 0) + number)
    }
    return codes
  })

  const planned = expected.map(({ code, name, crew = '', startTime, endTime, openEnded }) => ({
    code,
    name: name || code,
    crew,
    start: startTime.slice(0, 5),
    end: openEnded ? UNTIL_USED_UP : (endTime ?? '').slice(0, 5),
    outside: false,
  }))
  const known = new Set(planned.map(({ code }) => code))
  const others = [...new Set([...places.flatMap(({ left }) => [...left.keys()]), ...bales.keys()])]
    .filter((code) => !known.has(code))
    .map((code) => ({ code, name: code, crew: '', start: '', end: '', outside: true }))

  const shifts = [...planned, ...others].map((shift): ClosingShift => {
    const { code } = shift
    const lacking = places.flatMap(({ name, left }, at) => {
      const trolleys = left.get(code)?.length ?? 0
      return trolleys && !counted[at]!.has(code) ? { name, trolleys } : []
    })
    const over = isShiftOver(day, shift, now)
    return {
      ...shift,
      trolleys: new Set(places.flatMap(({ left }) => left.get(code) ?? [])).size,
      bales: bales.get(code) ?? 0,
      lacking,
      over,
      complete: over && !lacking.length,
    }
  })
  return { shifts, hanging, complete: !!shifts.length && !hanging && shifts.every(({ complete }) => complete) }
}

// ---- what is stored of it

type Entry = NonNullable<BaleClosing['lichSu']>[number]
export interface ClosingChanges {
  /** By shift; `entry` joins its history. */
  shifts: Record<string, { closing: BaleClosing; entry: Entry }>
  day: DayClosing
}

const sameCodes = (one: readonly string[] = [], other: readonly string[] = []) => one.join('\n') === other.join('\n')

/** What has changed since the state was stored; null for nothing. */
export function closingChanges(
  stored: { shifts?: Record<string, BaleClosing>; day?: DayClosing },
  { shifts, hanging, complete }: ClosingOfDay,
  { luc, boi, boiId }: Required<CountedBy>,
): ClosingChanges | null {
  const changed: ClosingChanges['shifts'] = {}
  for (const { code, trolleys, bales, lacking, complete: closed } of shifts) {
    if (closed === !!stored.shifts?.[code]?.banhDaChot) continue
    changed[code] = closed
      ? {
          closing: {
            banhDaChot: true,
            banhChotLuc: luc,
            banhChotBoi: `tự động (${boi || 'máy đang mở'})`,
            banhChotBoiId: boiId,
            cach: 'tu_dong',
            soBanhLucChot: bales,
            soThungLucChot: trolleys,
          },
          entry: { hanh: 'du', luc, boi, soBanh: bales, soThung: trolleys },
        }
      : {
          closing: {
            banhDaChot: false,
            banhChotLuc: null,
            banhChotBoi: null,
            banhChotBoiId: null,
            soBanhLucChot: null,
            soThungLucChot: null,
          },
          entry: { hanh: 'chua_du', luc, boi, thieu: lacking.map(({ name }) => name).join(', ') || 'chưa hết ca' },
        }
  }
  const day: DayClosing = {
    du: complete,
    luc,
    caCanChot: shifts.map(({ code }) => code),
    caDaChot: shifts.filter((shift) => shift.complete).map(({ code }) => code),
    thungTreo: hanging,
  }
  const before = stored.day
  const same =
    !!before?.du === complete &&
    (before?.thungTreo ?? 0) === hanging &&
    sameCodes(before?.caCanChot, day.caCanChot) &&
    sameCodes(before?.caDaChot, day.caDaChot)
  return same && !Object.keys(changed).length ? null : { shifts: changed, day }
}

/** The trolleys of a compartment that left in the shifts of a production day. `at`: absolute second. */
export function leftByShift(
  trolleys: readonly { key: string; dateOut: string; abs: number }[],
  windows: readonly { code: string; a: number; b: number }[],
  day: string,
): Map<string, string[]> {
  const left = new Map<string, string[]>()
  for (const { key, dateOut, abs } of trolleys) {
    const code = dateOut === day && windows.find(({ a, b }) => a <= abs && abs < b)?.code
    if (code) left.set(code, [...(left.get(code) ?? []), key])
  }
  return left
}
