// What the guards' telephones report: the Android application writes it by itself. Here stands its stand-in, which walks
// the guards of the sample company on their rounds, some of them with the troubles of real telephones.
import { dice } from '#backend/seed/dice'
import type { LiveGuard } from '#records/guards'
import { addDays, today } from '#utils/dates'
import { metresBetween, type Point } from '#utils/map/geo'
import { round } from '#utils/numbers'

const HOUR = 3_600_000
const DEGREES_PER_KM = 1 / 111.2
/** Metres a second. */
const METRES_PER_SECOND = 1.1

export interface Round {
  /** Corners of the way, and how long the guard rests at each, in ms. */
  corners: (Point & { rest: number })[]
  /** Hour at which the shift of eight hours begins. */
  begins: number
}

/** The round of the guard with this number, near a place. */
export function roundOf(number: number, { lat, lng }: Point): Round {
  const chance = dice(number * 7919)
  const corners = Array.from({ length: 9 }, (_, at) => {
    const [angle, far] = [(at / 9) * 2 * Math.PI, (0.35 + chance() * 0.9) * DEGREES_PER_KM]
    const rest = chance() < 0.4 ? (6 + chance() * 18) * 60_000 : 0
    return { lat: lat + far * Math.cos(angle), lng: lng + far * Math.sin(angle), rest }
  })
  return { corners, begins: [6, 14, 22][number % 3]! }
}

/** Where the guard is so many ms after the shift began. */
export function placeAt({ corners }: Round, since: number): Point & { moving: boolean; metres: number } {
  let left = since
  let metres = 0
  for (let at = 0; ; at++) {
    const [from, to] = [corners[at % corners.length]!, corners[(at + 1) % corners.length]!]
    if (left < from.rest) return { lat: from.lat, lng: from.lng, moving: false, metres }
    left -= from.rest
    const length = metresBetween(from, to)
    const takes = (length / METRES_PER_SECOND) * 1000
    if (left < takes) {
      const part = left / takes
      const between = (one: number, other: number) => one + (other - one) * part
      const place = { lat: between(from.lat, to.lat), lng: between(from.lng, to.lng) }
      return { ...place, moving: true, metres: metres + length * part }
    }
    left -= takes
    metres += length
  }
}

/** The beginning of the shift that runs at this moment, in ms; null off duty. */
export function shiftAt({ begins }: Round, now: number): number | null {
  for (const day of [today(new Date(now)), addDays(today(new Date(now)), -1)]) {
    const start = Date.parse(`${day}T00:00:00+07:00`) + begins * HOUR
    if (now >= start && now < start + 8 * HOUR) return start
  }
  return null
}

const devices = ['SM-A057F', 'SM-A155F', 'CPH2591', 'Redmi 13C', 'V2247']

/** How long the guard's telephone has been silent, in ms. */
export const silenceOf = (number: number) => (number % 7 === 3 ? 37 * 60_000 : 0)

/** What a telephone would have reported last. Every seventh has a trouble of its own. */
export function reportOf(number: number, way: Round, now: number): LiveGuard {
  const trouble = number % 7
  const start = shiftAt(way, now)
  const common = {
    isSecurity: true,
    source: 'native' as const,
    device: devices[number % devices.length],
    appVersion: number % 5 ? '2.4.10' : '2.3.0',
    authOk: true,
    batteryOptOk: number % 4 !== 1,
  }
  if (start === null) {
    const day = today(new Date(now))
    const ends = [0, -1, -2].map((days) => Date.parse(`${addDays(day, days)}T00:00:00+07:00`) + (way.begins + 8) * HOUR)
    const offDutyAt = ends.find((end) => end <= now)!
    const { lat, lng } = placeAt(way, 8 * HOUR - 1000)
    const last = { lastHeartbeatAt: offDutyAt, lastGpsUpdateAt: offDutyAt, updatedAt: offDutyAt, offDutyAt }
    return {
      ...common,
      ...last,
      trackingState: 'offduty',
      latitude: round(lat, 6),
      longitude: round(lng, 6),
      accuracy: 9,
    }
  }
  const silent = Math.min(now - start, silenceOf(number))
  const at = now - silent
  const { lat, lng, moving, metres } = placeAt(way, at - start)
  const battery = Math.max(4, Math.round(96 - ((at - start) / HOUR) * (trouble === 3 ? 30 : 6)))
  return {
    ...common,
    latitude: round(lat, 6),
    longitude: round(lng, 6),
    accuracy: 5 + (number % 9),
    gpsStatus: 'active',
    lastHeartbeatAt: at,
    lastGpsUpdateAt: at,
    updatedAt: at,
    trackingState: 'tracking',
    battery,
    charging: false,
    moving,
    shiftStartedAt: start,
    shiftDistanceM: Math.round(metres),
    ...(trouble === 4 && { gpsIssue: 'off', gpsOffWhy: 'Bảo vệ tắt vị trí trong thanh trạng thái' }),
    ...(trouble === 5 && { mock: true }),
  }
}
