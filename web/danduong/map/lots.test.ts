/*
 * Checks how names, keys, the farm filter, alerts and map tiles are derived from the properties of
 * a lot, with small lots made by hand. The alert and tile tests go through the shared page object,
 * which they set before the call and reset at their end.
 */
import { expect, test } from 'vitest'
import type { GardenFeature } from '#records/garden-map'
import { page } from '#danduong/page'
import { teamTiles } from '#danduong/offline/areas'
import { alertsByLot, alertTypesOf, takeCorrectedCodes } from './alerts'
import { getLotId, getLotName, passesFarm } from './lots'

const lot = (properties: Record<string, unknown>): GardenFeature => ({ type: 'Feature', geometry: null, properties })

test('names and keys of lots, whichever way their map writes them', () => {
  // "VA-5HK-" gives the letters VA and so "VA-112"; "sv" is raised to capitals and the number 7
  // becomes text; without TENLO the code itself is the name.
  const names = [{ DOI: 'VA-5HK-', TENLO: '112', MALO: 'VA-112-2010' }, { DOI: 'sv', TENLO: 7 }, { MALO: 'QB1.1' }]
  expect(names.map(lot).map(getLotName)).toEqual(['VA-112', 'SV-7', 'QB1.1'])
  // The key comes from the code, not from the name: VA-112-2010 without its dashes.
  expect(getLotId(lot(names[0]!))).toBe('VA1122010')
})

test('the farm filter knows farms and the letters of lot names', () => {
  const veloa = lot({ DOI: 'VA', TENLO: '3', Nongtruong: 'Veloa' })
  const cases: [string, boolean][] = [
    ['', true],
    ['veloa', true],
    [' VA ', true],
    ['Sarvel', false],
  ]
  for (const [filter, passes] of cases) expect(passesFarm(veloa, filter), filter).toBe(passes)
  // The farm is '' here, and every text includes the empty one, so such a lot passes whatever is
  // asked for.
  expect(passesFarm(lot({ TENLO: '3' }), 'Sarvel')).toBe(true) // nobody knows whose it is
})

test('each kind of alert once for a lot, under the key that the map has too', () => {
  const alerts = [
    { id: 'a', lotId: 'VA1122010', lotName: '112', alertType: 'benh', alertTypes: ['benh', 'chay'] },
    { id: 'b', lotId: 'VA-112-2010', alertTypes: ['ngap'] },
    { id: 'c', alertType: 'benh' },
  ]
  // Both spellings of the code fall under one key, "benh" stays single though given twice, and
  // alert c is left out because it names no lot.
  expect(alertsByLot(alerts)).toEqual({
    VA1122010: { alertTypes: ['benh', 'chay', 'ngap'], docIds: ['a', 'b'], lotName: '112' },
  })
})

test('an alert of a lot whose code was corrected is shown where the map still has the former code', () => {
  page.lotAlerts = alertsByLot([{ id: 'a', lotId: 'VA1122011', alertType: 'chay' }])
  const former = lot({ MALO: 'VA-112-2010', DOI: 'VA', TENLO: '112' })
  // No correction is known yet, so neither the former code nor the name VA-112 leads to the alert
  // under VA1122011.
  expect(alertTypesOf(former)).toEqual([])
  takeCorrectedCodes([{ idvc_danhmuc_lo: 'VA1122011', maCu: ['VA1122010'] }])
  expect(alertTypesOf(former)).toEqual(['chay'])
  page.lotAlerts = {}
})

test('the map tiles around the lots of a team', () => {
  const ring = [
    [106.78, 11.21],
    [106.781, 11.21],
    [106.781, 11.211],
    [106.78, 11.21],
  ]
  const geometry = { type: 'Polygon' as const, coordinates: [ring] }
  // The second lot has no outline: it must add no tiles and cause no error.
  page.geoJsonData = { type: 'FeatureCollection', features: [{ ...lot({ DOI: 'VA' }), geometry }, lot({ DOI: 'VA' })] }
  const tiles = teamTiles('VA')
  // Written zoom/x/y. For x at zoom 12: (106.78 + 180) / 360 × 4096 ≈ 3262.9, so column 3262.
  expect(tiles).toContain('12/3262/1919')
  expect(tiles.length).toBeLessThan(20)
  expect(teamTiles('SV')).toEqual([])
  page.geoJsonData = undefined
})
