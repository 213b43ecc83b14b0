// How much dry rubber a tapped tree gives, lot by lot, beside what is usual in its garden group: a lot far below it is
// tapped badly, or its latex does not arrive.
import type { Lot } from '#records/lots'
import type { Panel } from '#records/panels'
import { kgOf } from './yield-factors'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import type { ShownLot } from './lot-table'

/** Weighings per panel below which a lot's figure says nothing yet. */
const GS_LAN_CAN_TOI_THIEU = 4
/** Percent of the standard: below the first a lot is to be supervised, below the second it is watched. */
export const BAND_LIMITS = { red: 70, yellow: 90 }
/** A group with fewer lots takes the standard of all. */
const LEAST_LOTS = 5

export type Band = 'red' | 'yellow' | 'green'
export interface Collected {
  code: string
  ten: string
  /** Team. */
  doi: string
  /** Garden group; "?" when unknown. */
  nhom: string
  namTrong: number | string
  /** Hectares; tapped trees; dry kg. */
  dt: number
  cay: number
  qk: number
  kgha: number
  kgcay: number
  /** Trees per hectare. */
  matDo: number
}
export interface Judged extends Collected {
  /** Kg per tree that is usual in the group, and the lot's percentage of it. */
  chuan: number
  dat: number
  band: Band
}

export function collectedPerTree(
  lots: readonly ShownLot[],
  catalog: readonly Lot[],
  panels: readonly Panel[],
): Collected[] {
  const known = lotsByKey(catalog)
  const counts = new Map<string, number>()
  for (const { idvc_danhmuc_lo } of panels) {
    const key = lotKeyOf(known.get(lotKeyOf(idvc_danhmuc_lo))?.idvc_danhmuc_lo ?? idvc_danhmuc_lo)
    counts.set(key, (counts.get(key) ?? 0) + 1)
  }
  return lots.flatMap(({ code, ten_lo, idphongban, dienTich, qk, n }) => {
    const key = lotKeyOf(code)
    const lot = known.get(key)
    const count = counts.get(key) ?? 0
    const area = dienTich || kgOf(lot?.dienTich)
    const trees = kgOf(lot?.slcc)
    if (lot?.loaiVuon?.toUpperCase() !== 'KD' || !count || n / count < GS_LAN_CAN_TOI_THIEU) return []
    if (!(area > 0 && qk > 0 && trees > 0)) return []
    const names = { code, ten: ten_lo, doi: idphongban, nhom: lot.nhomVuon || '?', namTrong: lot.namTrong ?? '' }
    return [{ ...names, dt: area, cay: trees, qk, kgha: qk / area, kgcay: qk / trees, matDo: trees / area }]
  })
}

function median(values: number[]) {
  const sorted = [...values].sort((a, b) => a - b)
  const middle = sorted.length >> 1
  return sorted.length % 2 ? sorted[middle]! : ((sorted[middle - 1] ?? 0) + (sorted[middle] ?? 0)) / 2
}

/** Each lot beside the median of its group, the worst first. */
export function judgeByGroup(lots: readonly Collected[]): Judged[] {
  const groups = new Map<string, number[]>()
  for (const { nhom, kgcay } of lots) {
    const group = groups.get(nhom)
    if (group) group.push(kgcay)
    else groups.set(nhom, [kgcay])
  }
  const all = median(lots.map(({ kgcay }) => kgcay))
  const standards = new Map(
    [...groups].map(([name, values]) => [name, values.length < LEAST_LOTS ? all : median(values)]),
  )
  return lots
    .map((lot) => {
      const chuan = standards.get(lot.nhom)!
      const share = (lot.kgcay / chuan) * 100
      return {
        ...lot,
        chuan,
        dat: share,
        band: share < BAND_LIMITS.red ? 'red' : share < BAND_LIMITS.yellow ? 'yellow' : ('green' as Band),
      }
    })
    .sort((a, b) => a.dat - b.dat)
}
