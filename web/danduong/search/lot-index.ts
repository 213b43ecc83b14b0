// All lots that can be found: those of the map, and with a sign-in those that only the catalog knows.
import { takeCorrectedCodes } from '#danduong/map/alerts'
import { renderGeoJson } from '#danduong/map/lot-layer'
import {
  getLotName,
  _lotCenter,
  DOI_TEN,
  doiOf,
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
import { _loKeyOf as _maKey } from '#sanluong/core/lot-key'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { findLots, type LotEntry, lotEntry } from './lot-search'
import { isInCountry } from './places'
import type { SearchResult } from './results'
import { _sNorm } from './words'

let _lotIdx: LotEntry[] | undefined
let _lotIdxSrc: GardenMap | undefined
let _catalogLots: LotEntry[] = []
export const catalogLots = () => _catalogLots

function entryOf(f: GardenFeature): LotEntry[] {
  const centre = _lotCenter(f)
  if (!centre) return []
  const name = getLotName(f)
  const to = getLotTeam(f)
  return [
    lotEntry({
      f,
      name,
      malo: lotCode(f),
      doi: doiOf(f),
      so: lotNumber(f) || name,
      to: /\d+/.exec(to)?.[0] ?? to,
      nam: getLotYear(f),
      dt: getLotArea(f),
      giong: getLotVariety(f),
      center: [centre[1], centre[0]],
    }),
  ]
}

function _lotIndex(): LotEntry[] {
  if (!_lotIdx || _lotIdxSrc !== page.geoJsonData) {
    _lotIdxSrc = page.geoJsonData
    _lotIdx = [...(page.geoJsonData?.features ?? []).flatMap(entryOf), ..._catalogLots]
  }
  return _lotIdx
}

export const searchLots = (query: string): SearchResult[] => findLots(query, _lotIndex(), origin())
/** The position, latitude first. */
export const origin = (): [number, number] | undefined =>
  page.currentPosition && [page.currentPosition.latitude, page.currentPosition.longitude]

/** Takes the lots of the catalog that the map lacks; answers how many. */
function _applyLotCatalog(rows: (Partial<LotRecord> & { id: string })[]): number {
  const known = new Set<string>()
  for (const lot of page.geoJsonData?.features ?? [])
    known.add(_maKey(lotCode(lot))).add(`${doiOf(lot)}|${_sNorm(lotNumber(lot))}`)
  _catalogLots = rows.flatMap((row) => {
    const lotCode = String(row.idvc_danhmuc_lo || row.id).trim()
    const number = String(row.ten_lo ?? '').trim()
    const team = /^[a-z]+/i.exec(lotCode)?.[0].toUpperCase() ?? ''
    if (!number || !DOI_TEN[team] || known.has(_maKey(lotCode)) || known.has(`${team}|${_sNorm(number)}`)) return []
    const [lat, lng] = [Number(row.viDo), Number(row.kinhDo)]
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
  _lotIdx = undefined
  console.info(`[Danh mục lô] ${_catalogLots.length} lô chưa có ranh`)
  return _catalogLots.length
}

async function _loadLotCatalog() {
  if (!page.currentUser || !page.geoJsonData) return
  try {
    const { db } = await import('#danduong/documents')
    const { CatalogCache } = await import('#utils/catalog-cache')
    const lots = await CatalogCache.list<LotRecord>(db, 'cansanluong_lo')
    _applyLotCatalog(lots)
    if (takeCorrectedCodes(lots)) renderGeoJson(page.farmFilter)
  } catch (error) {
    console.warn('[Danh mục lô] không nạp được:', error)
  }
}

export { _maKey }
const names = { searchLots, _loadLotCatalog }
onChanged('lotsKnown', _loadLotCatalog)
publish(names)
publish({ _lotIndex, _applyLotCatalog })
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
