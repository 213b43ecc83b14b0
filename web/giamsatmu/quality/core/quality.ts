// How good the field latex is that reception points hand over, and what the factory found in it.
import type { Handover } from '#records/handovers'
import type { HarvestRecord } from '#records/harvest'
import { LOAI, type Weighing } from '#records/weighings'
import { newestHandovers } from '#sanluong/handovers/core/newest-handovers'
import { teamsByUnit } from '#sanluong/core/unit-team'
import { kgOf } from '#sanluong/yield/core/yield-factors'

interface Sums {
  trips: number
  /** Field latex in kg; the part whose TSC was measured, and its solids. */
  latex: number
  measured: number
  solids: number
  ammonia: number
  /** All kinds, fresh. */
  all: number
  lowest: number
  highest: number
}
const none = (): Sums => ({
  trips: 0,
  latex: 0,
  measured: 0,
  solids: 0,
  ammonia: 0,
  all: 0,
  lowest: Infinity,
  highest: -Infinity,
})

export interface Quality {
  trips: number
  latex: number
  /** Percent, weighted by kg; undefined where nothing was measured. */
  tsc?: number
  lowest?: number
  highest?: number
  /** Kg of ammonia in a tonne of latex. */
  ammonia?: number
  /** Share of cup lump, coagulum and scrap in percent of the fresh weight. */
  mixed?: number
}
export interface PointQuality extends Quality {
  team: string
  point: string
}
export interface TeamQuality extends Quality {
  team: string
  /** Dry rubber content as the factory found it, weighted by kg. */
  drc?: number
  points: PointQuality[]
}

function judged({ trips, latex, measured, solids, ammonia, all, lowest, highest }: Sums): Quality {
  return {
    trips,
    latex,
    ...(measured > 0 && { tsc: solids / measured, lowest, highest }),
    ...(latex > 0 && { ammonia: (ammonia / latex) * 1000 }),
    ...(all > 0 && { mixed: ((all - latex) / all) * 100 }),
  }
}

function add(sums: Sums, handover: Handover) {
  const [latex, tsc] = [kgOf(handover.nuoc), kgOf(handover.nuoc_tsc)]
  sums.trips++
  sums.latex += latex
  sums.ammonia += kgOf(handover.amoniac)
  for (const kind of LOAI) sums.all += kgOf(handover[kind])
  if (!latex || !tsc) return
  sums.measured += latex
  sums.solids += latex * tsc
  sums.lowest = Math.min(sums.lowest, tsc)
  sums.highest = Math.max(sums.highest, tsc)
}

/** By team, those with the thinnest latex first. */
export function latexQuality(
  handovers: readonly Handover[],
  harvest: readonly Partial<HarvestRecord>[],
  teams: readonly { idphongban: string; ten_doi: string }[],
  weighings: readonly Weighing[] = [],
): TeamQuality[] {
  const found = new Map<string, { sums: Sums; points: Map<string, Sums>; wet: number; dry: number }>()
  const of = (team: string) => {
    const known = found.get(team) ?? { sums: none(), points: new Map<string, Sums>(), wet: 0, dry: 0 }
    found.set(team, known)
    return known
  }
  const current = newestHandovers(handovers, weighings)
  for (const handover of current) {
    if (handover.ma_vuon) continue // outside gardens
    const { sums, points } = of(handover.idphongban ?? '')
    const point = points.get(handover.idbophan ?? '') ?? none()
    points.set(handover.idbophan ?? '', point)
    add(sums, handover)
    add(point, handover)
  }
  const teamOf = teamsByUnit(teams)
  for (const { source, donVi = '', importDate, muNuoc, qkMuNuoc, replaced } of harvest) {
    const team = source !== 'WEX_PURCHASE' && !replaced && kgOf(qkMuNuoc) > 0 && teamOf(donVi, importDate)
    if (!team) continue
    const sums = of(team.idphongban)
    sums.wet += kgOf(muNuoc)
    sums.dry += kgOf(qkMuNuoc)
  }
  const byTsc = (a: Quality, b: Quality) => (a.tsc ?? Infinity) - (b.tsc ?? Infinity)
  return [...found]
    .map(([team, { sums, points, wet, dry }]) => ({
      team,
      ...judged(sums),
      ...(wet > 0 && { drc: (dry / wet) * 100 }),
      points: [...points].map(([point, own]) => ({ team, point, ...judged(own) })).sort(byTsc),
    }))
    .sort(byTsc)
}
