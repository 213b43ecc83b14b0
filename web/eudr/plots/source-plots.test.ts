import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { filingProblems } from '#eudr/dds/core/statement'
import { EudrPlots } from './plots'
import { sourcePlots } from './source-plots'
import { EudrToll } from '#eudr/toll/toll'

const outline = (lng: number) => ({
  type: 'Polygon',
  coordinates: [[[lng, 11], [lng + 0.01, 11], [lng, 11.01], [lng, 11]]], // prettier-ignore
})
const map = (features: [code: string, lng: number][]) =>
  features.map(([MALO, lng]) => ({ type: 'Feature', properties: { MALO, Malo: MALO }, geometry: outline(lng) }))

test("a partner's goods come from its own plots, whatever others call theirs", async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const data = JSON.stringify({ type: 'FeatureCollection', features: map([['A-1', 1], ['A-2', 2], ['A-2', 3]]) }) // prettier-ignore
  // The page keeps a partner's plots: no other test may have partners of these names.
  await withBackend({
    'app_settings/gardenGeoJson': { data },
    'cansanluong_lo/E-1': { idvc_danhmuc_lo: 'E-1' },
    'eudrTollPartners/goods1': { name: 'Một' },
    'eudrTollPartners/goods2': { name: 'Hai' },
    'app_settings/eudrTollGeo_goods1': { geojson: JSON.stringify(map([['A-1', 11], ['B-1', 12]])) }, // prettier-ignore
    'app_settings/eudrTollGeo_goods2': { geojson: JSON.stringify(map([['B-1', 22], ['C-1', 23], ['E-1', 24]])) }, // prettier-ignore
  })
  await EudrPlots.ensureLoaded(true)
  await EudrToll.load()
  const goods = { plotCodes: ['A-1', 'A-2', 'B-1', 'C-1', 'D-1'], tollPartnerId: 'goods1' }
  const find = await sourcePlots(goods)
  const places = goods.plotCodes.map((code) =>
    find(code)?.outlines.map(({ coordinates }) => (coordinates as number[][][])[0]![0]![0]),
  )
  expect(places).toEqual([[11], [2, 3], [12], [23], undefined])

  // Nobody else places a lot of the company that its own map lacks.
  const company = await sourcePlots({ plotCodes: ['C-1', 'E-1'] })
  expect(['C-1', 'E-1'].map((code) => company(code)?.outlines.length)).toEqual([1, undefined])

  // Unread plots must not count as plots that nobody can locate.
  vi.spyOn(EudrPlots, 'tollPlotsFor').mockRejectedValue(new Error('offline'))
  await expect(sourcePlots({ plotCodes: ['C-1'] })).rejects.toThrow('Chưa đọc được lô vườn của Hai, Một')
})

test('what speaks against filing is named', () => {
  const statement = { missingPlots: ['x', 'y'], riskStats: { non_compliant: 1 } }
  expect(filingProblems(statement)).toEqual([
    '2 lô KHÔNG truy được tọa độ',
    'chưa đủ tọa độ địa lý của lô nguồn (Điều 9)',
    '1 lô KHÔNG tuân thủ EUDR',
  ])
  expect(filingProblems({ checklist: { geoLocation: true } })).toEqual([])
})
