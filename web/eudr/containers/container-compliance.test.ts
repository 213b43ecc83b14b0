/*
 * Runs the verdicts on finished lots against a backend in memory, from stored plots and lots to
 * the answer whether a lot may go. Each test loads plots and lots, lets readSources fetch and
 * judge, then changes the stored documents and expects the kept verdicts to follow once the page
 * has read them again.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { EudrPlots } from '#eudr/plots/plots'
import { lotBook, lots } from '#eudr/lots/lot-store'
import { FINISHED_LOTS } from '#records/finished-lots'
import { shapesOf } from '#eudr/plots/core/screening'
import { EudrToll } from '#eudr/toll/toll'
import { lotCompliance, readScreeningAnew, readSources } from './container-compliance'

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
  await Promise.all([EudrPlots.ensureLoaded(true), lotBook.refresh()])
  const search = vi.spyOn(EudrPlots, 'findPlot')
  const missing = () => lots.reduce((sum, lot) => sum + lotCompliance(lot).missing, 0)
  await readSources(lots)
  // K-91 is not on the map yet, so each of the 50 lots misses one plot.
  expect(missing()).toBe(50)
  // The lots name 100 codes in all, but places are kept by partner and code, so the searches do
  // not grow with the lots.
  expect(search.mock.calls.length).toBeLessThan(10)

  backend.documents.update(`${FINISHED_LOTS}/lot0`, from('K-90'))
  await lotBook.refresh()
  // lot0 now names K-90 alone: its codes differ from those its verdict was kept for, so it is
  // judged again.
  expect(missing()).toBe(49)
  const data = JSON.stringify({ type: 'FeatureCollection', features: [plot('K-90', 106), plot('K-91', 107)] })
  backend.documents.update('app_settings/gardenGeoJson', { data })
  await EudrPlots.ensureLoaded(true)
  expect(missing()).toBe(0)
})

test("a partner's lots go into a container as soon as its plots are screened, by whomever", async () => {
  const own = plot('S-1', 106)
  const shape = shapesOf([{ id: 'S-1', geometry: own.geometry as never }]).get('S-1')!
  const backend = await withBackend({
    'eudrTollPartners/screened': { name: 'Một' },
    'app_settings/eudrTollGeo_screened': { geojson: JSON.stringify([own]) },
    [`${FINISHED_LOTS}/his`]: { tollPartnerId: 'screened', declaredSource: { plotCodes: ['S-1'] } },
  })
  await Promise.all([EudrPlots.ensureLoaded(true), EudrToll.load(), lotBook.refresh()])
  await readSources(lots)
  expect(lots.map((lot) => lotCompliance(lot).ok)).toEqual([false])
  backend.documents.set('app_settings/eudrTollWhisp_screened', {
    results: { 'S-1': { risk: 'low', shape } },
    summary: { checkedAt: '2026-12-26T05:00:00Z' },
  })
  // Asks only for partners of lots whose verdict is not ok, here the one just refused.
  await readScreeningAnew(lots)
  // The partner's garden is not the one shown, so its plots are fetched again even though they
  // were found before, and the lots are judged by the new places.
  await readSources(lots)
  expect(lots.map((lot) => lotCompliance(lot).ok)).toEqual([true])
})
