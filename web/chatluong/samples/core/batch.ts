// A batch of samples as it is entered: ranges of production numbers by grade, each number one sample.
import { factoriesOf } from '#records/factories'
import type { SvrFlag, SvrSample } from '#records/laboratory-samples'
import { getGradeIndicatorsAt } from '#chatluong/terms/core/constants'
import { INDICATOR_KEYS } from '#chatluong/terms/core/indicators'
import { productionYear } from '#chatluong/terms/core/lot-identity'
import { productionNumber } from '#chatluong/sampling/core/quantity-rules'

export type Checks = Record<SvrFlag, boolean>
const noChecks = () => Object.fromEntries(INDICATOR_KEYS.map((flag) => [flag, false])) as Checks

/** A row as it is typed; the other fields are ids of the catalogs. */
export interface TypedLots {
  /** Never used again while the page is open. */
  idx: number
  grade: string
  materialSource: string
  baleTypeId: string
  wrapTypeId: string
  palletTypeId: string
  from: string
  to: string
}
export interface LotRun {
  from: number
  to: number
  /** Lots; 0 when the row is no range. */
  qty: number
}

/** "9O0" and "1.200" are no lots 9 and 1; "12A" is lot 12. */
export const typedNumber = (text: string) => (/^\s*\d+\D*$/.test(text) ? productionNumber(text) : 0)

/** "120" and nothing: one lot. */
export function runOf({ from: first, to: last }: Pick<TypedLots, 'from' | 'to'>): LotRun {
  const from = typedNumber(first)
  const to = last.trim() ? typedNumber(last) : from
  return { from, to, qty: from > 0 && to >= from ? to - from + 1 : 0 }
}

export interface GradeRun extends LotRun {
  grade: string
  materialSuffix: string
}

/** Older samples name a site, with both of its factories. */
const keysOf = (factory: string, grade: string, number: number, suffix: string) =>
  (factoriesOf(factory).length ? factoriesOf(factory) : [factory]).map((code) =>
    [code, grade, number, suffix].join('|'),
  )

/** The production lots that have a living sample in that production year, also under the grades that it was tested as. */
export function lotsTaken(book: Iterable<SvrSample>, year: string, editId?: string): ReadonlySet<string> {
  const taken = new Set<string>()
  for (const sample of book) {
    if (sample.deletedAt || sample.id === editId || productionYear(sample) !== year) continue
    const number = productionNumber(sample.batchNM)
    const { factory = '', grade = '', testedAs = [], materialSuffix = '' } = sample
    for (const one of number ? [grade, ...testedAs] : [])
      for (const key of keysOf(factory, one, number, materialSuffix)) taken.add(key)
  }
  return taken
}

/** Lots of one entry: they are written together. */
export const MOST_LOTS = 400
/** No more than can be saved: one digit too many, "90119013", would take all memory. */
const lotsOf = ({ grade, from, to, materialSuffix: suffix }: GradeRun) =>
  Array.from({ length: Math.min(MOST_LOTS, Math.max(0, to - from + 1)) }, (_, at) => ({
    grade,
    number: from + at,
    suffix,
  }))
export const firstTaken = (runs: readonly GradeRun[], factory: string, taken: ReadonlySet<string>) =>
  runs
    .flatMap(lotsOf)
    .find(({ grade, number, suffix }) => keysOf(factory, grade, number, suffix).some((key) => taken.has(key)))

/** Why the runs cannot be saved: a lot that is in them twice, or in the book already; undefined when they can. */
export function checkLotOverlaps(
  runs: readonly GradeRun[],
  year: string,
  editId: string | undefined,
  factory: string,
  book: Iterable<SvrSample>,
): string | undefined {
  const seen = new Set<string>()
  for (const { grade, number, suffix } of runs.flatMap(lotsOf)) {
    const key = `${grade}|${number}|${suffix}`
    if (seen.has(key)) return `Lô NM ${number}${suffix} bị trùng trong cấp hạng ${grade}`
    seen.add(key)
  }
  const double = firstTaken(runs, factory, lotsTaken(book, year, editId))
  if (!double) return undefined
  const { grade, number, suffix } = double
  return `Lô NM ${number}${suffix} hạng ${grade} đã tồn tại trong nhà máy này (năm ${year})`
}

/** What the boxes show for these grades: all that one of them is tested for, and the five tests of every lot. */
export function checksFor(grades: readonly string[], day: string): Checks {
  const checks = noChecks()
  for (const grade of grades) {
    const set = getGradeIndicatorsAt(grade, day)
    if (set) for (const flag of INDICATOR_KEYS) checks[flag] ||= set[flag]
  }
  return { ...checks, chkCB: true, chkTRO: true, chkBH: true, chkNITO: true, chkPRI: true }
}

/** What a sample is tested for: its grade decides, the boxes only where the grade says nothing. */
export const testsForGrade = (grade: string, boxes: Checks, day: string): Checks => ({
  ...noChecks(),
  ...(getGradeIndicatorsAt(grade, day) ?? boxes),
})

/** What a sample keeps of the catalogs' entries, behind the entry's id. */
const copies = [
  ['materialSource', 'materialSuffix'],
  ['baleTypeId', 'baleTypeName', 'baleWeight', 'balesPerPackage', 'packagesPerLot'],
  ['wrapTypeId', 'wrapTypeName'],
  ['palletTypeId', 'palletTypeName'],
] as const

/** What was changed in a sample. What it has from a catalog stays as it was then, unless another entry was chosen. */
export function changesOf(sample: SvrSample, record: Partial<SvrSample>): Partial<SvrSample> {
  const kept = copies.flatMap(([id, ...copied]): string[] => (record[id] === (sample[id] ?? '') ? copied : []))
  const was = sample as unknown as Record<string, unknown>
  const isChanged = ([field, value]: [string, unknown]) => value !== was[field] && !!(value || was[field])
  return Object.fromEntries(Object.entries(record).filter((one) => !kept.includes(one[0]) && isChanged(one)))
}
