/*
 * Compares small garden maps through mapChange, then saves several in a row and asks mapBefore for
 * the one to go back to. Every map starts with the same outline for each code, so a difference
 * comes only from the codes or from what a step alters.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { type GardenMap, mapFeature } from '#records/garden-map'
import { mapBefore, saveGardenMap } from '#utils/map/garden-map'
import { mapChange } from './core/map-change'

const outline = { type: 'Polygon' as const, coordinates: [[[106, 11], [106.1, 11], [106.1, 11.1], [106, 11]]] } // prettier-ignore
const map = (...codes: string[]): GardenMap => ({
  type: 'FeatureCollection',
  features: codes.map((code) =>
    mapFeature({ code, name: '1', team: 'VA', farm: 'Veloa', area: 1, year: 2010, outline }),
  ),
})

test('a new garden map says what it would lose, and the one before can be put back', async () => {
  // VA-1 stands twice as two pieces of one lot, so four features count as three lots.
  const [old, wrong] = [map('VA-1', 'VA-1', 'VA-2', 'VA-3'), map('VA-3', 'SV-1')]
  expect(mapChange(old, wrong)).toBe('3 lô → 2 lô, 2 lô mất tọa độ')
  expect(mapChange(wrong, map('VA-3', 'SV-1', 'SV-2'))).toBe('2 lô → 3 lô')
  const otherZone = map('VA-1', 'VA-1', 'VA-2', 'VA-3')
  // Half a degree of longitude at latitude 11 is about 54.6 km.
  const west = outline.coordinates[0]!.map(([lng, lat]) => [lng! - 0.5, lat!])
  for (const feature of otherZone.features.slice(2)) feature.geometry = { ...outline, coordinates: [west] }
  expect(mapChange(old, otherZone)).toBe('3 lô → 3 lô, 2 lô vẽ lại ranh (VA-2, VA-3), 2 lô dời chỗ, xa nhất 54,6 km')
  const renamed = map('VA-1', 'VA-2')
  // No lot code is read from this property, so each piece counts under its place in the list, as
  // "#0" and "#1".
  for (const feature of renamed.features) feature.properties = { MA_LO: 'VA-1' }
  expect(mapChange(map('VA-1'), renamed)).toContain('1 lô → 2 lô, 2 lô không có mã')
  await withBackend({})
  expect(await mapBefore()).toBeUndefined()
  for (const one of [old, wrong, map('VA-9')]) await saveGardenMap(one) // and a second wrong file at once
  expect((await mapBefore())!.map).toEqual(old)
})
