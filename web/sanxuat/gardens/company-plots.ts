// The lots of the garden map, loaded once for the gardens tab and the delivery notes.
import { redraw } from '#components/screens'
import { type MapPlot, plotsOfMap } from '#sanxuat/gardens/core/garden-plots'
import { readGardenMap } from '#utils/map/garden-map'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'

export const mapPlots: MapPlot[] = []
let loading: Promise<void> | undefined

/** Rejects when the map cannot be read; the next call tries again. */
export function loadMapPlots() {
  loading ??= readGardenMap().then(
    (map) => {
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
