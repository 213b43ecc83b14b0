// Expected against returned dry rubber, day by day, and the days that are out of control.
import type { PointDay } from '#records/yield-tables'
import { deviation, mean, round } from '#utils/numbers'

export interface DayEntry {
  ngay: string
  /** Dry kg: expected by weighings, returned after acceptance; of the latter latex, cup lump, coagulum, scrap. */
  dk: number
  qt: number
  n: number
  c: number
  d: number
  y: number
  soCN: number
  soPC: number
  soPhieu: number
  /** Percent; none where nothing was expected. */
  lech?: number
}

const difference = (expected: number, returned: number) =>
  expected > 0 ? round(((returned - expected) / expected) * 100, 9) : undefined

const fields = {
  dk: 'dk_qk',
  qt: 'qt_qk',
  n: 'qt_nuoc',
  c: 'qt_chen',
  d: 'qt_dong',
  y: 'qt_day',
  soCN: 'soCN',
  soPC: 'soPhanCao',
  soPhieu: 'soPhieu',
} as const

export function dayEntries(rows: readonly Partial<PointDay>[]): DayEntry[] {
  const days = new Map<string, DayEntry>()
  for (const row of rows) {
    const { ngay = '' } = row
    const day = days.get(ngay) ?? { ngay, dk: 0, qt: 0, n: 0, c: 0, d: 0, y: 0, soCN: 0, soPC: 0, soPhieu: 0 }
    days.set(ngay, day)
    for (const [own, stored] of Object.entries(fields) as [keyof typeof fields, keyof PointDay][])
      day[own] += Number(row[stored]) || 0
  }
  return [...days.values()]
    .map((day) => ({ ...day, lech: difference(day.dk, day.qt) }))
    .sort((a, b) => (a.ngay < b.ngay ? -1 : 1))
}

/** σ of a sample; one value alone does not scatter. */
export const scatterOf = (values: readonly number[]) => deviation(values) ?? 0

export interface Control {
  mean: number
  sd: number
  /** Percent that the company allows. */
  tolerance: number
}
/** The limits themselves are still in control. */
export const isOutOfControl = (lech: number | undefined, { mean: middle, sd, tolerance }: Control) =>
  lech !== undefined && (Math.abs(lech - middle) > 2 * sd + 1e-9 || Math.abs(lech) > tolerance)

export function statistics(days: readonly DayEntry[], tolerance: number) {
  const values = days.flatMap(({ lech }) => (lech === undefined ? [] : [lech]))
  const control: Control = { mean: mean(values) ?? 0, sd: scatterOf(values), tolerance }
  const dk = days.reduce((sum, day) => sum + day.dk, 0)
  const qt = days.reduce((sum, day) => sum + day.qt, 0)
  return {
    ...control,
    dk,
    qt,
    lech: difference(dk, qt) ?? 0,
    out: days.filter(({ lech }) => isOutOfControl(lech, control)),
  }
}
export type Statistics = ReturnType<typeof statistics>

/** 10 where nothing readable was typed, or 0. */
export const toleranceOf = (typed: number | null) => Math.abs(typed ?? 0) || 10
