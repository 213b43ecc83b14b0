// The map of a partner's plots: its rubber comes from there, and from no garden of the company.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { APP_SETTINGS, GARDEN_MAP, type GardenMap, type GardenMapDocument } from '#records/garden-map'
import { PARTNER_PLOTS } from '#records/screening'
import { type PartnerPlotsDocument, TOLL_PARTNERS, TOLL_RECEIPTS, type TollReceipt } from '#records/toll'
import { mapFault, type PartnerFeature, plotPrefix, plotsOf } from '#eudr/toll/core/partner-plots'
import { newPlaces, onCompanyLand, placeFault } from '#eudr/toll/core/plot-places'
import { normCode } from '#utils/text'
import { gardenOf } from './garden-gate'
import type { Ask } from '#backend/rules/index'
import { lotOf } from '#backend/sanluong/rules/lot-records'
import { partnerOf } from '#backend/rules/people'
import { perCommit } from '#backend/rules/per-commit'
import { insist } from '#backend/rules/refusal'

function featuresOf(map: Data | null): PartnerFeature[] {
  const { geojson, features = [] } = (map ?? {}) as Partial<PartnerPlotsDocument>
  try {
    return (geojson ? JSON.parse(geojson) : features) as PartnerFeature[]
  } catch {
    return [] // an older map that nobody can read
  }
}
/** Codes of a partner's plots of which its map says where they lie. */
function locatedIn({ get }: Ask, map: Data | null, id: string): ReadonlySet<string> {
  try {
    const partner = { ...get(`${TOLL_PARTNERS}/${id}`), id } // plots without a code are called by its prefix
    const plots = plotsOf(featuresOf(map), partner)
    return new Set(plots.flatMap(({ code, geometry }) => (geometry ? normCode(code) : [])))
  } catch {
    return new Set() // the same
  }
}
const stored = perCommit<ReadonlySet<string>>()
/** The same by the stored map. Hundreds of receipts of one commit ask for it, and a large map takes long to read. */
function storedPlots(ask: Ask, owner: string) {
  const known = stored(ask)
  const plots = known.get(owner) ?? locatedIn(ask, ask.get(`${APP_SETTINGS}/${PARTNER_PLOTS}${owner}`), owner)
  known.set(owner, plots)
  return plots
}
/** Whoever looks for this code finds a plot of the company, or of another partner. */
const isForeign = (ask: Ask, code: string, owner: string) => {
  const pieces = gardenOf(ask)(code)
  return !!pieces?.some(({ geometry, tollPartnerId }) => geometry && (tollPartnerId ?? '') !== owner)
}

/** A partner's rubber comes from its own plots: the company's would make other rubber look like theirs. */
export function ownPlots(ask: Ask) {
  const known = (ask.doc?.plotCodes ?? []) as string[]
  const fresh = ((ask.next?.plotCodes ?? []) as string[]).filter((code) => !known.includes(code))
  if (!fresh.length) return true
  const owner = String(ask.next!.tollPartnerId || '')
  const own = storedPlots(ask, owner)
  const foreign = fresh.find((code) => !own.has(normCode(code)) && (lotOf(ask, code) || isForeign(ask, code, owner)))
  return insist(
    !foreign,
    `${foreign ?? ''} là lô vườn của công ty, không phải của đối tác. Nếu đối tác có lô cùng mã: tải bản đồ lô của đối tác lên trước.`,
  )
}
/** Receipts that name a plot would lead to the company's one of that code, once the partner's own is off its map. */
function keepsNamedPlots(ask: Ask) {
  const owner = ask.id.slice(PARTNER_PLOTS.length)
  const [had, has] = [ask.doc, ask.next].map((map) => locatedIn(ask, map, owner)) as [
    ReadonlySet<string>,
    ReadonlySet<string>,
  ]
  const dropped = new Set([...had].filter((code) => !has.has(code)))
  if (!dropped.size) return true
  const receipts = ask.find(TOLL_RECEIPTS, 'tollPartnerId', '==', owner) as Partial<TollReceipt>[]
  const named = new Set(
    receipts.flatMap(({ plotCodes = [] }) => plotCodes.filter((code) => dropped.has(normCode(code)))),
  )
  const taken = [...named].find((code) => isForeign(ask, code, owner))
  return insist(!taken, `Phiếu nhập còn ghi lô ${taken ?? ''}, trùng mã với lô của công ty: giữ lô này trong bản đồ.`)
}

/** Whoever traces a code reads the maps of all partners. */
export function isPartnerMap(ask: Ask) {
  const { doc, next } = ask
  const geojson = next?.geojson
  if (!next) return keepsNamedPlots(ask)
  if (doc && doc.geojson === geojson && isDeepStrictEqual(doc.features, next.features)) return true
  let features: unknown
  try {
    features = geojson === undefined ? (next.features ?? []) : JSON.parse(String(geojson))
  } catch {
    // Told below: a text that is no JSON
  }
  const fault = mapFault(features)
  return insist(!fault, fault) && liesOnItsLand(ask, features as PartnerFeature[]) && keepsNamedPlots(ask)
}

/** Under a code of its own a partner's plot could lie in the company's garden: other rubber would come from there. */
function liesOnItsLand(ask: Ask, features: readonly PartnerFeature[]) {
  const partner = ask.get(`${TOLL_PARTNERS}/${ask.id.slice(PARTNER_PLOTS.length)}`) ?? {}
  const stored = featuresOf(ask.doc)
  const places = newPlaces(features, mapFault(stored) ? [] : stored, plotPrefix(partner))
  const fault = placeFault(places)
  insist(!fault, fault)
  if (!partnerOf(ask) || !places.length) return true // the company's people are asked on the page
  const garden = ask.get(`${APP_SETTINGS}/${GARDEN_MAP}`) as GardenMapDocument | null
  const [taken] = onCompanyLand(places, garden ? (JSON.parse(garden.data) as GardenMap).features : [])
  return insist(
    !taken,
    `Lô ${taken?.code} nằm trên vườn của công ty (lô ${taken?.lot}). Nếu là đất của đối tác: nhờ công ty nạp bản đồ này.`,
  )
}
