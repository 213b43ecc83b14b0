// How many plots a partner has stands in its record: without any, nobody may edit or screen them. A partner may not write it.
import { setImmediate as breathe } from 'node:timers/promises'
import type { Backend } from '#backend/services'
import { APP_SETTINGS } from '#records/garden-map'
import { PARTNER_PLOTS } from '#records/screening'
import { type PartnerPlotsDocument, TOLL_PARTNERS, type TollPartner } from '#records/toll'
import { daily, onWrite } from '#backend/jobs/index'

function count({ documents }: Backend, partnerId: string, map: object | null) {
  const path = `${TOLL_PARTNERS}/${partnerId}`
  const { geojson, features = [] } = (map ?? {}) as Partial<PartnerPlotsDocument>
  const plotCount = (geojson ? (JSON.parse(geojson) as unknown[]) : features).length
  const partner = documents.get<TollPartner>(path)
  if (partner && (partner.plotCount ?? 0) !== plotCount) documents.update(path, { plotCount })
}

onWrite(APP_SETTINGS, ({ backend, id, after }) => {
  if (id.startsWith(PARTNER_PLOTS)) count(backend, id.slice(PARTNER_PLOTS.length), after)
})

/** Partners that uploaded their map before it was counted. */
daily('plots of partners', '00:50', async (backend) => {
  for (const { id } of backend.documents.list(TOLL_PARTNERS))
    try {
      const map = backend.documents.get(`${APP_SETTINGS}/${PARTNER_PLOTS}${id}`)
      if (map) count(backend, id, map)
      await breathe()
    } catch (error) {
      console.warn(`[toll] the map of ${id}:`, (error as Error).message) // older ones may be unreadable
    }
})
