// The automatic waste-water stations: the company's access to their readings, or a stand-in that measures every minute.
import { dice } from '#backend/seed/dice'
import type { Backend } from '#backend/services'
import { stations } from '#moitruong/constants'
import { PARAM_KEYS, type ParamKey, type ReadingDay, type ReadingPoint } from '#records/environment'
import { daysBetween, daysFrom, isDay, minutesOf, showMinutes, timeNow, today } from '#utils/dates'
import { round } from '#utils/numbers'
import { onlyInSample } from './stand-ins'

/** `appConfig/quanTracThu`, for demonstrations and tests of the stand-in. */
interface Script {
  /** The reason why it does not answer. */
  fail?: string
}

/**
 * The readings of these days. `WATER_ADDRESS` answers `/readings?from=…&to=…` with a list of `ReadingDay` for the bearer
 * of `WATER_KEY`.
 */
export async function stationReadings(backend: Backend, from: string, to: string): Promise<ReadingDay[]> {
  const { WATER_ADDRESS = '', WATER_KEY = '' } = process.env
  if (!WATER_ADDRESS) {
    onlyInSample('Trạm quan trắc nước thải')
    const { fail } = backend.documents.get<Script>('appConfig/quanTracThu') ?? {}
    if (fail) throw new Error(fail)
    const last = to < today() ? to : today()
    return daysFrom(from, last).flatMap((day) => Object.keys(stations).map((tag) => sampleDay(tag, day)))
  }
  const response = await fetch(`${WATER_ADDRESS}/readings?${new URLSearchParams({ from, to })}`, {
    headers: { authorization: `Bearer ${WATER_KEY}` },
    signal: AbortSignal.timeout(120_000),
  })
  if (!response.ok) throw new Error(`Trạm quan trắc: HTTP ${response.status}`)
  const answer: unknown = await response.json()
  if (!Array.isArray(answer)) throw new Error('Trạm quan trắc: câu trả lời không phải danh sách')
  const known = answer.flatMap((one: Partial<ReadingDay> | null) => checked(one, from, to))
  if (answer.length && !known.length) throw new Error('Trạm quan trắc: không đọc được bản ghi nào')
  return known
}

/**
 * A station whose record cannot be read keeps no other from being read; a silent one may come without readings. One whose
 * clock has lost the new year must not write over the readings of the old one.
 */
function checked(sent: Partial<ReadingDay> | null, from: string, to: string): ReadingDay[] {
  const { tag, date } = sent ?? {}
  const points = sent?.points ?? []
  if (typeof tag !== 'string' || !tag || !isDay(date) || date < from || date > to || !Array.isArray(points)) {
    console.error(`[environment] unknown record of a station: ${JSON.stringify(sent)?.slice(0, 200)}`)
    return []
  }
  const known = points.flatMap((point) => {
    if (!/^\d\d:\d\d(:\d\d)?$/.test(point?.t) || minutesOf(point.t) === null) return []
    const kept: ReadingPoint = { t: point.t }
    for (const p of PARAM_KEYS) {
      const value = point[p]
      if (typeof value === 'number') kept[p] = value
      else if (typeof value === 'string') kept[p] = value.slice(0, 40)
    }
    return [kept]
  })
  return [{ tag, date, points: known }]
}

// ---- the stand-in: the same readings whenever they are asked for, and every week the same troubles

const usual: Record<ParamKey, [mean: number, swing: number]> = {
  COD: [46, 6],
  pH: [7.3, 0.25],
  TSS: [27, 4],
  NH4: [2.4, 0.5],
  Color: [24, 4],
  Temp: [30, 1.5],
  FlowIn: [38, 7],
  Flow: [35, 6],
}

export interface Trouble {
  /** None: the station is silent. */
  param?: ParamKey
  from: string
  to: string
  /** What it rises or falls to; what a broken sensor sends. */
  peak?: number | string
  broken?: true
}

/** By the days of a week that begins on another day for each station. */
const week: Trouble[][] = [
  [{ param: 'COD', from: '09:00', to: '10:30', peak: 96 }],
  [],
  [{ param: 'pH', from: '13:00', to: '13:20', peak: 0, broken: true }],
  [{ param: 'NH4', from: '15:00', to: '16:30', peak: 4.7 }],
  [{ from: '02:00', to: '03:40' }],
  [{ param: 'pH', from: '07:10', to: '07:50', peak: 5.4 }],
  [{ param: 'TSS', from: '21:00', to: '21:30', peak: 'Lỗi đầu đo', broken: true }],
]
export const troublesOf = (tag: string, day: string): Trouble[] =>
  week[(daysBetween('2025-01-01', day) + Object.keys(stations).indexOf(tag) * 3) % week.length]!

function sampleDay(tag: string, date: string): ReadingDay {
  const next = dice(Number(date.replaceAll('-', '')) * 10 + Object.keys(stations).indexOf(tag))
  const shift = PARAM_KEYS.map(() => next() * 6)
  const minutes = date < today() ? 1440 : minutesOf(timeNow())! + 1
  const troubles = troublesOf(tag, date).map((one) => ({
    ...one,
    first: minutesOf(one.from)!,
    last: minutesOf(one.to)!,
  }))
  const points: ReadingPoint[] = []
  for (let minute = 0; minute < minutes; minute++) {
    const point: ReadingPoint = { t: showMinutes(minute) }
    for (const [at, p] of PARAM_KEYS.entries()) {
      const [mean, swing] = usual[p]
      const slow = Math.sin((minute / 1440) * 2 * Math.PI * 2 + shift[at]!) * 0.7
      point[p] = round(mean + swing * (slow + (next() - 0.5) * 0.4), 2)
    }
    const now = troubles.filter(({ first, last }) => minute >= first && minute < last)
    for (const { param, peak, broken, first, last } of now) {
      if (!param) continue
      const rise = Math.sin(((minute - first) / (last - first)) * Math.PI)
      const value = point[param] as number
      point[param] = broken ? peak : round(value + ((peak as number) - value) * rise, 2)
    }
    if (now.every(({ param }) => param)) points.push(point)
  }
  return { tag, date, points }
}
