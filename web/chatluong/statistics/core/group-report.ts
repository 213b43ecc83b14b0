// The monthly report to the parent group: results pooled by factory, grade and kind of lot, and the rows of its tables.
import type { Cell } from '#utils/papers/excel'
import type { ReportColumn } from '#utils/papers/excel-report'
import type { JudgedIndicator } from '#records/laboratory-standards'
import { mean, round } from '#utils/numbers'
import { statisticOf, columnKinds } from './company-report'
import { resultDecimals, statistics, type SvrLot } from '#chatluong/verdicts/core/evaluate'
import { hasValue } from '#chatluong/terms/core/indicators'

const poolKeys = ['CB', 'TRO', 'BH', 'NITO', 'PRI_po', 'PRI_pri', 'MAU', 'ML'] as const
type PoolKey = (typeof poolKeys)[number]
type Lists = Record<PoolKey, number[]>
export interface PoolEntry extends Lists {
  /** Widths of the results, one for each lot with at least two of them. */
  _lr: Lists
  /** Samples. */
  mau: number
  tons: number
}
const lists = (): Lists => ({ CB: [], TRO: [], BH: [], NITO: [], PRI_po: [], PRI_pri: [], MAU: [], ML: [] })

/** By factory, grade and bucket; entries are made when they are first asked for. */
export class Pool {
  private readonly entries = new Map<string, PoolEntry>()

  find = (factory: string, grade: string, bucket: string) => this.entries.get([factory, grade, bucket].join('|'))

  _poolBucket(factory: string, grade: string, bucket: string): PoolEntry {
    const key = [factory, grade, bucket].join('|')
    let entry = this.entries.get(key)
    if (!entry) this.entries.set(key, (entry = { ...lists(), _lr: lists(), mau: 0, tons: 0 }))
    return entry
  }
}

/** Results may be texts, as older sheets have them. */
export type LotValues = Partial<Record<PoolKey, readonly unknown[]>>

export function addToPool(entry: PoolEntry, results: LotValues | SvrLot) {
  for (const key of poolKeys) {
    const values = (results[key] ?? []).filter(hasValue).map(Number)
    entry[key].push(...values)
    if (values.length > 1) entry._lr[key].push(Math.max(...values) - Math.min(...values))
  }
}

// ---- the 32 cells of the indicators

type Figure = 'mean' | 'sd3' | 'upper' | 'max' | 'min' | 'range'
const titles: Record<Figure, string> = {
  mean: 'X̄',
  sd3: '3Sd',
  upper: 'X̄+3Sd',
  max: 'Xmax',
  min: 'Xmin',
  range: 'R',
}
const spread: readonly Figure[] = ['mean', 'sd3', 'upper', 'max']
const three: readonly Figure[] = ['mean', 'max', 'range']
const four: readonly Figure[] = ['mean', 'max', 'min', 'range']
const groups: readonly { key: PoolKey; of: JudgedIndicator; title: string; figures: readonly Figure[] }[] = [
  { key: 'CB', of: 'CB', title: 'Tạp chất (%)', figures: spread },
  { key: 'TRO', of: 'TRO', title: 'Tro (%)', figures: spread },
  { key: 'BH', of: 'BH', title: 'Bay hơi (%)', figures: three },
  { key: 'NITO', of: 'NITO', title: 'Nitơ (%)', figures: three },
  { key: 'PRI_po', of: 'P0', title: 'P₀', figures: four },
  { key: 'PRI_pri', of: 'PRI', title: 'PRI', figures: four },
  { key: 'MAU', of: 'MAU', title: 'Màu Lovibond', figures: three },
  { key: 'ML', of: 'ML', title: "Mooney ML(1'+4) 100°C", figures: ['mean', 'max', 'min'] },
]
/** Tested elsewhere: people fill them in by hand. */
const byHand = ['Độ bền kéo đứt (MPa)', 'Độ giãn dài khi đứt (%)'].flatMap((nhom) =>
  ['X̄', 'Xmin'].map((ten): ReportColumn => ({ ten, nhom, rong: 5, kieu: 'so1' })),
)
export const indicatorColumns: readonly ReportColumn[] = [
  ...groups.flatMap(({ of, title, figures }) =>
    figures.map((one): ReportColumn => ({
      ten: titles[one],
      nhom: title,
      rong: 5,
      kieu: columnKinds[resultDecimals[of]],
    })),
  ),
  ...byHand,
]

export const indicatorCells = (entry: PoolEntry | undefined): Cell[] => [
  ...groups.flatMap(({ key, of, figures }) => {
    const places = resultDecimals[of]
    const found = entry && statistics(entry[key], places)
    const width = entry && mean(entry._lr[key])
    return figures.map((one) =>
      one !== 'range' ? statisticOf(found, one) : typeof width === 'number' ? round(width, places) : null,
    )
  }),
  ...byHand.map(() => null),
]

// ---- rows

/** Grades to which lots fall that miss their own, the most valuable first. */
export const RH_COLS = ['SVR CV60', 'SVR L', 'SVR 3L', 'SVR 5', 'SVR 10CV', 'SVR 10', 'SVR 20CV', 'SVR 20'] as const

export interface FactoryFigures {
  totalTons: number
  totalMau: number
  passTCCS_mau: number
  passTCCS_tons: number
  passTCVN_mau: number
  passTCVN_tons: number
  rhMau: number
  rhTons: number
  /** Tonnes by the grade reached; `ngoaile`: exceptions. */
  rhByGrade: Record<string, number>
}
export const noFigures = (): FactoryFigures => ({
  totalTons: 0,
  totalMau: 0,
  passTCCS_mau: 0,
  passTCCS_tons: 0,
  passTCVN_mau: 0,
  passTCVN_tons: 0,
  rhMau: 0,
  rhTons: 0,
  rhByGrade: {},
})

const tons = (value = 0) => round(value, 2)

/** The 21 cells of a factory in the summary. */
export const factoryCells = (number: Cell, name: string, of: FactoryFigures): Cell[] => [
  number,
  name,
  tons(of.totalTons),
  of.totalMau || null,
  tons(of.totalTons),
  of.passTCCS_mau || null,
  tons(of.passTCCS_tons),
  of.passTCVN_mau || null,
  tons(of.passTCVN_tons),
  of.rhMau || null,
  tons(of.rhTons),
  ...RH_COLS.map((grade) => tons(of.rhByGrade[grade])),
  tons(of.rhByGrade.ngoaile),
  null,
]

/** A product in the details; with the label of its downgrade it takes two rows. */
export function productRows(number: Cell, product: string, entry: PoolEntry | undefined, downgrade = ''): Cell[][] {
  const there = entry?.mau ? entry : undefined
  const cells = indicatorCells(there)
  if (!downgrade) return [[number, product, null, entry?.mau, entry && tons(entry.tons), ...cells]]
  return [
    [number, product, null, null, 'tb', ...cells],
    [null, downgrade, ...(there ? [there.mau, tons(there.tons), 'tấn'] : [null, null, null])],
  ]
}
