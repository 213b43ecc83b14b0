// A new garden map replaces the one that every page reads: the one before stays at hand, whoever replaced it,
// and so does the ground of lots that the new one lacks.
import { APP_SETTINGS, GARDEN_MAP, GARDEN_MAP_BEFORE, type GardenMapDocument } from '#records/garden-map'
import type { Operation } from '#backend/documents/admin'
import type { Backend } from '#backend/services'
import { lostPlots } from '#backend/trace/plots'
import { type FormerLand, FORMER_PLACES } from '#records/lots'
import { lotId } from '#sanluong/core/lot-key'
import { partsOf } from '#utils/geo'
import { onWrite } from './index'

/** ms. Who has uploaded a wrong file tries the next one at once, and that may be wrong, too. */
const HOUR = 3_600_000

/** Goods of a lot that was divided, or felled, go on coming from its ground: the map tells of it no more. */
function keepLand({ documents }: Backend, before: GardenMapDocument, after: GardenMapDocument) {
  const operations = lostPlots(documents, before, after).map(([code, pieces]): Operation => {
    const { id, name, team, area, whispRisk = '' } = pieces[0]!
    const coordinates = pieces.flatMap(({ geometry }) => partsOf(geometry))
    const dat: FormerLand = {
      id,
      name,
      team,
      area,
      whispRisk,
      ranh: JSON.stringify({ type: 'MultiPolygon', coordinates }),
    }
    const path = `${FORMER_PLACES}/${lotId(code)}`
    return documents.get(path) ? { update: path, data: { dat } } : { set: path, data: { noi: [], dat } }
  })
  if (operations.length) documents.commit(operations)
}

onWrite(APP_SETTINGS, ({ backend, id, before, after }) => {
  const { documents } = backend
  if (id !== GARDEN_MAP || !before?.data || before.data === after?.data) return
  const [since, until] = [before, after].map((map) => Date.parse((map as GardenMapDocument | null)?.updatedAt ?? ''))
  const place = `${APP_SETTINGS}/${GARDEN_MAP_BEFORE}`
  if (!(until! - since! < HOUR && documents.get(place))) documents.set(place, before)
  if (after?.data) keepLand(backend, before as unknown as GardenMapDocument, after as unknown as GardenMapDocument)
})
