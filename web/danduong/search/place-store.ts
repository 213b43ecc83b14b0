// Reception points and company sites: from the device at once, anew for who is signed in and has a network.
import { page } from '#danduong/page'
import { RECEPTION_PLACES, type ReceptionPlace } from '#records/reception-places'
import { type Unit, unitPrefix } from '#records/units'
import type { Lot } from '#danduong/routing/route'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { listMay, type Site } from '#utils/map/known-sites'
import { publish } from '#utils/modules'
import { readLater } from '#utils/network'
import { DOI_TEN } from '#danduong/map/lots'
import { voiceToLotQuery } from '#danduong/voice/spoken'
import { onChanged } from '#utils/news'
import { ownLatLng, searchLots } from './lot-index'
import type { PlaceEntry, SearchResult } from './results'
import {
  teamLettersIn,
  pointEntries,
  findPoints,
  findSites,
  laCauDiemGiao,
  laCauTruSo,
  namedSites,
  namesPoint,
  pointLot,
  siteLot,
} from './places'

const _DG_KEY = 'ddDiemGiao'
export const places = { _diemGiao: [] as PlaceEntry[], _truSo: [] as Site[] }
/** Lists that the page has not asked for yet, or whose answer it waits for. */
const awaited = new Set<() => Promise<void>>([napDiemGiao, napTruSo])
export const isComing = (list: keyof typeof places) =>
  navigator.onLine && awaited.has(list === '_truSo' ? napTruSo : napDiemGiao)
/** Run after a list has changed, or is no longer awaited. */
export const placesChanged: (() => void)[] = []
const changed = () => {
  for (const draw of placesChanged) draw()
}

const mayAsk = () => !!page.currentUser && navigator.onLine

/** Letters of the teams by their ids. */
async function teamLetters() {
  const letters = new Map<string, string>()
  try {
    const { db } = await import('#danduong/documents')
    const { CatalogCache } = await import('#utils/lists/catalog-cache')
    for (const unit of await CatalogCache.list<Unit>(db, 'cansanluong_doi')) {
      const prefix = unitPrefix(unit)
      const id = unit.idphongban || unit.id
      letters.set(id, DOI_TEN[prefix] ? prefix : teamLettersIn(unit.ten_doi) || teamLettersIn(id))
    }
  } catch (error) {
    console.warn('[Điểm tiếp nhận] không đọc được danh mục đội:', error)
  }
  return letters
}

async function napDiemGiao() {
  if (!places._diemGiao.length) {
    const kept = deviceValue<PlaceEntry[]>(_DG_KEY)
    if (Array.isArray(kept) && kept.length) _ganDiemGiao(kept)
  }
  if (!mayAsk()) return
  try {
    const letters = await teamLetters()
    const { answered, collection, db, getDocs } = await import('#danduong/documents')
    const { docs } = answered(await getDocs(collection(db, RECEPTION_PLACES)))
    const found = docs.flatMap((one) => {
      const stored = one.data() as Partial<ReceptionPlace>
      const team = stored.idphongban ?? ''
      return pointEntries(one.id, stored, letters.get(team) || teamLettersIn(team) || teamLettersIn(stored.ten))
    })
    _ganDiemGiao(found)
    keepOnDevice(_DG_KEY, found)
  } catch (error) {
    console.warn('[Điểm tiếp nhận]', error)
    readLater(napDiemGiao, error)
  }
}
function _ganDiemGiao(list: PlaceEntry[]) {
  places._diemGiao = list
  changed()
}

async function napTruSo() {
  const take = (list: Site[]) => {
    places._truSo = list
    changed()
  }
  if (!places._truSo.length) take(listMay())
  if (!mayAsk()) return
  try {
    const { db } = await import('#danduong/documents')
    const { readSites: list } = await import('#utils/map/sites')
    take(await list(db, (error) => readLater(napTruSo, error)))
  } catch (error) {
    console.warn('[Trụ sở]', error)
    readLater(napTruSo, error)
  }
}

/** A site or reception point that was kept, as it lies there now; null: it is closed, as far as this device knows. */
export function placeNow({ kind, lotId }: Pick<Lot, 'kind' | 'lotId'>): Lot | null | undefined {
  const all = kind === 'truso' ? places._truSo.map(siteLot) : kind ? places._diemGiao.map(pointLot) : []
  return all.length ? (all.find((one) => one.lotId === lotId) ?? null) : undefined
}

// ---- what the search field, the voice and "từ … đến …" ask

export const timTruSo = (query: string) => findSites(query, places._truSo, ownLatLng())
const timDiemGiao = (query: string, chat?: boolean) => findPoints(query, places._diemGiao, chat, ownLatLng())

export function timTrongO(query: string): SearchResult[] {
  if (laCauTruSo(query)) return timTruSo(query)
  if (laCauDiemGiao(query)) return timDiemGiao(query)
  const lots = searchLots(query)
  const points = namesPoint(query) && places._diemGiao.length ? timDiemGiao(query, true) : []
  if (!lots.length && !points.length) {
    const sites = namedSites(query, places._truSo, ownLatLng())
    // Typed as it sounds, or with a slip in the team's name.
    return sites.length ? sites : searchLots(voiceToLotQuery(query)).filter(({ near }) => !near)
  }
  return points.length ? [...points, ...lots.filter(({ near }) => !near)] : lots
}

for (const read of awaited)
  onChanged('lotsKnown', async () => {
    awaited.add(read)
    await read()
    awaited.delete(read)
    changed()
  })
publish({ napDiemGiao, napTruSo, timTrongO })
publish({ timTruSo, timDiemGiao })
