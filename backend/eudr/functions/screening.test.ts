import { expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { shapesOf } from '#eudr/plots/core/screening'
import { type GardenMap, mapDocuments, mapFeature } from '#records/garden-map'
import type { ScreeningDocument } from '#records/screening'
import { fetchFunction } from '#utils/server/functions'

const field = (lng: number) => {
  const ring = [0, 1, 2, 0].map((corner) => [lng + corner / 1000, 11 + (corner % 2) / 1000])
  return { type: 'Polygon' as const, coordinates: [ring] }
}
const ask = async (query: string) => {
  const response = await fetchFunction(`whispCheck?${query}`, { method: 'POST' })
  return { status: response.status, ...((await response.json()) as object) }
}
const partner = { userType: 'partner', partnerId: 'p1' }
const features = [
  { type: 'Feature', properties: null, geometry: field(106) },
  { type: 'Feature', properties: null, geometry: null },
]
const records = {
  'eudrTollPartners/p1': { name: 'Một' },
  'eudrTollPartners/p2': { name: 'Hai' },
  'app_settings/eudrTollGeo_p1': { geojson: JSON.stringify(features) },
}

test('verdicts are kept with the outlines that they are about; a partner has its own plots screened alone', async () => {
  const { documents } = await withBackend(records, { as: { uid: 'partner', claims: partner } })
  const summary = { total: 1, skipped: 1 }
  expect(await ask('partnerId=p1')).toMatchObject({ status: 200, summary })
  const shape = shapesOf([{ id: 'GC-001', geometry: field(106) }]).get('GC-001')
  expect(documents.get('app_settings/eudrTollWhisp_p1')).toMatchObject({ summary, results: { 'GC-001': { shape } } })
  expect([await ask('partnerId=p2'), await ask('scope=company')]).toMatchObject([{ status: 403 }, { status: 403 }])
  documents.update('eudrTollPartners/p1', { deletedAt: new Date() })
  expect(await ask('partnerId=p1')).toMatchObject({ status: 403, error: expect.stringContaining('đã ngừng gia công') })
})

test('the whole garden is screened; a failure of the service is told with its cause and changes nothing', async () => {
  const lot = { name: '1', team: 'VA', farm: '', area: 2, year: 2010, outline: field(107) }
  const map: GardenMap = { type: 'FeatureCollection', features: [mapFeature({ ...lot, code: 'VA-1-2010' })] }
  const { document } = mapDocuments(map, new Date())
  const { documents } = await withBackend({ 'app_settings/gardenGeoJson': document })
  expect(await ask('scope=company')).toMatchObject({ summary: { total: 1 } })
  const before = documents.get<ScreeningDocument>('app_settings/eudrWhisp')
  expect(Object.keys(before!.results!)).toEqual(['VA-1-2010'])

  vi.spyOn(console, 'error').mockImplementation(() => {})
  documents.set('appConfig/whispThu', { fail: 'Hết hạn mức' })
  expect(await ask('scope=company')).toMatchObject({ status: 502, detail: 'Hết hạn mức' })
  vi.stubEnv('WHISP_ADDRESS', 'data:application/json,{}')
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await ask('scope=company')).toMatchObject({ status: 502, detail: 'Whisp không trả kết quả cho lô nào.' })
  expect(documents.get('app_settings/eudrWhisp')).toEqual(before)
})
