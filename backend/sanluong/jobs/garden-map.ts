// A new garden map replaces the one that every page reads: the one before stays at hand, whoever replaced it,
// and so does the ground of lots that the new one lacks.
import { APP_SETTINGS, GARDEN_MAP, GARDEN_MAP_BEFORE, type GardenMapDocument } from '#records/garden-map'
import { FORMER_PLOTS, type FormerPlot } from '#records/plots'
import type { Operation } from '#backend/documents/admin'
import type { Backend } from '#backend/services'
import { mappedLots } from '#backend/eudr/trace/plots'
import { lotId } from '#sanluong/core/lot-key'
import { outlineParts } from '#utils/map/geo'
import { onWrite } from '#backend/jobs/index'

/** ms. Who has uploaded a wrong file tries the next one at once, and that may be wrong, too. */
const HOUR = 3_600_000

/** Goods of a lot that was divided, or felled, go on coming from its ground: the map tells of it no more. */
function keepGround({ documents }: Backend, before: GardenMapDocument, after: GardenMapDocument) {
  const [was, is] = [mappedLots(documents, before), mappedLots(documents, after)]
  const lost = [...was].flatMap(([code, pieces]): Operation[] => {
    if (is.has(code)) return []
    const { name, team, area, year, certificate = '', whispRisk = '' } = pieces[0]!
    const coordinates = pieces.flatMap(({ geometry }) => outlineParts(geometry))
    const ranh = JSON.stringify({ type: 'MultiPolygon', coordinates })
    const data: FormerPlot = { code, name, team, area, year, certificate, whispRisk, ranh }
    return [{ set: `${FORMER_PLOTS}/${lotId(code)}`, data }]
  })
  // A wrong map had lacked them.
  const back = documents.list(FORMER_PLOTS).filter(({ data }) => is.has(data.code))
  const operations = [...lost, ...back.map(({ path }): Operation => ({ delete: path }))]
  if (operations.length) documents.commit(operations)
}

onWrite(APP_SETTINGS, ({ backend, id, before, after }) => {
  const { documents } = backend
  if (id !== GARDEN_MAP || !before?.data || before.data === after?.data) return
  const [since, until] = [before, after].map((map) => Date.parse((map as GardenMapDocument | null)?.updatedAt ?? ''))
  const place = `${APP_SETTINGS}/${GARDEN_MAP_BEFORE}`
  if (!(until! - since! < HOUR && documents.get(place))) documents.set(place, before)
  if (after?.data) keepGround(backend, before as unknown as GardenMapDocument, after as unknown as GardenMapDocument)
})
