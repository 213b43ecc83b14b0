// A guard's shift of a day, made of the points of his way and what happened on it. A shift belongs to the day on which
// it began: the one from 22:00 to 06:00 is not cut at midnight.
import type { ShiftReport, ShiftRow } from '#records/guards'
import { dayOf, timeOf } from '#utils/dates'
import { pacer } from '#diemdanh/watch/core/route'
import type { Point } from '#utils/map/geo'

const HOUR = 3_600_000
/** After so long without any sign another shift has begun, in ms: who rests sends nothing for a while. */
const PAUSE_MS = 4 * HOUR
/** Within so long after its beginning it is the same shift: an empty battery may take hours to be charged. */
const SHIFT_MS = 8.5 * HOUR
/** What a telephone said last may arrive so long after the end of the shift, in ms. */
const LATE = HOUR / 6
/** Who ended it by mistake, or signed out, begins again before so long, in ms. Before dawn that is no other shift. */
const RESUME_MS = HOUR
const DAWN = '05:00'
/** Who opens the page for less, in ms, only looks at something: on a day with a shift it is none. */
const LOOK = HOUR / 6

export interface Sign {
  /** Milliseconds. */
  time: number
  /** `accuracy` in metres. */
  place?: Point & { accuracy?: number }
  /** Type of an event. */
  event?: string
  why?: string
}

type Row = Omit<ShiftRow, 'id' | 'name' | 'dept'>
const begin = (time: number): Row => ({
  first: time,
  last: time,
  m: 0,
  gpsOff: 0,
  lyDo: [],
  lost: 0,
  restart: 0,
  batt: 0,
})

/**
 * The shifts that a guard began on this day: who stands in the morning and again at night has two. His signs are also from the
 * evening before and the morning after.
 */
export function shiftsIn(day: string, signs: readonly Sign[]): Row[] {
  const shifts: Row[] = []
  let row: Row | undefined
  let pace = pacer()
  let endedAt = Infinity
  let isOff = false
  for (const sign of [...signs].sort((a, b) => a.time - b.time)) {
    const isNext = row && sign.time - row.last > PAUSE_MS && sign.time - row.first > SHIFT_MS
    const sinceEnd = sign.time - endedAt
    let isAfterEnd = sinceEnd > (sign.event === 'tracking_started' ? 0 : LATE)
    if (isAfterEnd && sinceEnd < RESUME_MS && timeOf(sign.time) < DAWN) {
      isAfterEnd = false
      endedAt = Infinity
    }
    if (!row || isNext || isAfterEnd) {
      shifts.push((row = begin(sign.time)))
      pace = pacer()
      endedAt = Infinity
      isOff = false
    }
    row.last = sign.time
    if (sign.event === 'tracking_stopped') endedAt = sign.time
    if (sign.place) row.m += pace(sign.place)
    // One refusal may be told twice, by the permission and by the test of location, until a place comes again.
    if (sign.place || sign.event === 'enabled') isOff = false
    if ((sign.event === 'denied' || sign.event === 'gps_off') && !isOff) {
      isOff = true
      row.gpsOff++
      if (sign.why) row.lyDo.push(sign.why)
    }
    if (sign.event === 'signal_lost') row.lost++
    if (sign.event === 'service_restarted') row.restart++
    if (sign.event === 'battery_restricted') row.batt++
  }
  const own = shifts.filter(({ first }) => dayOf(first) === day)
  const stood = own.filter(({ first, last }) => last - first > LOOK)
  const counted = stood.length ? stood : own
  const rows: Row[] = []
  for (const one of counted) {
    const before = rows.at(-1)
    // Who ended his shift by mistake, or stays for the next one, goes on with it.
    if (before && one.first - before.last <= PAUSE_MS) rows.splice(-1, 1, joined(before, one))
    else rows.push(one)
  }
  return rows.map((one) => ({ ...one, m: Math.round(one.m) }))
}

const joined = (one: Row, next: Row): Row => ({
  first: one.first,
  last: next.last,
  m: one.m + next.m,
  gpsOff: one.gpsOff + next.gpsOff,
  lyDo: [...one.lyDo, ...next.lyDo],
  lost: one.lost + next.lost,
  restart: one.restart + next.restart,
  batt: one.batt + next.batt,
})

/** "12 bảo vệ có ca, 3 lần tắt GPS, 1 lần mất tín hiệu": for those who read only the notice. */
export function inShort({ rows, chuaApp }: ShiftReport) {
  const sum = (key: 'gpsOff' | 'lost' | 'restart') => rows.reduce((total, row) => total + row[key], 0)
  const parts = [
    [sum('gpsOff'), 'lần tắt GPS'],
    [sum('lost'), 'lần mất tín hiệu'],
    [sum('restart'), 'lần app bị đóng'],
    [chuaApp, 'bảo vệ chưa dùng app ca trực'],
  ] as const
  return [
    `${new Set(rows.map(({ id }) => id)).size} bảo vệ có ca`,
    ...parts.flatMap(([count, what]) => (count ? [`${count} ${what}`] : [])),
  ].join(', ')
}
