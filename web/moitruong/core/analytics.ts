// What a station's readings tell: statistics, compliance, when a limit will be reached, and how it stands.
import { PARAM_KEYS, type ParamKey } from '#records/environment'
import { rightNow } from '#utils/server/server-clock'
import { type Judge, plausible, type Reading, tsMs } from './limits'

const HOUR = 3_600_000
/** Minutes without readings after which a station is silent. */
export const SILENT = 60

const present = (value: number | null | undefined): value is number => typeof value === 'number'
/** The values of a parameter that a working sensor can have sent. */
export const valuesOf = (readings: readonly Reading[], p: ParamKey) =>
  readings.flatMap((one) => (present(one[p]) && plausible(p, one[p]) ? [one[p]] : []))

export interface Stats {
  n: number
  min: number
  max: number
  mean: number
  first: number
  last: number
  /** Change in percent from the first half to the second. */
  chg: number
}

export function stats(values: readonly (number | null | undefined)[], p?: ParamKey): Stats | null {
  const kept = values.filter((v): v is number => present(v) && Number.isFinite(v) && (!p || plausible(p, v)))
  const n = kept.length
  if (!n) return null
  const mean = (some: number[]) => (some.length ? some.reduce((sum, v) => sum + v, 0) / some.length : 0)
  const half = Math.floor(n / 2)
  const [m1, m2] = [mean(kept.slice(0, half)), mean(kept.slice(half))]
  let [min, max] = [kept[0]!, kept[0]!]
  for (const v of kept) {
    if (v < min) min = v
    if (v > max) max = v
  }
  const chg = m1 ? ((m2 - m1) / Math.abs(m1)) * 100 : 0
  return { n, min, max, mean: mean(kept), first: kept[0]!, last: kept.at(-1)!, chg }
}

/** Shares in percent, and the number of values beyond a limit. A station sends one reading per minute. */
export function compliance(readings: readonly Reading[], { THRESHOLDS, evalParam }: Judge) {
  let valid = 0
  let exceed = 0
  for (const reading of readings)
    for (const p of PARAM_KEYS) {
      const v = reading[p]
      if (!present(v) || !THRESHOLDS[p] || !plausible(p, v)) continue
      valid++
      if (evalParam(p, v) === 'bad') exceed++
    }
  const span = readings.length > 1 ? (tsMs(readings.at(-1)!.ts) - tsMs(readings[0]!.ts)) / 60_000 : 0
  return {
    rate: valid ? ((valid - exceed) / valid) * 100 : 100,
    uptime: span ? Math.min(100, (readings.length / span) * 100) : 100,
    exceed,
  }
}

/** Those from an instant on. They stand in the order of their times: not each of them need be asked for it. */
export function since(readings: readonly Reading[], instant: number) {
  let [first, end] = [0, readings.length]
  while (first < end) {
    const middle = (first + end) >> 1
    if (tsMs(readings[middle]!.ts) < instant) first = middle + 1
    else end = middle
  }
  return first ? readings.slice(first) : readings
}

/** Hours until the parameter reaches its upper limit if it goes on as in the last three hours; null when it does not. */
export function forecastETA(readings: readonly Reading[], p: ParamKey, { THRESHOLDS }: Judge, now = rightNow()) {
  const max = THRESHOLDS[p]?.max ?? null
  if (max === null) return null
  const points = since(readings, now - 3 * HOUR).flatMap((one) => {
    const v = one[p]
    return present(v) && plausible(p, v) ? [[tsMs(one.ts) / HOUR, v] as const] : []
  })
  const n = points.length
  if (n < 8) return null
  const start = points[0]![0]
  let [sx, sy, sxy, sxx] = [0, 0, 0, 0]
  for (const [at, y] of points) {
    const x = at - start
    sx += x
    sy += y
    sxy += x * y
    sxx += x * x
  }
  const slope = (n * sxy - sx * sy) / (n * sxx - sx * sx || 1)
  const last = points.at(-1)![1]
  if (!Number.isFinite(slope) || slope <= 0 || last >= max) return null
  const eta = (max - last) / slope
  return eta > 0 && eta < 48 ? eta : null
}

/** The last 24 hours as the points of a line in a box of 100 × 22; '' when there is nothing to draw. */
export function sparkPoints(readings: readonly Reading[], p: ParamKey, now = rightNow()) {
  const all = valuesOf(since(readings, now - 24 * HOUR), p)
  const step = Math.max(1, Math.ceil(all.length / 40))
  const kept = all.filter((_, at) => at % step === 0)
  if (kept.length < 2) return ''
  const min = Math.min(...kept)
  const range = Math.max(...kept) - min || 1
  const point = (v: number, at: number) =>
    `${((at / (kept.length - 1)) * 100).toFixed(1)},${(22 - ((v - min) / range) * 22).toFixed(1)}`
  return kept.map(point).join(' ')
}

/** Thins a series to about `maxPts` points; of each stretch the lowest and the highest stay. */
export function decimateSeries<Point extends { y: number }>(series: Point[], maxPts: number): Point[] {
  if (series.length <= maxPts) return series
  const size = Math.max(1, Math.floor(series.length / (maxPts / 2)))
  const kept: Point[] = []
  for (let from = 0; from < series.length; from += size) {
    let [low, high] = [from, from]
    for (let at = from; at < Math.min(from + size, series.length); at++) {
      if (series[at]!.y < series[low]!.y) low = at
      if (series[at]!.y > series[high]!.y) high = at
    }
    kept.push(series[Math.min(low, high)]!)
    if (low !== high) kept.push(series[Math.max(low, high)]!)
  }
  return kept
}

export type StationStatus = 'ok' | 'danger' | 'off'

export function stStatus(last: Reading | undefined, { evalParam }: Judge, now = rightNow()): StationStatus {
  if (!last || now - tsMs(last.ts) > SILENT * 60_000) return 'off'
  return PARAM_KEYS.some((p) => present(last[p]) && evalParam(p, last[p]) === 'bad') ? 'danger' : 'ok'
}
