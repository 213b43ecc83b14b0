import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { closeLayer } from '#components/back-button'
import { drawNow } from '#components/screens'
import { watchBack } from '#danduong/back'
import { page } from '#danduong/page'
import { fixes, takeFix } from '#danduong/position/position'
import { _routeFromCoords } from '#danduong/routing/offline'
import type { LngLat } from '#danduong/routing/route'
import { onChanged } from '#utils/news'
import { cancelNavigation, enterGuidance, recalculateRoute, tripOf } from './guidance'

const line: LngLat[] = [
  [106.78, 11.21],
  [106.78, 11.22],
  [106.79, 11.22],
]
const fix = ([longitude, latitude]: LngLat, accuracy = 8) =>
  takeFix({
    coords: { longitude, latitude, accuracy, heading: null, speed: 8 } as GeolocationCoordinates,
    timestamp: Date.now(),
  })

beforeEach(() => {
  document.body.innerHTML = '<div id="toast"></div>'
  page.selectedLot = { name: 'VA-1', center: [11.22, 106.79] }
  fix(line[0]!)
  enterGuidance(tripOf(_routeFromCoords(line, 'osm')))
})
afterEach(() => {
  cancelNavigation()
  page.currentPosition = undefined
})

test('a drive is recorded and ends at the lot, which keeps its track', () => {
  expect(fixes.length).toBeGreaterThan(0)
  const saved = vi.fn(() => page.recordedRoutePoints.length)
  onTestFinished(onChanged('arrived', saved))
  fix(line[1]!)
  fix([106.785, 11.23], 400) // of a radio mast: no colleague shall follow it
  fix(line[2]!, 400) // nor has anybody arrived by it
  expect([page.isNavigating, page.currentStepIndex]).toEqual([true, 2])
  fix(line[2]!)
  expect(saved.mock.results.map(({ value }) => value as number)).toEqual([3])
  expect([page.isNavigating, page.isRecordingRoute, page.selectedLot?.name]).toEqual([false, false, 'VA-1'])
})

test('Back asks before it ends guidance', async () => {
  watchBack()
  drawNow()
  const press = async (answer: string) => {
    expect(closeLayer()).toBe(true)
    await vi.waitFor(() => expect(document.body.textContent).toContain('Dừng dẫn đường?'))
    const buttons = [...document.querySelectorAll('button')]
    buttons.find(({ textContent }) => textContent.trim() === answer)!.click()
  }
  await press('Đi tiếp')
  expect(page.isNavigating).toBe(true)
  await vi.waitFor(() => expect(document.querySelector('[open]')).toBeNull())
  await press('Dừng')
  await vi.waitFor(() => expect(page.isNavigating).toBe(false))
  drawNow()
  expect(closeLayer(), 'the next one leaves the page').toBe(false)
})

test('a new route that comes after guidance has ended is dropped', async () => {
  let answer: (response: Response) => void = () => {}
  vi.stubGlobal('fetch', () => new Promise<Response>((done) => (answer = done)))
  const asked = recalculateRoute()
  cancelNavigation()
  answer(new Response(JSON.stringify({ routes: [_routeFromCoords(line, 'osm')] })))
  await asked
  expect([page.isNavigating, page.currentRouteSteps, page.fullRouteCoords]).toEqual([false, [], []])
})

test('a new route leads to the near edge of the lot: one arrives there, not at the entrance of the first route', async () => {
  const [west, east, south, north] = [106.77, 106.776, 11.2, 11.206]
  const ring = [
    [west, south],
    [east, south],
    [east, north],
    [west, north],
    [west, south],
  ]
  page.selectedLot = {
    name: 'VA-2',
    center: [11.203, 106.773],
    _feature: { type: 'Feature', properties: {}, geometry: { type: 'Polygon', coordinates: [ring] } },
    _smartDest: { coord: [west, south], type: 'entrance' },
  }
  const edge: LngLat = [east, north]
  const routes = [_routeFromCoords([line[0]!, [east, 11.21], edge], 'osm')]
  vi.stubGlobal('fetch', () => Promise.resolve(new Response(JSON.stringify({ routes }))))
  await recalculateRoute()
  fix([east, 11.209])
  expect(page.isNavigating).toBe(true)
  fix(edge)
  expect(page.isNavigating).toBe(false)
})
