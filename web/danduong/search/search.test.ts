/*
 * Checks the search of the navigation page with small hand-made data: lots, reception points and
 * sites go in as plain lists, queries as people type or say them, and the tests compare names,
 * ids, order and in places exact scores. The `find…` functions get their list as an argument, so
 * those tests need no map. The test of a corrected code is different: it goes through
 * `page.geoJsonData`, which is shared, and must clear it at the end.
 */
import { expect, test } from 'vitest'
import type { GardenFeature } from '#records/garden-map'
import { page } from '#danduong/page'
import type { Site } from '#utils/map/known-sites'
import { searchLots, addCatalogLots } from './lot-index'
import { findLots, hasSaidNumbers, lotEntry } from './lot-search'
import { placeTitle, pointEntries, findPoints, findSites } from './places'
import { searchKey, splitFromTo, formatTimeAgo, normalizeVietnamese } from './words'

const f = {} as GardenFeature
/**
 * Builds a search entry with the code `team-number-2010` and group 1; `more` goes last and so
 * overrides any of these. A null `lat` makes a lot without a centre.
 */
const lot = (team: string, number: string, lat: number | null, more = {}) =>
  lotEntry({
    f,
    name: `${team}-${number}`,
    malo: `${team}-${number}-2010`,
    doi: team,
    so: number,
    to: '1',
    nam: '2010',
    dt: 5,
    giong: 'RRIV 124',
    center: lat === null ? null : [lat, 106.7],
    ...more,
  })
/**
 * VA-112 and QB-112 share a number, 1120 begins with it, and SV-7 has neither outline nor centre.
 * Only VA-112 is in group 5.
 */
const lots = [
  lot('VA', '112', 11.3, { to: '5' }),
  lot('QB', '112', 11.2),
  lot('VA', '1120', 11.1),
  lot('TR', '11.2', 11.4),
  lot('SV', '7', null, { f: null }),
]
const found = (query: string, from?: [number, number]) =>
  findLots(query, lots, from).map(({ name, score }) => [name, score])

test('lots are found by number, team, code and variety, the likeliest first', () => {
  // Latitude first, and exactly the centre of QB-112. Both lots score 250, so nearness has to put
  // QB first although VA comes earlier in the list.
  const here: [number, number] = [11.2, 106.7]
  expect(found('112', here).slice(0, 2)).toEqual([
    ['QB-112', 250],
    ['VA-112', 250],
  ])
  // The team adds 60 to the 250 of the number alone and shuts out QB-112. A number that merely
  // begins with 112 stays in the list, far below.
  expect(found('va 112')).toEqual([
    ['VA-112', 310],
    ['VA-1120', 170],
  ])
  expect(found('Lô 11.2')[0]).toEqual(['TR-11.2', 200])
  expect(found('VA112 Veloa')[0]![0]).toBe('VA-112')
  // This is TR-11.2-2010 typed without its hyphens. Split into words it ends in 22010, so neither
  // the number nor the year stands alone and the code must match as a whole.
  expect(found('TR11.22010').map(([name]) => name)).toEqual(['TR-11.2'])
  // The same sum as for "va 112", 310, less 5: this lot has no outline and no centre.
  expect(found('sarvel 7')).toEqual([['SV-7', 60 + 100 + 150 - 5]])
  // "tổ 5" is taken as a group, which leaves no words to score, hence the 0. Such a query gives
  // results only with a position, as the next check shows.
  expect(found('tổ 5', here)).toEqual([['VA-112', 0]])
  expect(found('tổ 5')).toEqual([])
  // The number ends in B but the code does not, so the entry must be found by `so` even where
  // `malo` disagrees.
  const renamed = lot('TR', '3.6B', 11.3, { malo: 'TR-3.6-1997' })
  expect(findLots('tr 3.6b', [...lots, renamed]).map(({ so }) => so)).toEqual(['3.6B'])
  // A leading "l" is dropped as short for "lô", which leaves just the 7.
  expect(findLots('l 7', lots)[0]!.info).toBe('⚠ Chưa có ranh trên bản đồ · chưa có toạ độ [SV-7-2010]')
})

test('a lot whose code was corrected is found under its new one where the map still has the former', () => {
  const corners = [106.7, 106.71, 106.72, 106.7].map((lng, at) => [lng, at % 2 ? 11.31 : 11.3])
  const geometry = { type: 'Polygon' as const, coordinates: [corners] }
  const feature: GardenFeature = {
    type: 'Feature',
    geometry,
    properties: { MALO: 'VA-9.1-2010', DOI: 'VA', TENLO: '9.1' },
  }
  // `addCatalogLots` and `searchLots` are given no map here, so it has to be in place before
  // either is called.
  page.geoJsonData = { type: 'FeatureCollection', features: [feature] }
  const row = { id: 'a', idvc_danhmuc_lo: 'VA-9.2-2011', ten_lo: '9.2', maCu: ['VA-9.1-2010'] }
  // The former code in `maCu` ties the row to the outline on the map, so it does not count as an
  // additional lot.
  expect(addCatalogLots([row])).toBe(0)
  for (const query of ['va 9.2', 'VA9.22011'])
    expect(searchLots(query).map(({ f, so }) => [f, so])).toEqual([[feature, '9.2']])
  expect(searchLots('va 9.1')[0]).toMatchObject({ f: feature, so: '9.1' }) // as the map shows it
  // The page object outlives this test, and later ones must not meet its map.
  page.geoJsonData = undefined
})

test('typed texts are mended, and split into start and destination', () => {
  // "đôội" stays as it is because its second vowel carries a tone mark and the pairs to mend are
  // plain ones such as "oô". "Lo" has no blank after it and is caught by the rule for a text that
  // is nothing else.
  expect(['lo 12', 'lô lô 12', 'đôội', 'Lo'].map(normalizeVietnamese)).toEqual(['lô 12', 'lô 12', 'đôội', 'lô'])
  expect(splitFromTo('từ đội Veloa đến nhà máy')).toEqual(['đội Veloa', 'nhà máy'])
  expect(splitFromTo('đến nhà máy')).toBeUndefined()
  expect(searchKey('Đội-SX 10A')).toBe('doi sx 10 a')
  const now = 1e12
  // 30 seconds are 0 whole minutes, 59 minutes stay below the hour, and 25 hours round down to one
  // day.
  expect([30, 59 * 60, 25 * 3600].map((seconds) => formatTimeAgo(now - seconds * 1000, now))).toEqual([
    'Vừa xong',
    '59 phút trước',
    '1 ngày trước',
  ])
})

const place = (id: string, ten: string, team: string, diem: object[] = [{ lat: 11, lng: 106 }]) =>
  pointEntries(id, { ten, diem } as Parameters<typeof pointEntries>[1], team)

test('reception points are named by number and team, and found by them', () => {
  const three = place('P', 'Tổ SX 3', 'VA', [
    { lat: 11, lng: 106 },
    { lat: 25, lng: 106 },
    { lat: '11.1', lng: 106, ten: 'Cổng' },
  ])
  // The point at latitude 25 is left out, yet the ids keep the positions of the original list, so
  // the third stays `P#2`. Its latitude given as text is accepted.
  expect(three.map(({ id }) => id)).toEqual(['P#0', 'P#2'])
  expect(three.map(placeTitle)).toEqual(['Điểm tiếp nhận 3 · Veloa – điểm 1', 'Điểm tiếp nhận 3 · Veloa – Cổng'])
  const points = [
    ...place('A', 'Tổ 12', 'VA'),
    ...place('B', 'Tổ sx 12', 'QB'),
    ...place('C', 'Tổ 120', 'VA'),
    ...place('D', 'Kho', 'TR'),
  ]
  const ids = (query: string, added = false) => findPoints(query, points, added).map(({ dg }) => dg!.idbophan)
  // Numbers are compared whole: 12 does not find the point with 120.
  expect(ids('to 12')).toEqual(['A', 'B'])
  expect(ids('điểm tiếp nhận 12 Quenby')).toEqual(['B'])
  expect(ids('tổ 120 Quenby')).toEqual(['C']) // that team has none: the number decides
  expect(ids('tổ nào đó xyz', true)).toEqual([])
  // A request that names neither number nor team leaves all four points in.
  expect(ids('điểm giao mủ gần nhất')).toHaveLength(4)
})

test('sites are found by their names; "nhà máy" means factories, the nearest first', () => {
  const site = (id: string, loai: Site['loai'], ten: string, lat: number) => ({ id, loai, ten, lat, lng: 106 }) as Site
  const sites = [
    site('congty', 'congty', 'Trụ sở Công ty', 11),
    site('nm:A1', 'nhamay', 'Nhà máy Mơ', 11.5),
    site('nm:A2', 'nhamay', 'Nhà máy Lim', 11.2),
    site('nm:A3', 'nhamay', 'Nhà máy Ly Tâm Mơ', 11.9),
    site('dv:1', 'doi', 'Đội sản xuất Veloa', 11.1),
  ]
  const ids = (query: string, from?: [number, number]) => findSites(query, sites, from).map(({ ts }) => ts!.id)
  // From latitude 11 the distances grow in the order 11.2, 11.5, 11.9; without a position, as in
  // the next check, the order of the list stays.
  expect(ids('nhà máy', [11, 106])).toEqual(['nm:A2', 'nm:A1', 'nm:A3'])
  expect(ids('nha may')).toEqual(['nm:A1', 'nm:A2', 'nm:A3'])
  expect(ids('đến nhà máy Mơ', [12, 106])).toEqual(['nm:A1']) // the other one is nearer
  // "trụ sở" also occurs in the company's name, but the team named in the query decides.
  expect(ids('trụ sở đội Veloa')).toEqual(['dv:1'])
  // The position is that of the Veloa team, and still only the company is found.
  expect(['trụ sở công ty', 'Văn phòng công ty'].map((query) => ids(query, [11.1, 106]))).toEqual([
    ['congty'],
    ['congty'],
  ])
})

test('a lot with the same digits in another order is not the one that was said', () => {
  // Hides the builder of the same name above; `hasSaidNumbers` gets by with the number and the
  // code.
  const lot = { so: '10.3', malo: 'TR-10.3-1999' }
  // The team may come last and part of the number is enough, but 3 before 10 contradicts 10.3.
  expect(['10 3 tr', 'tr 10 3 1999', 'tr 10', '3 10 tr'].map((said) => hasSaidNumbers(said, lot))).toEqual([
    true,
    true,
    true,
    false,
  ])
})
