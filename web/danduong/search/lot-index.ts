// All lots that can be found: those of the map, and with a sign-in those that only the catalog knows.
import { correctedKey, takeCorrectedCodes } from '#danduong/map/alerts'
import { renderGeoJson } from '#danduong/map/lot-layer'
import {
  getLotName,
  lotCentre,
  DOI_TEN,
  lettersOfTeam,
  getLotArea,
  getLotTeam,
  getLotVariety,
  getLotYear,
  lotCode,
  lotNumber,
} from '#danduong/map/lots'
import { page } from '#danduong/page'
import type { Lot as LotRecord } from '#records/lots'
import type { GardenFeature, GardenMap } from '#records/garden-map'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { publish } from '#utils/modules'
import { readLater } from '#utils/network'
import { onChanged } from '#utils/news'
import { findLots, type LotEntry, lotEntry } from './lot-search'
import { isInCountry } from './places'
import type { SearchResult } from './results'
import { searchKey } from './words'

/**
 * Builds and caches the list that lot searches run over. Each lot of the map gives one or two
 * entries through entryOf, and addCatalogLots adds those that only the catalog has. Rows that are
 * map lots under a new code go to `recoded` instead, which entryOf reads when the list is next
 * built. A new map or a new catalog makes the cached list stale.
 */
let _lotIdx: LotEntry[] | undefined
let _lotIdxSrc: GardenMap | undefined
let _catalogLots: LotEntry[] = []
export const catalogLots = () => _catalogLots

/** Lots that the map has under a former code, by the key that they have today. */
let recoded = new Map<string, { code: string; number: string }>()

/** A lot with another number since the map was drawn is found under both: drivers also read the map. */
function entryOf(f: GardenFeature): LotEntry[] {
  const centre = lotCentre(f)
  // A lot without a centre gets no entry and cannot be found.
  if (!centre) return []
  const to = getLotTeam(f)
  const [team, number] = [lettersOfTeam(f), lotNumber(f)]
  const drawn = {
    f,
    name: getLotName(f),
    malo: lotCode(f),
    doi: team,
    so: number || getLotName(f),
    to: /\d+/.exec(to)?.[0] ?? to,
    nam: getLotYear(f),
    dt: getLotArea(f),
    giong: getLotVariety(f),
    center: [centre[1], centre[0]] as [number, number],
  }
  const now = recoded.get(correctedKey(f) ?? '')
  if (!now) return [lotEntry(drawn)]
  // Same number, or none in the catalog: one entry is enough, with today's code.
  if (!now.number || now.number === number) return [lotEntry({ ...drawn, malo: now.code })]
  const today = { ...drawn, malo: now.code, so: now.number, name: `${team}-${now.number}` }
  // Drawn as 12 and now 15, the lot gets an entry for 15 and one for 12 marked `former`, which
  // findLots leaves out of the nearest lots.
  return [lotEntry(today), { ...lotEntry(drawn), former: true }]
}

function _lotIndex(): LotEntry[] {
  // The map is compared by identity, so changing its features in place does not rebuild the list.
  if (!_lotIdx || _lotIdxSrc !== page.geoJsonData) {
    _lotIdxSrc = page.geoJsonData
    _lotIdx = [...(page.geoJsonData?.features ?? []).flatMap(entryOf), ..._catalogLots]
  }
  return _lotIdx
}

export const searchLots = (query: string): SearchResult[] => findLots(query, _lotIndex(), ownLatLng())
/** The position, latitude first. */
export const ownLatLng = (): [number, number] | undefined =>
  page.currentPosition && [page.currentPosition.latitude, page.currentPosition.longitude]

/** Takes the lots of the catalog that the map lacks; answers how many. */
export function addCatalogLots(rows: (Partial<LotRecord> & { id: string })[]): number {
  const known = new Set<string>()
  // Each lot is noted twice, by the key of its code and by team and number, so a catalog row
  // counts as known if either one matches.
  for (const lot of page.geoJsonData?.features ?? [])
    known.add(lotKeyOf(lotCode(lot))).add(`${lettersOfTeam(lot)}|${searchKey(lotNumber(lot))}`)
  takeCorrectedCodes(rows)
  // The corrected keys of lots on the map; a row that matches one has its outline there already.
  const former = new Set(page.geoJsonData?.features.map(correctedKey))
  recoded = new Map()
  _catalogLots = rows.flatMap((row) => {
    const lotCode = String(row.idvc_danhmuc_lo || row.id).trim()
    const number = String(row.ten_lo ?? '').trim()
    // A code that is also drawn on the map as it stands is not taken for a recoded lot.
    if (former.has(lotKeyOf(lotCode)) && !known.has(lotKeyOf(lotCode))) {
      recoded.set(lotKeyOf(lotCode), { code: lotCode, number })
      return []
    }
    // The leading letters of the code: "va-1.3-2004" gives "VA".
    const team = /^[a-z]+/i.exec(lotCode)?.[0].toUpperCase() ?? ''
    // Left out: rows without a number, with a team that DOI_TEN lacks, or already on the map.
    if (!number || !DOI_TEN[team] || known.has(lotKeyOf(lotCode)) || known.has(`${team}|${searchKey(number)}`))
      return []
    const [lat, lng] = [Number(row.viDo), Number(row.kinhDo)]
    // Coordinates that isInCountry refuses become null. The lot is still found by text, but not
    // among the nearest.
    const center: [number, number] | null = isInCountry(lat, lng) ? [lat, lng] : null
    return [
      lotEntry({
        f: null,
        name: number,
        malo: lotCode,
        doi: team,
        so: number,
        to: '',
        nam: '',
        dt: Number(row.dienTich) || 0,
        giong: '',
        center,
      }),
    ]
  })
  // Makes the next search build the list anew with these lots and `recoded`.
  _lotIdx = undefined
  console.info(`[Danh mục lô] ${_catalogLots.length} lô chưa có ranh`)
  return _catalogLots.length
}

async function _loadLotCatalog() {
  // Needs the map as well as the sign-in: with no map lots to compare against, rows already drawn
  // would pass as missing.
  if (!page.currentUser || !page.geoJsonData) return
  try {
    const { db } = await import('#danduong/documents')
    const { CatalogCache } = await import('#utils/lists/catalog-cache')
    const lots = await CatalogCache.list<LotRecord>(db, 'cansanluong_lo')
    addCatalogLots(lots)
    if (recoded.size) renderGeoJson(page.farmFilter) // with the alerts that these lots have today
  } catch (error) {
    console.warn('[Danh mục lô] không nạp được:', error)
    readLater(_loadLotCatalog, error)
  }
}

onChanged('lotsKnown', _loadLotCatalog)
publish({ searchLots, _loadLotCatalog })
publish({ _lotIndex, _applyLotCatalog: addCatalogLots })
