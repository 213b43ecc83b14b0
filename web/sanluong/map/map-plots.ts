// What the page knows about a piece of the garden map, and its state.
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { getPlots, catalogVersion, LOS, PCS, type WithId, unreadCatalogs } from '#sanluong/page'
import type { Lot } from '#records/lots'
import type { Plot } from '#records/plots'
import { byText } from '#utils/text'

export const plotCode = ({ loCode, code }: Pick<Plot, 'loCode' | 'code'>) => loCode || code

let state = ''
let known = new Map<string, WithId<Lot>>()
let tapped = new Set<string>()

/** The lots of the catalog by their keys, and the keys of those with a live panel. */
function lots() {
  const now = `${catalogVersion}/${LOS.length}/${PCS.length}`
  if (state !== now) {
    state = now
    known = lotsByKey(LOS)
    tapped = new Set(PCS.map((panel) => lotKeyNow(panel.idvc_danhmuc_lo)))
  }
  return { known, tapped }
}

export const catalogLot = (plot: Plot) => lots().known.get(lotKeyOf(plotCode(plot)))

export type PlotStatus = 'active' | 'ktcb' | 'unknown'

/** In tapping: somebody may tap a panel there. While the panels are not known, the map's own word counts. */
export function slStatusKey(plot: Plot): PlotStatus {
  const key = lotKeyNow(plotCode(plot))
  const { known, tapped } = lots()
  if (!known.has(key)) return 'unknown'
  return tapped.has(key) || (unreadCatalogs.has('phancao') && plot.hientrang === 'KD') ? 'active' : 'ktcb'
}

/** The first piece of each lot on the map. */
export function lotsOnMap(plots = getPlots()) {
  const first = new Map<string, Plot>()
  for (const plot of plots) {
    const key = lotKeyOf(plotCode(plot))
    if (plot.geometry && !first.has(key)) first.set(key, plot)
  }
  return [...first.values()]
}

/** Lots of the map that the catalog does not have. */
export const unmatchedPlots = () =>
  lotsOnMap()
    .filter((plot) => slStatusKey(plot) === 'unknown')
    .sort(byText(plotCode))
