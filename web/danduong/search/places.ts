// Reception points and company sites as destinations: their names, and who is meant by a query.
import { DOI_TEN } from '#danduong/map/lots'
import type { Lot } from '#danduong/routing/route'
import type { OldReceptionPlace, ReceptionPlace } from '#records/reception-places'
import { labelOfPoint, placesOf } from '#sanluong/reception-places/core/place-rules'
import { KIEU, type Site } from '#utils/map/known-sites'
import { pointLabel } from '#utils/map/reception-points'
import { showKm, kmBetween, type PlaceEntry, type SearchResult } from './results'
import { searchKey, searchWords } from './words'

/** Strictly inside Vietnam's south and its neighbours: others are typing errors. */
export const isInCountry = (lat: number, lng: number) => lat > 8 && lat < 24 && lng > 102 && lng < 110

/**
 * A document in either form: with a list of places in `diem`, or with its single place in its own
 * fields.
 */
type Stored = Partial<ReceptionPlace & OldReceptionPlace>
export function pointEntries(id: string, stored: Stored, doi: string): PlaceEntry[] {
  // In the form without a list the document itself is the only place. Its `ten` names the whole
  // reception point, so `ghiChu` becomes the name of the place.
  const listed: unknown[] = Array.isArray(stored.diem) ? stored.diem : [{ ...stored, ten: stored.ghiChu }]
  return listed.flatMap((one, at) => {
    // Entries are read one by one so that `at` stays the position in the stored list even if
    // others are dropped. If the second of three is unusable, the ids end in `#0` and `#2`, and
    // the title of the last still says "điểm 3".
    const [place] = placesOf({ diem: [one] } as Stored)
    if (!place || !isInCountry(place.lat, place.lng)) return []
    const tenTo = stored.ten || id
    // `nhieu` counts what is listed, including entries that were left out.
    return [{ ...place, id: `${id}#${at}`, idbophan: id, doi, tenTo, nhieu: listed.length > 1 }]
  })
}

/** The letters of the team that a name or an id speaks of. */
export function teamLettersIn(text: unknown): string {
  // The blanks around both texts make a team's name match as whole words only, also at the start
  // and the end.
  const written = ` ${searchKey(text)} `
  return Object.entries(DOI_TEN).find(([, name]) => written.includes(` ${searchKey(name)} `))?.[0] ?? ''
}

/** "Điểm tiếp nhận 3 · Veloa – điểm 2" */
export function placeTitle({ id, tenTo, ten, doi, nhieu }: PlaceEntry) {
  // If `labelOfPoint` gives the name back unchanged, `pointLabel` is used instead. The words "Điểm
  // tiếp nhận" are then put in front unless the label already begins with them.
  const numbered = labelOfPoint(tenTo)
  const named = numbered === tenTo ? pointLabel(tenTo) : numbered
  const label = named.startsWith('Điểm tiếp nhận') ? named : `Điểm tiếp nhận ${named}`
  const team = DOI_TEN[doi] ? ` · ${DOI_TEN[doi]}` : ''
  // Only one of several places gets a suffix: its own name or, lacking that, its position counted
  // from one, so an id ending in `#1` becomes "điểm 2".
  return `${label}${team}${nhieu ? ` – ${ten || `điểm ${Number(id.split('#').at(-1)) + 1}`}` : ''}`
}

// ---- as destinations

export const siteLot = ({ id, ten: name, lat, lng, loai }: Site): Lot => ({
  name,
  farm: KIEU[loai]?.ten ?? 'Trụ sở',
  center: [lat, lng],
  lotId: `truso-${id}`,
  kind: 'truso',
  _navTarget: [lng, lat],
})
/**
 * `center` is latitude first, `_navTarget` longitude first. The prefix in `lotId` keeps points and
 * sites apart, and `placeNow` finds a kept destination again by this id.
 */
export const pointLot = (point: PlaceEntry): Lot => ({
  name: placeTitle(point),
  farm: DOI_TEN[point.doi] ?? '',
  center: [point.lat, point.lng],
  lotId: `diemgiao-${point.id}`,
  kind: 'diemgiao',
  _navTarget: [point.lng, point.lat],
})

// ---- queries

export const laCauTruSo = (query: string) =>
  /\b(tru so|van phong|vp|nha may|cong ty|xi nghiep|phong)\b/.test(searchKey(query))
/** "trạm" asks for one; "một trăm", which is the same without accents, does not. */
export const laCauDiemGiao = (query: string) =>
  /\b(diem|tiep ?nhan|giao mu|can mu|tram|thu gom|tap ket)\b/.test(
    searchKey(query.normalize('NFC').replace(/trăm/gi, '')),
  )
/** The word for a reception point stands in the query. */
export const namesPoint = (query: string) => searchWords(query).includes('to')

/**
 * An unknown distance counts as 1e9 and goes last. If no distance is known, the order of the list
 * stays, as the sort is stable.
 */
const nearestFirst = (a: SearchResult, b: SearchResult) => (a.d ?? 1e9) - (b.d ?? 1e9)

/**
 * Words that ask for a site, or for the way to it, without telling which one. They are dropped
 * before names are compared.
 */
const siteFillers = new Set(
  'tru so van phong nha may cong ty xi nghiep vp den toi di chi duong cho ve o dau gan nhat cua tai nao doi san xuat'.split(
    ' ',
  ),
)
/**
 * The answer is empty only if `sites` is. A query of nothing but filler words leaves no word to
 * test, so every site passes; words that fit no site lead back to the whole list.
 */
export function findSites(query: string, sites: Site[], from?: Lot['center']): SearchResult[] {
  const words = searchWords(query).filter((word) => !siteFillers.has(word))
  let found = sites.filter(({ ten, loai }) => {
    const text = searchKey(`${ten} ${KIEU[loai]?.ten ?? loai}`)
    return words.every((word) => text.includes(word))
  })
  if (!found.length) found = sites
  const asked = searchKey(query)
  const kind = asked.includes('nha may') ? 'nhamay' : asked.includes('cong ty') ? 'congty' : ''
  // "Nhà máy Veloa" is not "Nhà máy Ly Tâm Veloa", however near that one lies.
  const named = found.filter(({ ten }) => asked.includes(searchKey(ten)))
  const ofKind = found.filter(({ loai }) => loai === kind)
  // A name written out in full beats the kind asked for, and the kind beats the remaining matches.
  // The nearest comes first within the group that is chosen.
  return ([named, ofKind].find(({ length }) => length) ?? found)
    .map((site) => siteResult(site, from))
    .sort(nearestFirst)
}
/** A site may be called by a name that says nothing of sites: "Đội sản xuất Jalvo". */
export function namedSites(query: string, sites: Site[], from?: Lot['center']) {
  // `findSites` may fall back to all sites, so its answer is narrowed to names that contain the
  // query. An empty query is refused first, because every name contains the empty text.
  const asked = searchKey(query)
  return asked ? findSites(query, sites, from).filter(({ name }) => searchKey(name).includes(asked)) : []
}
function siteResult(ts: Site, from?: Lot['center']): SearchResult {
  const { icon, ten } = KIEU[ts.loai] ?? { icon: '🏢', ten: '' }
  const center: Lot['center'] = [ts.lat, ts.lng]
  // Null without a position; `showKm` then gives an empty text, which the filter below removes
  // from `info`.
  const d = kmBetween(from, center)
  return {
    kind: 'truso',
    ts,
    name: ts.ten,
    label: `${icon} ${ts.ten}`,
    info: [showKm(d), ten].filter(Boolean).join(' · '),
    center,
    d,
  }
}

const pointFillers = new Set(
  'diem giao mu tiep nhan so tram den toi di lo chi duong cho ve o dau gan nhat san xuat sx doi nong truong cua tai thu gom tap ket can nao day kia the nay'.split(
    ' ',
  ),
)
/**
 * `\b` knows ASCII letters only and would see a word start after an accented letter, so the
 * pattern itself demands that neither letter nor mark precedes. "Tổ 3", "tổ sx 3" and "to3" all
 * give 3.
 */
const NUMBER = /(?:^|[^\p{L}\p{M}])t[oổ]\s*(?:sx)?\s*(\d+(?:[.,]\d+)?)/iu
/**
 * NFC joins a letter and its accents into one character, as the pattern expects. "Tổ 4,1" gives
 * "4.1", so comma and point compare equal.
 */
const numberIn = (text: string) => NUMBER.exec(text.normalize('NFC'))?.[1]?.replace(',', '.')
const numberAsked = (query: string) =>
  numberIn(query) ?? /\b(?:to|tiep ?nhan) (?:so )?(\d+)\b/.exec(searchKey(query))?.[1]

/** `chat`: only what fits is added to lots that were found. */
export function findPoints(query: string, points: PlaceEntry[], chat = false, from?: Lot['center']): SearchResult[] {
  const number = numberAsked(query)
  // The number is compared with `tenTo` on its own, so its digits must not be required again as
  // words.
  const digits = new Set(searchWords(number ?? ''))
  const words = searchWords(query).filter((word) => !pointFillers.has(word) && word !== 'to' && !digits.has(word))
  // Numbers are compared as whole texts: 3 finds neither 13 nor 3.1.
  const numbered = number ? points.filter(({ tenTo }) => numberIn(tenTo) === number) : points
  let found = numbered.filter(({ tenTo, ten, doi }) => {
    const text = searchKey(`${tenTo} ${ten} ${doi} ${DOI_TEN[doi] ?? ''}`)
    return words.every((word) => text.includes(word))
  })
  // If the number fits but the other words do not, the number decides. If there is still nothing,
  // all points are offered, except when `chat` is set and telling words remain: then the answer
  // stays empty.
  if (!found.length && number) found = numbered
  if (!found.length && !(chat && words.length)) found = points
  return found.map((place) => pointResult(place, from)).sort(nearestFirst)
}
function pointResult(place: PlaceEntry, from?: Lot['center']): SearchResult {
  const name = placeTitle(place)
  const center: Lot['center'] = [place.lat, place.lng]
  const d = kmBetween(from, center)
  return { kind: 'diemgiao', dg: place, name, label: `⛟ ${name}`, info: showKm(d), center, d }
}

/** "Tổ 3" and "3" as they are shown. */
export const pointName = (to: string) => (to ? pointLabel(/^t[oổ]/i.test(to.normalize('NFC')) ? to : `Tổ ${to}`) : '')
