// A team's month by reception points: what the weighings promised, what came back after acceptance, what supervisors found.
import type { SupervisionEntry } from '#records/supervision-entries'
import type { PointDay } from '#records/yield-tables'

export interface MonthRow {
  team: string
  point: string
  /** Days with weighings. */
  days: number
  /** Dry kg: expected, returned. */
  expected: number
  returned: number
  /** Percent; undefined where nothing was expected. */
  difference?: number
  /** Workers, added up over the days; dry kg of one of them on one day. */
  shifts: number
  each?: number
  violations: number
  inspections: number
}

type Sums = Omit<MonthRow, 'difference' | 'each'>
const judged = (row: Sums): MonthRow => ({
  ...row,
  ...(row.expected > 0 && { difference: ((row.returned - row.expected) / row.expected) * 100 }),
  ...(row.shifts > 0 && { each: row.returned / row.shifts }),
})
const empty = (team: string, point: string): Sums => ({
  team,
  point,
  days: 0,
  expected: 0,
  returned: 0,
  shifts: 0,
  violations: 0,
  inspections: 0,
})

/** In no order. Findings without a reception point stand in a row of the team alone. */
export function monthRows(days: readonly Partial<PointDay>[], entries: readonly SupervisionEntry[]): MonthRow[] {
  const rows = new Map<string, Sums>()
  const of = (team = '', point = '') => {
    const key = `${team}|${point}`
    const row = rows.get(key) ?? empty(team, point)
    rows.set(key, row)
    return row
  }
  for (const { doiId, toId, dk_qk, qt_qk, soCN } of days) {
    const row = of(doiId, toId)
    row.days++
    row.expected += Number(dk_qk) || 0
    row.returned += Number(qt_qk) || 0
    row.shifts += Number(soCN) || 0
  }
  for (const entry of entries) {
    const row = of(entry.doiId, entry.toId)
    if (entry.loai === 'kiemtra') row.inspections++
    else if (entry.viPham?.length) row.violations++
  }
  return [...rows.values()].map(judged)
}

/** One team, or the company. Days of several points are the same days. */
export function monthSum(rows: readonly MonthRow[], team = ''): MonthRow {
  const all = empty(team, '')
  for (const row of rows) {
    all.days = Math.max(all.days, row.days)
    for (const part of ['expected', 'returned', 'shifts', 'violations', 'inspections'] as const) all[part] += row[part]
  }
  return judged(all)
}
