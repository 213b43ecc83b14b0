// A new garden map replaces the one that every page reads: the one before stays at hand, whoever replaced it.
import { APP_SETTINGS, GARDEN_MAP, GARDEN_MAP_BEFORE, type GardenMapDocument } from '#records/garden-map'
import { onWrite } from './index'

/** ms. Who has uploaded a wrong file tries the next one at once, and that may be wrong, too. */
const HOUR = 3_600_000

onWrite(APP_SETTINGS, ({ backend: { documents }, id, before, after }) => {
  if (id !== GARDEN_MAP || !before?.data || before.data === after?.data) return
  const [since, until] = [before, after].map((map) => Date.parse((map as GardenMapDocument | null)?.updatedAt ?? ''))
  const place = `${APP_SETTINGS}/${GARDEN_MAP_BEFORE}`
  if (!(until! - since! < HOUR && documents.get(place))) documents.set(place, before)
})
