// How many plots a partner has stands in its record: without any, nobody may edit or screen them. A partner may not write it.
import { APP_SETTINGS } from '#records/garden-map'
import { PARTNER_PLOTS } from '#records/screening'
import { type PartnerPlotsDocument, TOLL_PARTNERS, type TollPartner } from '#records/toll'
import { onWrite } from './index'

onWrite(APP_SETTINGS, ({ backend: { documents }, id, after }) => {
  if (!id.startsWith(PARTNER_PLOTS)) return
  const path = `${TOLL_PARTNERS}/${id.slice(PARTNER_PLOTS.length)}`
  const { geojson, features = [] } = (after ?? {}) as Partial<PartnerPlotsDocument>
  const plotCount = (geojson ? (JSON.parse(geojson) as unknown[]) : features).length
  const partner = documents.get<TollPartner>(path)
  if (partner && partner.plotCount !== plotCount) documents.update(path, { plotCount })
})
