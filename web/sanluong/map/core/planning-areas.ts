// Land-use planning by lot: how many hectares go when, to which project and for what.
import type { PlanningLink } from '#records/planning'
import { readNumber } from '#utils/numbers'
import { lotKeyOf } from '#sanluong/core/lot-key'

/** By handover year, project, or purpose of use. */
export type PlanKind = 'nam' | 'duan' | 'nhom'
type Areas = Map<string, number>
type ByKind = Record<PlanKind, Areas>

export interface LotPlan extends ByKind {
  /** Hectares that stay, and that go. */
  giu: number
  giao: number
}
export interface PlanningAreas {
  /** By lot key. */
  lots: Map<string, LotPlan>
  totals: ByKind
  kept: number
  /** Earliest handover year of projects and purposes. */
  first: Record<'duan' | 'nhom', Map<string, number>>
  /** Purpose of a project. */
  purpose: Map<string, string>
}

export const KEPT_GROUP = '_giu'

const byKind = (): ByKind => ({ nam: new Map(), duan: new Map(), nhom: new Map() })

export function planningAreas(links: readonly PlanningLink[]): PlanningAreas {
  const areas: PlanningAreas = {
    lots: new Map(),
    totals: byKind(),
    kept: 0,
    first: { duan: new Map(), nhom: new Map() },
    purpose: new Map(),
  }
  for (const { loKey, maLo, laConLai, dienTich, namBanGiao, duAn = '', nhom = '' } of links) {
    const key = loKey || lotKeyOf(maLo)
    if (!key) continue
    const lot = areas.lots.get(key) ?? { ...byKind(), giu: 0, giao: 0 }
    areas.lots.set(key, lot)
    const hectares = readNumber(dienTich) ?? 0
    if (laConLai) {
      lot.giu += hectares
      areas.kept += hectares
      continue
    }
    lot.giao += hectares
    const year = Number(namBanGiao) || 0
    const names: Record<PlanKind, string> = { nam: year ? String(year) : '', duan: duAn, nhom }
    for (const kind of ['nam', 'duan', 'nhom'] as const)
      if (names[kind])
        for (const sums of [lot[kind], areas.totals[kind]])
          sums.set(names[kind], (sums.get(names[kind]) ?? 0) + hectares)
    for (const kind of ['duan', 'nhom'] as const) {
      const before = areas.first[kind].get(names[kind]) ?? Infinity
      if (names[kind] && year && year < before) areas.first[kind].set(names[kind], year)
    }
    if (duAn && nhom) areas.purpose.set(duAn, nhom)
  }
  return areas
}

export const largestFirst = (areas: Areas) => [...areas].sort((a, b) => b[1] - a[1]).map(([name]) => name)
export const yearsOfLot = ({ nam }: LotPlan) => [...nam.keys()].sort()

/** The group of a lot: its first year, or what takes most of it; `KEPT_GROUP` where all of it stays. */
export function planKey(lot: LotPlan | undefined, kind: PlanKind): string | undefined {
  if (!lot) return undefined
  const [first] = kind === 'nam' ? yearsOfLot(lot) : largestFirst(lot[kind])
  return first ?? (lot.giu > 0 ? KEPT_GROUP : undefined)
}

/** Lots that go in several years, and the hectares after the first one: no map shows them in one colour. */
export function laterStages(lots: Iterable<LotPlan>) {
  const later = { lots: 0, hectares: 0 }
  for (const lot of lots) {
    const [, ...rest] = yearsOfLot(lot)
    if (!rest.length) continue
    later.lots++
    for (const year of rest) later.hectares += lot.nam.get(year)!
  }
  return later
}
