// Why the map of a partner's plots is refused, or a code on a receipt: a partner's rubber comes from its own land, and from no
// garden of the company.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { APP_SETTINGS, GARDEN_MAP, type GardenMap, type GardenMapDocument } from '#records/garden-map'
import { PARTNER_PLOTS } from '#records/screening'
import { type PartnerPlotsDocument, TOLL_PARTNERS } from '#records/toll'
import { mapFault, type PartnerFeature, plotPrefix, plotsOf } from '#eudr/toll/core/partner-plots'
import { newPlaces, onCompanyLand, placeFault } from '#eudr/toll/core/plot-places'
import { normCode } from '#utils/text'
import { newEntries } from '#backend/rules/added'
import type { Ask } from '#backend/rules/index'
import { partnerOf } from '#backend/rules/people'
import { perCommit } from '#backend/rules/per-commit'
import { insist, noFault } from '#backend/rules/refusal'
import { lotOf } from '#backend/sanluong/rules/lot-records'
import { gardenOf } from './garden-gate'

/** What cannot be read has a fault, which `mapFault` tells. */
function featuresOf(map: Data | null): unknown {
  const { geojson, features = [] } = (map ?? {}) as Partial<PartnerPlotsDocument>
  try {
    return geojson === undefined ? features : JSON.parse(String(geojson))
  } catch {
    return undefined
  }
}

const located = perCommit<ReadonlySet<string>>()
/** Codes of a partner's plots of which its map says where they lie. Hundreds of receipts of one commit ask for them. */
function plotsOnMap(ask: Ask, owner: string) {
  const found = located(ask)
  if (!found.has(owner)) {
    const features = featuresOf(ask.get(`${APP_SETTINGS}/${PARTNER_PLOTS}${owner}`))
    const partner = { ...ask.get(`${TOLL_PARTNERS}/${owner}`), id: owner } // plots without a code are called by its prefix
    const plots = mapFault(features) ? [] : plotsOf(features as PartnerFeature[], partner)
    found.set(owner, new Set(plots.flatMap(({ code, geometry }) => (geometry ? normCode(code) : []))))
  }
  return found.get(owner)!
}

export function ownPlots(ask: Ask<{ plotCodes?: string[] }>) {
  const owner = String(ask.next?.tollPartnerId || '')
  const fresh = newEntries(ask.doc?.plotCodes, ask.next?.plotCodes)
  const isOthers = (code: string) =>
    !!lotOf(ask, code) ||
    !!gardenOf(ask)(code)?.some(({ geometry, tollPartnerId }) => geometry && (tollPartnerId ?? '') !== owner)
  const foreign = fresh.find((code) => !plotsOnMap(ask, owner).has(normCode(code)) && isOthers(code))
  return insist(
    !foreign,
    `${foreign ?? ''} là lô vườn của công ty, không phải của đối tác. Nếu đối tác có lô cùng mã: tải bản đồ lô của đối tác lên trước.`,
  )
}

/** Whoever traces a code reads the maps of all partners. */
export function isPartnerMap(ask: Ask) {
  const [stored, features] = [featuresOf(ask.doc), featuresOf(ask.next)]
  if (!ask.next || (ask.doc && isDeepStrictEqual(stored, features))) return true
  noFault(mapFault(features))
  const partner = ask.get(`${TOLL_PARTNERS}/${ask.id.slice(PARTNER_PLOTS.length)}`) ?? {}
  const known = mapFault(stored) ? [] : (stored as PartnerFeature[])
  const places = newPlaces(features as PartnerFeature[], known, plotPrefix(partner))
  noFault(placeFault(places))
  if (!partnerOf(ask) || !places.length) return true // the company's people are asked on the page
  const garden = ask.get(`${APP_SETTINGS}/${GARDEN_MAP}`) as GardenMapDocument | null
  const [taken] = onCompanyLand(places, garden ? (JSON.parse(garden.data) as GardenMap).features : [])
  return insist(
    !taken,
    `Lô ${taken?.code} nằm trên vườn của công ty (lô ${taken?.lot}). Nếu là đất của đối tác: nhờ công ty nạp bản đồ này.`,
  )
}
