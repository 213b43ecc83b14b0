// Sums over the days that are shown: of the summary's daily series, and of the day records by a dimension.
import { presets } from '#components/fields/date-range'
import type { DayTotals, FuelDay, Totals } from '#records/fuel'
import { addDays, daysBetween, daysFrom, today } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'

const ranges = {
  '7': presets.week,
  '30': presets.days30,
  thangnay: presets.month,
  thangtruoc: presets.lastMonth,
  namnay: presets.year,
} as const
export const PRESETS = Object.entries(ranges).map(([key, [label]]) => ({ key, label }))

/** First and last day of a preset; of any other key the last 30 days. */
export function tinhPreset(key: string, day = today()) {
  const [, range] = Object.hasOwn(ranges, key) ? ranges[key as keyof typeof ranges] : presets.days30
  const { from, to } = range(day)
  return { tu: from, den: to }
}

/** Both ends counted. */
export const soNgayGiua = (from: string, to: string) => daysBetween(from, to) + 1

export interface PeriodSum {
  lit: number
  tien: number
  luot: number
  /** Days with litres. */
  ngayCo: number
}

export function tongKhoang(series: readonly DayTotals[], from: string, to: string): PeriodSum {
  const sum = { lit: 0, tien: 0, luot: 0, ngayCo: 0 }
  for (const { d, lit, tien, luot } of series) {
    if (d < from || d > to) continue
    sum.lit += lit || 0
    sum.tien += tien || 0
    sum.luot += luot || 0
    if (lit > 0) sum.ngayCo++
  }
  return sum
}

/** A row for each day of the calendar. */
export function chuoiDu(series: readonly DayTotals[], from: string, to: string): DayTotals[] {
  const rows = new Map(series.map((row) => [row.d, row]))
  return daysFrom(from, to).map((d) => rows.get(d) ?? { d, lit: 0, tien: 0, luot: 0 })
}

export interface DimensionRow {
  k: string
  ten: string
  lit: number
  tien: number
  luot: number
}

type Dimension = 'theoLoai' | 'theoCot' | 'theoCa' | 'theoDonVi'

/** The sums of each key over all days, the most litres first. `name`: where the records have none. */
export function gomChieu(days: readonly FuelDay[], field: Dimension, name?: (key: string) => string): DimensionRow[] {
  const rows: Record<string, DimensionRow> = {}
  for (const day of days)
    for (const [k, { ten, lit = 0, tien = 0, luot = 0 }] of Object.entries<Totals>(day[field] ?? {})) {
      const row = (rows[k] ??= { k, ten: ten || (name ? name(k) : k), lit: 0, tien: 0, luot: 0 })
      row.lit += lit
      row.tien += tien
      row.luot += luot
    }
  return Object.values(rows).sort((a, b) => b.lit - a.lit)
}

const SHIFTS = ['Sáng', 'Chiều', 'Đêm']

/** The shifts in their order, others behind them, and the one with the most litres. */
export function shiftsOf(days: readonly FuelDay[]) {
  const met = gomChieu(days, 'theoCa')
  const missing = SHIFTS.filter((k) => !met.some((row) => row.k === k))
  const all = [...met, ...missing.map((k): DimensionRow => ({ k, ten: k, lit: 0, tien: 0, luot: 0 }))]
  const place = ({ k }: DimensionRow) => (SHIFTS.includes(k) ? SHIFTS.indexOf(k) : SHIFTS.length)
  return { busiest: all[0]?.k, rows: [...all].sort((a, b) => place(a) - place(b)) }
}

export interface Change {
  text: string
  look: '' | 'up' | 'down'
}

/** How a figure compares with that of the period before; null: nothing to say. */
export function changeBetween(now: number, before: number): Change | null {
  if (!before) return now ? { text: 'Kỳ trước chưa có số', look: '' } : null
  const percent = ((now - before) / before) * 100
  if (Math.abs(percent) < 0.05) return { text: '= kỳ trước', look: '' }
  return { text: `${showNumber(round(Math.abs(percent), 1), 1)}%`, look: percent > 0 ? 'up' : 'down' }
}

/** The period of the same length that ends the day before. */
export function periodBefore({ tu, den }: { tu: string; den: string }) {
  return { tu: addDays(tu, -soNgayGiua(tu, den)), den: addDays(tu, -1) }
}

/** How a period is drawn: long ones as lines, and with values only where they have room. */
export const periodLook = (days: number) => ({ line: days > 62, values: days <= 31, sparkLine: days > 45 })
