// The sample garden as the deforestation screening found it: forest may have been lost where some young gardens stand.
import { screeningOf } from '#eudr/plots/core/screening'
import { gardenPlots } from '#eudr/plots/plot-records'
import { APP_SETTINGS, GARDEN_MAP, type GardenMap, type GardenMapDocument } from '#records/garden-map'
import { GARDEN_SCREENING } from '#records/screening'
import { type ScreenedPlot, supposedRisks } from '#backend/outside/whisp'
import type { Backend } from '#backend/services'
import type { SampleRecords } from '#backend/seed/index'

export function sample({ documents }: Backend): SampleRecords {
  const stored = documents.get<GardenMapDocument>(`${APP_SETTINGS}/${GARDEN_MAP}`)
  const map = JSON.parse(stored?.data ?? '{"features":[]}') as GardenMap
  const plots = gardenPlots({ map, lots: [], units: [], points: [], overrides: {} })
  const risks = supposedRisks(plots as ScreenedPlot[])
  return { [`${APP_SETTINGS}/${GARDEN_SCREENING}`]: screeningOf(plots, risks, map.features.length) }
}
