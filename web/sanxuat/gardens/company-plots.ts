// The lots of the garden map and the company's teams, loaded once for the gardens tab and the delivery notes.
import { redraw } from '#components/screens'
import { COL } from '#records/garden'
import { isProductionTeam, type Unit } from '#records/units'
import { type MapPlot, plotsOfMap } from '#sanxuat/gardens/core/garden-plots'
import { db } from '#utils/db'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { readGardenMap } from '#utils/map/garden-map'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'

export const mapPlots: MapPlot[] = []
/** As the garden map calls them, too: "Veloa" for "Đội sản xuất Veloa". */
export const teamNames: string[] = []
let loading: Promise<void> | undefined

async function loadTeams() {
  const units = (await CatalogCache.list<Unit>(db, COL.doi)).filter(isProductionTeam)
  const names = units.map(({ ten_doi, id }) => (ten_doi || id).replace(/^Đội( sản xuất)?\s+/i, ''))
  teamNames.splice(0, teamNames.length, ...names)
  redraw()
}

/** Rejects when the map cannot be read; the next call tries again. */
export function loadMapPlots() {
  loading ??= Promise.all([readGardenMap(), loadTeams()]).then(
    ([map]) => {
      mapPlots.splice(0, mapPlots.length, ...plotsOfMap(map))
      redraw()
    },
    (error: unknown) => {
      loading = undefined
      throw error
    },
  )
  return loading
}

onChanged('gardenMap', () => {
  if (!loading) return
  loading = undefined
  return loadMapPlots()
})

publish({ mapPlots })
