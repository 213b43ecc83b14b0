/*
 * Drives the guidance through simulated positions, without a real receiver, server or voice.
 * Before each test a route is entered at its first point; fix() then advances a mocked clock and
 * hands over the next position, and the tests look at the page's state or at the sentences spoken.
 * Covered are arriving and recording, announcements with sparse or wrong positions, the Back
 * button, and new routes that come late or lead elsewhere. The clock is shared by all tests and
 * only moves forward.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { closeLayer } from '#components/page/back-button'
import { drawNow } from '#components/screens'
import { watchBack } from '#danduong/back'
import { METRES_PER_LNG, METRES_PER_LAT } from '#danduong/constants'
import { page } from '#danduong/page'
import { fixListeners, takeFix } from '#danduong/position/position'
import { routeAlong } from '#danduong/routing/offline'
import type { LngLat } from '#danduong/routing/route'
import { onChanged } from '#utils/news'
import { cancelNavigation, enterGuidance, recalculateRoute, tripOf } from './guidance'

/**
 * Longitude first: north, then east, each leg roughly 1.1 km. A lot's center is written the other
 * way round, latitude first.
 */
const line: LngLat[] = [
  [106.78, 11.21],
  [106.78, 11.22],
  [106.79, 11.22],
]
/** Of yesterday: a later test does not wait for sentences of its future. */
let clock = Date.now() - 86_400_000
/**
 * The time is moved before the position is handed over, so both carry the same moment. Fake timers
 * are not switched on: only Date is mocked, and setTimeout still runs in real time.
 */
const fix = ([longitude, latitude]: LngLat, accuracy = 8, seconds = 60) => {
  vi.setSystemTime((clock += seconds * 1000))
  takeFix({
    coords: { longitude, latitude, accuracy, heading: null, speed: 11 } as GeolocationCoordinates,
    timestamp: clock,
  })
}

beforeEach(() => {
  document.body.innerHTML = '<div id="toast"></div>'
  page.selectedLot = { name: 'VA-1', center: [11.22, 106.79] }
  // The position comes before enterGuidance, so that guidance starts with a known place.
  fix(line[0]!)
  enterGuidance(tripOf(routeAlong(line, 'osm')))
})
// Ends guidance that a test left running and clears the position, since the page object is shared
// between tests.
afterEach(() => {
  vi.useRealTimers()
  cancelNavigation()
  page.currentPosition = undefined
})

test('a drive is recorded and ends at the lot, which keeps its track', () => {
  expect(fixListeners.length).toBeGreaterThan(0)
  // Counts the recorded points at the very moment of the "arrived" news. Three precise places and
  // two with 400 m accuracy were given, so the expected 3 shows that the imprecise ones were left
  // out.
  const saved = vi.fn(() => page.recordedRoutePoints.length)
  onTestFinished(onChanged('arrived', saved))
  fix(line[1]!)
  fix([106.785, 11.23], 400) // of a radio mast: no colleague shall follow it
  fix(line[2]!, 400) // nor has anybody arrived by it
  // The imprecise position lies exactly on the destination, and still guidance goes on.
  expect([page.isNavigating, page.currentStepIndex]).toEqual([true, 2])
  fix(line[2]!)
  expect(saved.mock.results.map(({ value }) => value as number)).toEqual([3])
  expect([page.isNavigating, page.isRecordingRoute, page.selectedLot?.name]).toEqual([false, false, 'VA-1'])
})

test('with a position every 20 seconds each turn is heard in time, also after a wrong position and a dark screen', async () => {
  const said: string[] = []
  vi.stubGlobal('fetch', () => Promise.resolve(new Response('{}')))
  // Stands in for the browser's speech: an utterance keeps only its text, and speak() collects it
  // in said.
  vi.stubGlobal('SpeechSynthesisUtterance', function (this: { text: string }, text: string) {
    this.text = text
  })
  vi.stubGlobal('speechSynthesis', {
    cancel() {},
    getVoices: () => [],
    speak: ({ text }: { text: string }) => said.push(text),
  })
  // Turns metres east and north of the starting point into longitude and latitude, so the
  // distances below can be read directly.
  const at = (east: number, north: number): LngLat => [106.78 + east / METRES_PER_LNG, 11.21 + north / METRES_PER_LAT]
  // North 600 m, left 500 m, right 500 m, right 500 m, left 900 m.
  const way = [at(0, 0), at(0, 600), at(-500, 600), at(-500, 1100), at(0, 1100), at(0, 2000)]
  // The target is the end of the way; the lot's center lies kilometres further north and must not
  // decide the arrival.
  page.selectedLot = { name: 'VA-3', center: [11.3, 106.79], _navTarget: way.at(-1)! }
  enterGuidance(tripOf(routeAlong(way, 'osm')))
  const hear = async (place: LngLat, seconds = 20) => {
    // Emptied before each position, so every expectation sees only what that one position caused.
    // The short real pause below gives the sentence time to be spoken.
    said.length = 0
    fix(place, 8, seconds)
    await new Promise((done) => setTimeout(done, 5))
    return said.join()
  }
  expect(await hear(at(0, 10))).toBe('')
  expect(await hear(at(0, 230))).toBe('')
  expect(await hear(at(0, 450))).toBe('Còn 150 mét, rẽ trái')
  expect(await hear(at(-70, 600))).toBe('')
  expect(await hear(at(-500, 790))).toBe('') // wrong: 300 metres ahead, beyond the turn
  // 170 metres are left to the turn at 500, and the sentence says 150.
  expect(await hear(at(-330, 600))).toBe('Còn 150 mét, rẽ phải')
  // From the last place this is almost 600 metres in one second, so it must be neither announced
  // nor counted as progress, although it lies beside the route.
  expect(await hear(at(0, 1090), 1)).toBe('') // no truck is so fast
  expect(page.currentStepIndex).toBe(2)
  // Along the way about 1,970 metres in 151 seconds since the last believable position, some 13
  // m/s, so this leap is accepted and the steps in between are skipped.
  expect(await hear(at(0, 1900), 150)).toBe('Còn 100 mét, đến đích') // three turns later
})

test('Back asks before it ends guidance', async () => {
  watchBack()
  drawNow()
  const press = async (answer: string) => {
    // True means that the press was used up on the page, here by asking the question.
    expect(closeLayer()).toBe(true)
    await vi.waitFor(() => expect(document.body.textContent).toContain('Dừng dẫn đường?'))
    const buttons = [...document.querySelectorAll('button')]
    buttons.find(({ textContent }) => textContent.trim() === answer)!.click()
  }
  await press('Đi tiếp')
  expect(page.isNavigating).toBe(true)
  // The first question has to be gone before Back is pressed again, or the press would meet the
  // open dialog and not the guidance.
  await vi.waitFor(() => expect(document.querySelector('[open]')).toBeNull())
  await press('Dừng')
  await vi.waitFor(() => expect(page.isNavigating).toBe(false))
  drawNow()
  expect(closeLayer(), 'the next one leaves the page').toBe(false)
})

test('a new route that comes after guidance has ended is dropped', async () => {
  // Holds the server's reply back, so that the test itself decides when it comes: after guidance
  // has been cancelled.
  let answer: (response: Response) => void = () => {}
  vi.stubGlobal('fetch', () => new Promise<Response>((done) => (answer = done)))
  const asked = recalculateRoute()
  cancelNavigation()
  answer(new Response(JSON.stringify({ routes: [routeAlong(line, 'osm')] })))
  await asked
  // Steps and coordinates stay empty too; a late route must not bring the old trip back.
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
  // The first route's entrance is the south-west corner, while the new route ends at the
  // north-east one.
  page.selectedLot = {
    name: 'VA-2',
    center: [11.203, 106.773],
    _feature: { type: 'Feature', properties: {}, geometry: { type: 'Polygon', coordinates: [ring] } },
    _smartDest: { coord: [west, south], type: 'entrance' },
  }
  const edge: LngLat = [east, north]
  const routes = [routeAlong([line[0]!, [east, 11.21], edge], 'osm')]
  vi.stubGlobal('fetch', () => Promise.resolve(new Response(JSON.stringify({ routes }))))
  await recalculateRoute()
  // About 330 metres before the edge, so guidance must still be running. The next position is the
  // edge itself and ends it.
  fix([east, 11.209])
  expect(page.isNavigating).toBe(true)
  fix(edge)
  expect(page.isNavigating).toBe(false)
})
