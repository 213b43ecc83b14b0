// Screening of garden plots for deforestation: the whole garden of the company, or the plots of one processing partner.
import { sendJson } from '#backend/http'
import { screenPlots, type ScreenedPlot } from '#backend/outside/whisp'
import { isServed } from '#backend/eudr/rules/partner-records'
import { isPartner, partnerOf } from '#backend/rules/people'
import { type PartnerFeature, plotsOf } from '#eudr/toll/core/partner-plots'
import { gardenPlots } from '#eudr/plots/plot-records'
import { screeningOf } from '#eudr/plots/core/screening'
import { APP_SETTINGS, GARDEN_MAP, type GardenMap, type GardenMapDocument } from '#records/garden-map'
import { GARDEN_SCREENING, PARTNER_PLOTS, PARTNER_SCREENING } from '#records/screening'
import { type PartnerPlotsDocument, TOLL_PARTNERS, type TollPartner } from '#records/toll'
import { isDocumentId } from '#utils/text'
import { askerOf, type Call, FunctionError, only, type Owner, plainRequest } from '#backend/functions/registry'

type Documents = Call['backend']['documents']
interface Found {
  plots: { id: string; geometry?: unknown }[]
  /** Of the map, also those without an outline. */
  count: number
}

function ofGarden(documents: Documents): Found {
  const stored = documents.get<GardenMapDocument>(`${APP_SETTINGS}/${GARDEN_MAP}`)
  const map = JSON.parse(stored?.data ?? '{"features":[]}') as GardenMap
  return { plots: gardenPlots({ map, lots: [], units: [], points: [], overrides: {} }), count: map.features.length }
}

function ofPartner(documents: Documents, id: string): Found {
  const stored = documents.get<PartnerPlotsDocument>(`${APP_SETTINGS}/${PARTNER_PLOTS}${id}`)
  const features = (stored?.geojson ? JSON.parse(stored.geojson) : (stored?.features ?? [])) as PartnerFeature[]
  const partner = documents.get<TollPartner>(`${TOLL_PARTNERS}/${id}`) ?? {}
  const plots = plotsOf(features, { ...partner, id }).map(({ code, geometry }) => ({ id: code, geometry }))
  return { plots, count: plots.length }
}

const hasOutline = (plot: Found['plots'][0]): plot is ScreenedPlot =>
  ['Polygon', 'MultiPolygon'].includes((plot.geometry as { type?: string } | null)?.type ?? '')

/** Each run sends hundreds of plots to a service that counts them. */
const ofTraceability = only((ask) => ask.may('open.eudr'), 'Chỉ người làm truy xuất mới chạy được Whisp.')
const ofServed = only(isServed, 'Chỉ đối tác mới chạy được Whisp cho lô của mình.', { outsiders: isPartner })
/** Partners have their own plots looked at, as long as the company works for them. */
const writersAndPartner: Owner = (call) => {
  const id = call.url.searchParams.get('partnerId')
  if (id && partnerOf(askerOf(call)) === id) ofServed(call)
  else ofTraceability(call)
}
plainRequest('whispCheck', writersAndPartner, async (call) => {
  const { backend, url, response } = call
  const id = url.searchParams.get('partnerId') ?? ''
  if (!id && url.searchParams.get('scope') !== 'company')
    throw new FunctionError('INVALID_ARGUMENT', 'Thiếu phạm vi cần kiểm.')
  if (id && !(isDocumentId(id) && backend.documents.get(`${TOLL_PARTNERS}/${id}`)))
    throw new FunctionError('NOT_FOUND', 'Không có đối tác này.')

  const { plots, count } = id ? ofPartner(backend.documents, id) : ofGarden(backend.documents)
  const outlined = plots.filter(hasOutline)
  let risks: Awaited<ReturnType<typeof screenPlots>>
  try {
    risks = await screenPlots(backend, outlined)
    // Else no plot would have a verdict any more, and the person be told that all have passed.
    if (outlined.length && !outlined.some((plot) => risks.has(plot.id)))
      throw new Error('Whisp không trả kết quả cho lô nào.')
  } catch (error) {
    console.error('[whisp]', error)
    return sendJson(response, 502, { error: 'Whisp lỗi', detail: (error as Error).message })
  }

  const found = screeningOf(outlined, risks, count)
  const name = id ? PARTNER_SCREENING + id : GARDEN_SCREENING
  backend.documents.set(`${APP_SETTINGS}/${name}`, found)
  return found
})
