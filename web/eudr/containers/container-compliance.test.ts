import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { EudrPlots } from '#eudr/plots/plots'
import { book, lots } from '#eudr/lots/lot-store'
import { FINISHED_LOTS } from '#records/finished-lots'
import { lotCompliance, readSources } from './container-compliance'

const plot = (MALO: string, at: number) => ({
  type: 'Feature',
  properties: { MALO, Malo: MALO },
  geometry: { type: 'Polygon', coordinates: [[[at, 11], [at + 0.01, 11], [at, 11.01], [at, 11]]] }, // prettier-ignore
})

test('many lots of the same plots look each up once; their verdicts follow the plots and what the lots say', async () => {
  const from = (...plotCodes: string[]) => ({ declaredSource: { plotCodes } })
  const backend = await withBackend({
    'app_settings/gardenGeoJson': {
      data: JSON.stringify({ type: 'FeatureCollection', features: [plot('K-90', 106)] }),
    },
    ...Object.fromEntries(Array.from({ length: 50 }, (_, at) => [`${FINISHED_LOTS}/lot${at}`, from('K-90', 'K-91')])),
  })
  await Promise.all([EudrPlots.ensureLoaded(true), book.refresh()])
  const search = vi.spyOn(EudrPlots, 'findPlot')
  const missing = () => lots.reduce((sum, lot) => sum + lotCompliance(lot).missing, 0)
  await readSources(lots)
  expect(missing()).toBe(50)
  expect(search.mock.calls.length).toBeLessThan(10)

  backend.documents.update(`${FINISHED_LOTS}/lot0`, from('K-90'))
  await book.refresh()
  expect(missing()).toBe(49)
  const data = JSON.stringify({ type: 'FeatureCollection', features: [plot('K-90', 106), plot('K-91', 107)] })
  backend.documents.update('app_settings/gardenGeoJson', { data })
  await EudrPlots.ensureLoaded(true)
  expect(missing()).toBe(0)
})
