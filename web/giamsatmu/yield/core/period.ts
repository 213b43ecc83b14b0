// The yield of lots over some days, and the measure that suits them: one day does not tap a whole lot, three cover at
// least one round of tapping.
import { daysBetween, isDay } from '#utils/dates'

/** Both days count; undefined when a date cannot be read. */
export const daysOf = (from: string, to: string) => (isDay(from) && isDay(to) ? daysBetween(from, to) + 1 : undefined)

export const isLong = (from: string, to: string) => (daysOf(from, to) ?? 0) >= 3

export interface YieldSums {
  /** Dry kg and hectares. */
  qk: number
  dienTich: number
  slips: number
  panels: number
  workers: number
  from: string
  to: string
}
export interface YieldMeasure {
  value: number | undefined
  label: string
  note: string
}

export function yieldMeasure(
  { qk, dienTich, slips, panels, workers, from, to }: YieldSums,
  show: (value: number, decimals?: number) => string,
): YieldMeasure {
  if (isLong(from, to) && dienTich > 0)
    return {
      value: qk / dienTich,
      label: 'Năng suất TB (kg/ha)',
      note: `${daysOf(from, to)} ngày · đã phủ ≥1 vòng cạo`,
    }
  const why = 'kg/ha bỏ qua vì 1 ngày không cạo hết lô'
  if (!panels) return { value: slips ? qk / slips : undefined, label: 'Bình quân 1 phiếu cân (kg)', note: why }
  const each = workers ? ` · 1 CN ${show(qk / workers, 1)} kg` : ''
  return { value: qk / panels, label: 'Bình quân 1 phần cạo (kg)', note: `${show(panels)} phần cạo${each} · ${why}` }
}

/** The slips of a team and a reception point, '' for all; keys are both, joined by a bar. */
export const slipsOf = (points: Record<string, { n: number }>, team: string, point: string) =>
  Object.entries(points).reduce((sum, [key, { n }]) => {
    const [itsTeam, itsPoint] = key.split('|')
    return (!team || itsTeam === team) && (!point || itsPoint === point) ? sum + n : sum
  }, 0)
