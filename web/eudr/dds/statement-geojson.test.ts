import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { EudrSettings } from '#eudr/settings'
import { EudrToll } from '#eudr/toll/toll'
import type { Statement } from '#records/statements'
import * as files from '#utils/papers/save-file'
import { exportGeoJSON } from './statement-geojson'
import { statementBook } from './statement-store'

const outline = (lng: number) => ({
  type: 'Polygon',
  coordinates: [[[lng, 11], [lng + 0.01, 11], [lng, 11.01], [lng, 11]]], // prettier-ignore
})
const plot = (MALO: string, lng: number) => ({
  type: 'Feature',
  properties: { MALO, Malo: MALO, DOI: 'VA' },
  geometry: outline(lng),
})

test('in a delivery of several owners each plot is declared in the country where it lies', async () => {
  const { documents } = await withBackend({
    'app_settings/gardenGeoJson': {
      data: JSON.stringify({ type: 'FeatureCollection', features: [plot('VA-1', 106)] }),
    },
    'app_settings/eudrSettings': { country: 'Việt Nam' },
    'eudrTollPartners/lao': { name: 'Một', country: 'Lào' },
    'app_settings/eudrTollGeo_lao': { geojson: JSON.stringify([plot('L-1', 105)]) },
    'eudrFinishedLots/own': { code: '7', totalBales: 1, declaredSource: { plotCodes: ['VA-1'] } },
    'eudrFinishedLots/his': { code: '8', totalBales: 1, tollPartnerId: 'lao', declaredSource: { plotCodes: ['L-1'] } },
    'eudrContainers/c': { containerCode: 'C', lotIds: ['his', 'own'], diId: 'i', tollPartnerId: 'lao' },
    'eudrDeliveryInstructions/i': { tollPartnerId: 'lao' },
    'eudrDDS/d': { status: 'draft', diId: 'i', tollPartnerId: 'lao', plotCodes: ['L-1', 'VA-1'] },
  })
  documents.update('eudrDDS/d', { status: 'submitted' })
  expect(documents.get<Statement>('eudrDDS/d')?.prodCountry).toBe('Lào, Việt Nam')

  const save = vi.spyOn(files, 'saveFile').mockImplementation(() => {})
  await Promise.all([statementBook.refresh(), EudrToll.load(), EudrSettings.load()]) // an earlier file had others
  await exportGeoJSON('d')
  const { features } = JSON.parse(save.mock.calls[0]![1] as string) as { features: { properties: object }[] }
  expect(features.map(({ properties }) => properties)).toMatchObject([
    { ProductionPlace: 'L-1', ProducerCountry: 'LA' },
    { ProductionPlace: 'VA-1', ProducerCountry: 'VN' },
  ])
})
