/*
 * Pins down the rules for finding a garden lot near a position, for matching a farm to a
 * department, and for wording names and ages. Small square lots made by a helper go through
 * searchable once, and the lot cases share the result. The age cases hand in a fixed moment
 * instead of reading the clock.
 */
import { expect, test } from 'vitest'
import type { GardenFeature } from '#records/garden-map'
import { formatTimeAgo, getShortName, getTimeAgo, isOlder } from './ages'
import { distanceToFarm, extractKeyName, matchNongTruong, nearestLot, searchable } from './lots'

/** A square lot with this south-west corner, in thousandths of a degree around 11/106. */
function lot(name: string, farm: string, south: number, west: number, size = 10): GardenFeature {
  // Walks south-west, south-east, north-east, north-west and back to the start, since a GeoJSON
  // ring must close. Longitude comes first in each pair.
  const corners = [0, 1, 2, 3, 0].map((at) => [
    106 + (west + (at === 1 || at === 2 ? size : 0)) / 1000,
    11 + (south + (at > 1 ? size : 0)) / 1000,
  ])
  return {
    type: 'Feature',
    geometry: { type: 'Polygon', coordinates: [corners] },
    properties: { MALO: name, Nongtruong: farm },
  }
}
/**
 * A1 spans longitude 106.000 to 106.040 and A2 106.041 to 106.043, which leaves a narrow gap. The
 * last feature has neither shape nor name and must not break the preparation.
 */
const lots = searchable([
  lot('A1', 'Veloa', 0, 0, 40),
  lot('A2', 'Veloa', 0, 41, 2),
  lot('B1', 'Sarvel', 100, 100),
  { type: 'Feature', geometry: null, properties: null },
])

test('the lot around a position goes before a nearer centre', () => {
  // A2's centre at 106.042 is nearer than A1's at 106.020, yet A1 wins because the point lies
  // within it.
  expect(nearestLot(lots, { lat: 11.001, lng: 106.039 })).toMatchObject({ name: 'A1', isInside: true })
  expect(nearestLot(lots, { lat: 11.001, lng: 106.0405 })).toMatchObject({ name: 'A2', isInside: false })
  // Here the point lies in A1, but the department narrows the search to its own farm. A department
  // without a farm, as in the next case, searches all lots.
  expect(nearestLot(lots, { lat: 11.001, lng: 106.001 }, 'Đội sản xuất Sarvel')).toMatchObject({ malo: 'B1' })
  expect(nearestLot(lots, { lat: 11.1, lng: 106.1 }, 'Phòng Kế toán')).toMatchObject({ malo: 'B1' })
  expect(nearestLot(lots, { lat: 0, lng: 106 })).toBeNull()
  expect(distanceToFarm(lots, { lat: 11, lng: 106 }, 'Phòng Kế toán')).toBeNull()
})

// An empty farm must match nothing, though an empty text is contained in every text.
test.each([
  ['Veloa', 'Đội sản xuất VELOA', true],
  ['VA', 'Đội sx Veloa', true],
  ['Nông trường Veloa', 'Đội sản xuất Veloa', true],
  ['Veloa', 'Đội sản xuất Sarvel', false],
  ['Veloa', 'Phòng', false],
  ['', 'Veloa', false],
])('%s is of %s: %s', (farm, department, same) => expect(matchNongTruong(farm, department)).toBe(same))

test('names and ages in words', () => {
  expect(['Ban Giám đốc', 'Tổ 1', 'Đội sản xuất X'].map(extractKeyName)).toEqual(['giám đốc', 'tổ 1', 'x'])
  expect(['Nguyễn Văn An', 'Lê An', 'An', ''].map(getShortName)).toEqual(['V.An', 'An', 'An', '?'])
  const now = Date.parse('2026-12-23T08:00:00Z')
  const minutes = (count: number) => new Date(now - count * 60_000)
  // Units round down: 47 hours are still one day.
  expect([0, 59, 60, 47 * 60].map((count) => getTimeAgo(minutes(count), now))).toEqual([
    'vừa xong',
    '59 phút trước',
    '1 giờ trước',
    '1 ngày trước',
  ])
  // 2000 minutes earlier is 22:40 UTC on the 21st, so the expected 22nd is the local day at UTC+7.
  expect(formatTimeAgo(minutes(2000), now)).toBe('22/12/2026')
  // Exactly at the limit is not yet older. The next case shows that the background flag makes even
  // four minutes count as older.
  expect([5, 5.02].map((count) => isOlder(minutes(count), 5, false, now))).toEqual([false, true])
  expect(isOlder(minutes(4), 5, true, now)).toBe(true)
})
