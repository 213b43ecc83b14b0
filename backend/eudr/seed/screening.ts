// The sample garden as the deforestation screening found it: forest may have been lost where some young gardens stand.
import { gardenPlots } from '#eudr/plots/plot-records'
import { shapesOf } from '#eudr/plots/core/screening'
import { APP_SETTINGS, GARDEN_MAP, type GardenMap, type GardenMapDocument } from '#records/garden-map'
import { GARDEN_SCREENING, type ScreeningDocument, type Verdict } from '#records/screening'
import type { Backend } from '#backend/services'
import type { SampleRecords } from '#backend/seed/index'

/** One of so many gardens that are not tapped yet is suspected. */
const SUSPECTED = 12

export function sample({ documents }: Backend): SampleRecords {
  const stored = documents.get<GardenMapDocument>(`${APP_SETTINGS}/${GARDEN_MAP}`)
  const map = JSON.parse(stored?.data ?? '{"features":[]}') as GardenMap
  const plots = gardenPlots({ map, lots: [], units: [], points: [], overrides: {} })
  const young = plots.filter(({ hientrang }) => hientrang === 'KTCB').map(({ id }) => id)
  const suspected = new Set(young.filter((_, at) => at % SUSPECTED === SUSPECTED / 2))
  const results = Object.fromEntries(
    [...shapesOf(plots)].map(([id, shape]): [string, Verdict] => [
      id,
      { risk: suspected.has(id) ? 'high' : 'low', shape },
    ]),
  )
  const total = Object.keys(results).length
  const summary = {
    total,
    red: suspected.size,
    green: total - suspected.size,
    skipped: map.features.length - plots.length,
    checkedAt: new Date().toISOString(),
  }
  return { [`${APP_SETTINGS}/${GARDEN_SCREENING}`]: { results, summary } satisfies ScreeningDocument }
}
