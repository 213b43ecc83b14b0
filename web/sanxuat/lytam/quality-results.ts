// What the quality laboratory measured of a storage lot's sample, as the workbook takes it over.
import type { TestSheet } from '#records/laboratory-sheets'
import { mean, round } from '#utils/numbers'
import { toNumber } from './core/numbers'

/** Indicators of the laboratory's sheets, and the readings that they become here; the pH stands beside the ammonia. */
const CT_QLCL = {
  TSC: 'tsc',
  DRC: 'drc',
  NH3_PH: 'nh3',
  VFA: 'vfa',
  KOH: 'koh',
  MST: 'mst',
  VISCOSITY: 'nhot',
} as const
type Reading = (typeof CT_QLCL)[keyof typeof CT_QLCL] | 'ph'
/** In the order of the table, with the decimals that are shown and those that are taken over. */
export const readings: readonly (readonly [Reading, string, shown: number, taken: number])[] = [
  ['tsc', 'TSC', 3, 2],
  ['drc', 'DRC', 3, 2],
  ['nh3', 'NH₃', 3, 3],
  ['ph', 'pH', 3, 2],
  ['vfa', 'VFA', 3, 4],
  ['koh', 'KOH', 3, 3],
  ['mst', 'MST', 0, 0],
  ['nhot', 'Độ nhớt', 0, 0],
]

export type Means = Record<Reading, number | null>

/** The means of a sample over all sheets of its day. Readings for practice were measured by nobody. */
export function meansOf(sheets: readonly Pick<TestSheet, 'indicator' | 'rows' | 'deletedAt'>[], number: string): Means {
  const found = Object.fromEntries(readings.map(([key]) => [key, [] as number[]])) as Record<Reading, number[]>
  const add = (key: Reading, value: unknown) => {
    const read = toNumber(value)
    if (read !== null) found[key].push(read)
  }
  for (const { indicator, rows = [], deletedAt } of sheets) {
    if (deletedAt || !Object.hasOwn(CT_QLCL, indicator)) continue
    for (const row of rows) {
      if (row.generated || String(row.lot) !== number) continue
      add(CT_QLCL[indicator as keyof typeof CT_QLCL], row.result)
      if (indicator === 'NH3_PH') add('ph', row.pH)
    }
  }
  return Object.fromEntries(readings.map(([key]) => [key, mean(found[key])])) as Means
}

/** Rounded, as they stand in the lot's results. */
export const takenOver = (means: Means) =>
  Object.fromEntries(
    readings.map(([key, , , decimals]) => [key, means[key] === null ? null : round(means[key], decimals)]),
  ) as Means
