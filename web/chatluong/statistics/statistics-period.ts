// The lots of a period as reports for the company and its group count them: tonnes, samples, and what became of each.
import { areas, factories as ownFactories, factoriesOf } from '#records/factories'
import type { SvrIndicator, SvrSample } from '#records/laboratory-samples'
import { canonicalGrade } from '#chatluong/statistics/core/company-report'
import { RH_COLS } from '#chatluong/statistics/core/group-report'
import { hasValue, svrIndicators } from '#chatluong/terms/core/indicators'
import type { LotKey } from '#chatluong/terms/core/lot-identity'
import type { ReportLot } from '#chatluong/reports/core/summary-report'
import { baleList, lotWeightTon } from '#chatluong/catalogs/packing-types'
import { factories } from '#chatluong/frame/page'
import { reportLots } from '#chatluong/reports/report-lots'
import { labLots, samples } from '#chatluong/samples/samples'
import { planLoaded } from '#chatluong/sampling/sampling-loaded'
import { resultIndex } from '#chatluong/sheets/sheets'
import { gradeTable } from '#chatluong/verdicts/standards'
import { verdictOf, lotStatus, lacksLimits } from '#chatluong/verdicts/verdict'
import { publish } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'

// ---- factories

const { A01: veloa, A02: morith } = areas
const sites: Record<string, string> = { A02: veloa, veloa, A01: morith, morith }

/** The site: both of its lines report as one factory. */
export function reportedFactory(code = ''): string {
  const [first] = factoriesOf(code)
  if (first) return areas[ownFactories[first].area]
  if (Object.hasOwn(sites, code)) return sites[code]!
  const found = factories.find((one) => (one.code || one.id) === code)
  return found?.name || code
}

// ---- tonnes

/** Of a lot whose packing nobody entered: four packages of 36 bales of 33.33 kg. */
const TONS_PER_LOT = 4.8
/** Lots that were counted with it since the report began. */
export const unweighed = { lots: 0 }

const roundTons = (tons: number) => round(tons, 2)
const packed = ({ baleWeight, balesPerPackage, packagesPerLot }: Record<string, unknown>) =>
  lotWeightTon(Number(baleWeight) || 0, Number(balesPerPackage) || 0, Number(packagesPerLot) || 0)

export function lotTonsOf(sample: Partial<SvrSample>) {
  const own = Number(sample.lotWeightTon)
  const tons = own > 0 ? own : packed({ ...sample }) || packed({ ...baleList.byId(sample.baleTypeId) })
  if (tons > 0) return roundTons(tons)
  unweighed.lots++
  return TONS_PER_LOT
}

// ---- samples

export type SampleCounts = Record<SvrIndicator, { samples: number; rows: number }>
/** Of each indicator: different samples that have a result, and the rows that hold them. */
export function sampleCounts(key: LotKey) {
  const counts = {} as SampleCounts
  for (const indicator of svrIndicators) {
    const entries = (resultIndex().get(indicator)?.get(key) ?? []).filter(
      ({ archived, generated, result }) => !archived && !generated && hasValue(result),
    )
    counts[indicator] = { samples: new Set(entries.map(({ sampleNo }) => String(sampleNo))).size, rows: entries.length }
  }
  return counts
}
export const mostCounted = (counts: SampleCounts, what: 'samples' | 'rows') =>
  Math.max(...Object.values(counts).map((one) => one[what]))

// ---- what became of a lot

/** `rh`: it missed its grade, but meets another; `nl`: it meets none, or the standard does not know its grade. */
export type Outcome = 'pass' | 'rh' | 'nl' | 'pending'

/** The most valuable grade that a failed lot still meets, with a result for each of its limits. */
const reached = (lot: ReportLot) =>
  RH_COLS.slice(RH_COLS.indexOf(lot.grade as never) + 1).find((grade) => {
    const { status, items } = verdictOf(lot, grade, 'TCCS112')
    return status !== 'RH' && items.every((one) => one.status !== 'no_data')
  })

export function outcomeOf(lot: ReportLot): { outcome: Outcome; target?: string } {
  const status = lotStatus(lot, 'TCCS112')
  if (status === 'pending' && !lacksLimits(lot, 'TCCS112')) return { outcome: 'pending' }
  if (!gradeTable('TCCS112')[lot.grade]) return { outcome: 'nl' }
  if (status !== 'RH') return { outcome: 'pass' }
  const target = reached(lot)
  return target ? { outcome: 'rh', target } : { outcome: 'nl' }
}

export interface CountedLot {
  lot: ReportLot
  factory: string
  grade: string
  /** 1 to 12. */
  month: number
  tons: number
  outcome: Outcome
  /** The grade that a failed lot reaches. */
  target?: string
  /** It also meets the national standard. */
  tcvn: boolean
  /** Nobody entered its packing: the tonnes are the usual ones. */
  usual: boolean
}

export const samplesProduced = (from: string, to: string, factory = '') =>
  samples.filter(
    ({ deletedAt, sampleDate = '', factory: own }) =>
      !deletedAt && sampleDate >= from && sampleDate <= to && (!factory || reportedFactory(own) === factory),
  )

/** Fails when the server did not answer: a report that lacks lots would be signed. */
export async function dataLoaded() {
  const read = await Promise.all([planLoaded({ again: true }), baleList.fresh || baleList.load()])
  if (read.includes(false)) throw new Error('Chưa đọc được đủ số liệu từ máy chủ. Kiểm tra mạng rồi thử lại.')
}

/** Lots by the day of their production. `factory`: the site's name; without one all of them. */
export async function countedLots(from: string, to: string, factory = ''): Promise<CountedLot[]> {
  await dataLoaded()
  unweighed.lots = 0
  return reportLots(samplesProduced(from, to, factory)).map((lot) => {
    const known = !!gradeTable('TCVN3769')[lot.grade]
    const before = unweighed.lots
    const tons = lotTonsOf(labLots().get(lot.key!) ?? {})
    return {
      lot,
      factory: reportedFactory(lot.factory),
      grade: canonicalGrade(lot.grade),
      month: Number(lot.testDate.slice(5, 7)),
      tons,
      usual: unweighed.lots > before,
      ...outcomeOf(lot),
      tcvn: known && ['A', 'B'].includes(lotStatus(lot, 'TCVN3769')),
    }
  })
}

/** What readers must know of the tonnes, in few words. */
export function remarks(counted: readonly CountedLot[]) {
  const waiting = counted.filter(({ outcome }) => outcome === 'pending').length
  const usual = counted.filter((lot) => lot.usual).length
  const said = [
    waiting && `${waiting} lô đang chờ kết quả, chưa xếp loại`,
    usual && `${usual} lô chưa khai quy cách đóng gói, tính ${showNumber(TONS_PER_LOT)} tấn/lô`,
  ].filter(Boolean)
  return said.length ? [`* ${said.join(' · ')}`] : []
}

const names = { _factoryFullName: reportedFactory, _lotTonsOfSample: lotTonsOf, _normalizeGrade: canonicalGrade }
publish(names)
