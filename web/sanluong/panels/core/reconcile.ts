// Garden map, lot catalog and panel catalog side by side: what fits, what only looks different, what is missing.
import { farmOfFeature, farmOfUnit, lotName, yearOfLot } from '#eudr/plots/lot-matching'
import type { Lot } from '#records/lots'
import type { Panel } from '#records/panels'
import type { Plot } from '#records/plots'
import type { Unit } from '#records/units'

type CatalogLot = Lot & { id: string }

export interface LotMatch {
  level: string
  /** The best one first. */
  lots: CatalogLot[]
}

/** Finds the catalog lots that a plot without a code in the catalog may be: by name and planting year, then by name. */
export function looseMatcher(
  lots: readonly CatalogLot[],
  unitOf: (team?: string) => (Unit & { id: string }) | undefined,
) {
  const named = new Map<string, CatalogLot[]>()
  for (const lot of lots) {
    const name = lotName(lot.ten_lo)
    if (name) named.set(name, [...(named.get(name) ?? []), lot])
  }
  const farmOf = ({ idphongban }: CatalogLot) => {
    const unit = unitOf(idphongban)
    return unit ? farmOfUnit(unit) : ''
  }
  return ({ name, year, team }: Pick<Plot, 'name' | 'year' | 'team'>): LotMatch | undefined => {
    const all = named.get(lotName(name)) ?? []
    const planted = all.filter((lot) => !!year && yearOfLot(lot) === String(year))
    const found = planted.length ? planted : all
    if (!found.length) return undefined
    const farm = team ? farmOfFeature(team, '') : ''
    const ofTeam = farm && found.length > 1 ? found.filter((lot) => farmOf(lot) === farm) : []
    const left = ofTeam.length ? ofTeam : found
    const level = planted.length ? 'tên+năm' : 'chỉ tên'
    return { level: left.length > 1 ? `${level} (nhiều ứng viên)` : level, lots: left }
  }
}

/** By their codes as they are written, and by those that were corrected since: panels go on under these. */
const lotsByCode = (lots: readonly CatalogLot[]) =>
  new Map([
    ...lots.flatMap((lot) => (lot.maCu ?? []).map((code) => [code, lot] as const)),
    ...lots.map((lot) => [lot.idvc_danhmuc_lo || lot.id, lot] as const),
  ])

/** Panels at another reception point than their lot: it moved, and they stayed behind. */
export function strayPanels<One extends Panel>(lots: readonly CatalogLot[], panels: readonly One[]) {
  const known = lotsByCode(lots)
  return panels.flatMap((panel) => {
    const lot = known.get(panel.idvc_danhmuc_lo ?? '')
    return lot?.idbophan && lot.idbophan !== panel.idbophan ? { panel, lot } : []
  })
}

export function reconcile(
  plots: readonly Plot[],
  lots: readonly CatalogLot[],
  panels: readonly Panel[],
  match: ReturnType<typeof looseMatcher>,
) {
  const catalog = lotsByCode(lots)
  const onLot = new Map<string, { count: number; sample: Panel }>()
  for (const panel of panels) {
    const code = catalog.get(panel.idvc_danhmuc_lo ?? '')?.idvc_danhmuc_lo || panel.idvc_danhmuc_lo
    if (!code) continue
    const known = onLot.get(code)
    if (known) known.count++
    else onLot.set(code, { count: 1, sample: panel })
  }
  const groups = {
    /** Matched, with live panels; and without. */
    A: [] as { plot: Plot; panels: number }[],
    B: [] as Plot[],
    /** Unmatched, with lots that it may be; and without. */
    C1: [] as { plot: Plot; match: LotMatch }[],
    C2: [] as Plot[],
    /** Lot codes of panels that the catalog does not have. */
    D: [] as { code: string; count: number; sample: Panel }[],
  }
  const drawn = plots.filter(({ geometry }) => geometry)
  for (const plot of drawn) {
    if (plot.loCode) {
      const count = onLot.get(plot.loCode)?.count
      if (count) groups.A.push({ plot, panels: count })
      else groups.B.push(plot)
      continue
    }
    const found = match(plot)
    if (found) groups.C1.push({ plot, match: found })
    else groups.C2.push(plot)
  }
  for (const [code, { count, sample }] of onLot) if (!catalog.has(code)) groups.D.push({ code, count, sample })
  groups.D.sort((one, other) => other.count - one.count)
  return { ...groups, F: strayPanels(lots, panels), plots: drawn.length }
}
