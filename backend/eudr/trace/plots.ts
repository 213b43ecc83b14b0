// The garden plots that goods name: of the company, put together at most once a minute, and of its partners.
import { type CatalogLot, type CatalogUnit, codesOfLot } from '#eudr/plots/lot-matching'
import { gardenPlots, type Overrides, partnerPlots } from '#eudr/plots/plot-records'
import { gardenSearch, piecesFound } from '#eudr/plots/plot-search'
import { plotsOf } from '#eudr/toll/core/partner-plots'
import { COL } from '#records/garden'
import { APP_SETTINGS, GARDEN_MAP, type GardenMap, type GardenMapDocument } from '#records/garden-map'
import { FORMER_PLACES, type FormerPlaces } from '#records/lots'
import { FORMER_PLOTS, type FormerPlot, type Plot, PLOT_OVERRIDES, type PlotOverride } from '#records/plots'
import { GARDEN_SCREENING, PARTNER_PLOTS, PARTNER_SCREENING, type ScreeningDocument } from '#records/screening'
import { type PartnerPlotsDocument, TOLL_PARTNERS, type TollPartner } from '#records/toll'
import type { ReceptionPoint } from '#records/units'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { goneLots } from '#sanluong/lots/core/gone-lots'
import { normCode } from '#utils/text'
import { readAll, type Documents, readOne } from './records'

const MAX_AGE_MS = 60_000
type Find = (code: string) => Plot[] | undefined
let garden:
  | { of: Documents; until: number; find: Find; isLot: (code: string) => boolean; overrides: Overrides }
  | undefined

function piecesBy(plots: readonly Plot[], keyOf: (plot: Plot) => string) {
  const pieces = new Map<string, Plot[]>()
  for (const plot of plots) {
    const own = pieces.get(keyOf(plot))
    if (own) own.push(plot)
    else pieces.set(keyOf(plot), [plot])
  }
  return pieces
}

function gardenRecords(documents: Documents) {
  const lots = readAll<CatalogLot>(documents, COL.lo)
  return {
    lots,
    /** With those that have left the catalog. */
    ever: [...lots, ...goneLots(lots, readAll<FormerPlaces & { id: string }>(documents, FORMER_PLACES))],
    units: readAll<CatalogUnit>(documents, COL.doi),
    points: readAll<ReceptionPoint>(documents, COL.to),
    overrides: Object.fromEntries(readAll<PlotOverride>(documents, PLOT_OVERRIDES).map(({ id, ...own }) => [id, own])),
    verdicts: documents.get<ScreeningDocument>(`${APP_SETTINGS}/${GARDEN_SCREENING}`)?.results ?? {},
  }
}
const mapIn = (stored: Partial<GardenMapDocument> | null | undefined) =>
  JSON.parse(stored?.data ?? '{"features":[]}') as GardenMap

/** The pieces of the company's plots on a garden map, by each code that leads to them: the catalog's, and the map's own. */
export function mappedLots(documents: Documents, stored: GardenMapDocument) {
  const { ever: lots, ...records } = gardenRecords(documents)
  const plots = gardenPlots({ ...records, lots, map: mapIn(stored) })
  const [known, own] = [
    piecesBy(plots, ({ loCode }) => lotKeyOf(loCode)),
    piecesBy(plots, ({ code }) => lotKeyOf(code)),
  ]
  const pieces = new Map([...own, ...known])
  pieces.delete('')
  return pieces
}

export function companyPlots(documents: Documents) {
  if (garden && garden.of === documents && garden.until > Date.now()) return garden
  const { ever, ...records } = gardenRecords(documents)
  const { units, overrides } = records
  const plots = gardenPlots({ ...records, map: mapIn(documents.get(`${APP_SETTINGS}/${GARDEN_MAP}`)) })
  const pieces = piecesBy(plots, ({ id }) => id)
  const search = gardenSearch(plots, ever, units, readAll<FormerPlot>(documents, FORMER_PLOTS))
  const codes = new Set(ever.flatMap(codesOfLot).map(normCode))
  const find: Find = (code) => {
    const found = search(code)
    return found && piecesFound(pieces, found)
  }
  garden = {
    of: documents,
    until: Date.now() + MAX_AGE_MS,
    find,
    isLot: (code) => codes.has(normCode(code)),
    overrides,
  }
  return garden
}

/** Partners write their maps: one that cannot be read is that partner's trouble. */
function plotsOfPartner(documents: Documents, id: string): Map<string, Plot[]> {
  try {
    return readPlotsOf(documents, id)
  } catch (error) {
    console.warn(`[trace] the map of ${id}:`, (error as Error).message)
    return new Map()
  }
}

function readPlotsOf(documents: Documents, id: string): Map<string, Plot[]> {
  const stored = readOne<PartnerPlotsDocument>(documents, APP_SETTINGS, PARTNER_PLOTS + id)
  const partner = readOne<TollPartner>(documents, TOLL_PARTNERS, id)
  if (!stored || !partner) return new Map()
  const features = (stored.geojson ? JSON.parse(stored.geojson) : (stored.features ?? [])) as Parameters<
    typeof plotsOf
  >[0]
  const verdicts = readOne<ScreeningDocument>(documents, APP_SETTINGS, PARTNER_SCREENING + id)?.results
  const plots = partnerPlots(plotsOf(features, partner, verdicts), id, companyPlots(documents).overrides)
  return piecesBy(plots, ({ code }) => normCode(code))
}

/** The pieces of the plot that goods of this partner, or of the company, name: the owner's own come first. */
export function plotFinder(documents: Documents) {
  const { find, isLot } = companyPlots(documents)
  const read = new Map<string, Map<string, Plot[]>>()
  const ofPartner = (id: string, code: string) => {
    if (!read.has(id)) read.set(id, plotsOfPartner(documents, id))
    return read.get(id)!.get(normCode(code))
  }
  let partners: string[] | undefined
  const located = (plots: Plot[] | undefined) => !!plots?.some(({ geometry }) => geometry)
  const look = (code: string, owner: string): Plot[] | undefined => {
    const near = [owner ? ofPartner(owner, code) : undefined, find(code)]
    const known = near.find(located)
    // Of the company's own lot nobody else says where it lies.
    if (known || (!owner && isLot(code))) return known ?? near.find((plots) => plots?.length)
    partners ??= documents.list(TOLL_PARTNERS).map(({ id }) => id)
    const others = partners.map((id) => ofPartner(id, code))
    return others.find(located) ?? [...near, ...others].find((plots) => plots?.length)
  }
  /** The lots of a container name the same plots over and over. */
  const known = new Map<string, Plot[] | undefined>()
  return (code: string, owner = '') => {
    const key = `${owner}/${code}`
    if (!known.has(key)) known.set(key, look(code, owner))
    return known.get(key)
  }
}

export const forgetPlots = () => void (garden = undefined)

/** For what is kept for good: the garden is read anew, and for this alone. */
export function withPlotsOfNow(documents: Documents, work: (find: ReturnType<typeof plotFinder>) => void) {
  forgetPlots()
  try {
    work(plotFinder(documents))
  } finally {
    forgetPlots()
  }
}
