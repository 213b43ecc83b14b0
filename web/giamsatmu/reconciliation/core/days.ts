// Expected against returned dry rubber, day by day, and the days that are out of control.
import type { PointDay } from '#records/yield-tables'
import { deviation, mean, round } from '#utils/numbers'

export interface DayEntry {
  ngay: string
  /** Dry kg: expected by weighings, returned after acceptance; of the latter latex, cup lump, coagulum, scrap. */
  expected: number
  returned: number
  latex: number
  cupLump: number
  coagulum: number
  scrap: number
  workers: number
  panels: number
  slips: number
  /** Percent; none where nothing was expected. */
  difference?: number
}

const percentApart = (expected: number, returned: number) =>
  expected > 0 ? round(((returned - expected) / expected) * 100, 9) : undefined

const fields = {
  expected: 'dk_qk',
  returned: 'qt_qk',
  latex: 'qt_nuoc',
  cupLump: 'qt_chen',
  coagulum: 'qt_dong',
  scrap: 'qt_day',
  workers: 'soCN',
  panels: 'soPhanCao',
  slips: 'soPhieu',
} as const

export function dayEntries(rows: readonly Partial<PointDay>[]): DayEntry[] {
  const days = new Map<string, DayEntry>()
  for (const row of rows) {
    const { ngay = '' } = row
    const day = days.get(ngay) ?? {
      ngay,
      expected: 0,
      returned: 0,
      latex: 0,
      cupLump: 0,
      coagulum: 0,
      scrap: 0,
      workers: 0,
      panels: 0,
      slips: 0,
    }
    days.set(ngay, day)
    for (const [own, stored] of Object.entries(fields) as [keyof typeof fields, keyof PointDay][])
      day[own] += Number(row[stored]) || 0
  }
  return [...days.values()]
    .map((day) => ({ ...day, difference: percentApart(day.expected, day.returned) }))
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
export const isOutOfControl = (difference: number | undefined, { mean: middle, sd, tolerance }: Control) =>
  difference !== undefined && (Math.abs(difference - middle) > 2 * sd + 1e-9 || Math.abs(difference) > tolerance)

export function statistics(days: readonly DayEntry[], tolerance: number) {
  const values = days.flatMap(({ difference }) => difference ?? [])
  const control: Control = { mean: mean(values) ?? 0, sd: scatterOf(values), tolerance }
  const expected = days.reduce((sum, day) => sum + day.expected, 0)
  const returned = days.reduce((sum, day) => sum + day.returned, 0)
  return {
    ...control,
    expected,
    returned,
    difference: percentApart(expected, returned) ?? 0,
    out: days.filter(({ difference }) => isOutOfControl(difference, control)),
  }
}
export type Statistics = ReturnType<typeof statistics>

/** 10 where nothing readable was typed, or 0. */
export const toleranceOf = (typed: number | null) => Math.abs(typed ?? 0) || 10
