// A guard's shift of a day, made of the points of his way and what happened on it. A shift belongs to the day on which
// it began: the one from 22:00 to 06:00 is not cut at midnight.
import type { ShiftReport, ShiftRow } from '#records/guards'
import { dayOf } from '#utils/dates'
import { distance, type Point } from '#utils/geo'

/** After so long without any sign another shift has begun, in ms: who rests sends nothing for a while. */
const PAUSE = 4 * 3_600_000

export interface Sign {
  /** Milliseconds. */
  time: number
  place?: Point
  /** Type of an event. */
  event?: string
  why?: string
}

/** Signs of one guard, also from the evening before and the morning after. Null: no shift began on this day. */
export function shiftOf(day: string, signs: readonly Sign[]): Omit<ShiftRow, 'id' | 'name' | 'dept'> | null {
  const row = { first: 0, last: 0, m: 0, gpsOff: 0, lyDo: [] as string[], lost: 0, restart: 0, batt: 0 }
  let before: Sign | undefined
  let place: Point | undefined
  let counts = false
  for (const sign of [...signs].sort((a, b) => a.time - b.time)) {
    if (!before || sign.time - before.time > PAUSE || before.event === 'tracking_stopped') {
      counts = dayOf(sign.time) === day
      place = undefined
    }
    before = sign
    if (!counts) continue
    row.first ||= sign.time
    row.last = sign.time
    if (sign.place) {
      if (place) row.m += distance(place, sign.place)
      ;({ place } = sign)
    }
    if (sign.event === 'denied' || sign.event === 'gps_off') {
      row.gpsOff++
      if (sign.why) row.lyDo.push(sign.why)
    }
    if (sign.event === 'signal_lost') row.lost++
    if (sign.event === 'service_restarted') row.restart++
    if (sign.event === 'battery_restricted') row.batt++
  }
  return row.first ? { ...row, m: Math.round(row.m) } : null
}

/** "12 bảo vệ có ca, 3 lần tắt GPS, 1 lần mất tín hiệu": for those who read only the notice. */
export function inShort({ rows, chuaApp }: ShiftReport) {
  const sum = (key: 'gpsOff' | 'lost' | 'restart') => rows.reduce((total, row) => total + row[key], 0)
  const parts = [
    [sum('gpsOff'), 'lần tắt GPS'],
    [sum('lost'), 'lần mất tín hiệu'],
    [sum('restart'), 'lần app bị đóng'],
    [chuaApp, 'bảo vệ chưa dùng app ca trực'],
  ] as const
  return [`${rows.length} bảo vệ có ca`, ...parts.flatMap(([count, what]) => (count ? [`${count} ${what}`] : []))].join(
    ', ',
  )
}
