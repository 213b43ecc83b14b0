/*
 * Runs `startNavigation` against stubbed answers and reads the outcome mostly from the shared
 * `page` object instead of from rendered cards. Each test sets a position and a destination first,
 * because the search stops with a toast when either is absent. The destinations carry
 * `_navTarget`, so no lot entrance is looked up. The stubbed `requestAnimationFrame` never runs
 * its callback, which keeps the camera step out of the tests.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { page } from '#danduong/page'
import { routeAlong } from '#danduong/routing/from-line'
import type { LngLat } from '#danduong/routing/route'
import { showNavigationPanel } from '#danduong/search/destination'
import { ROAD_REPORTS } from '#records/road-reports'
import { modules } from '#utils/modules'
import { startNavigation } from './options'

// `page` outlives a single test, so a position or destination left in it would reach the next one.
afterEach(() => void Object.assign(page, { currentPosition: undefined, selectedLot: undefined, navPanelOpen: false }))

test('whoever chooses another destination is not led to the one before', async () => {
  document.body.innerHTML = '<div id="toast"></div>'
  const [start, end]: LngLat[] = [
    [106.78, 11.21],
    [106.78, 11.22],
  ]
  const routes = [routeAlong([start!, end!], 'osm')]
  vi.stubGlobal('fetch', async () => new Response(JSON.stringify({ routes })))
  vi.stubGlobal('requestAnimationFrame', () => 0)
  page.currentPosition = { longitude: start![0], latitude: start![1], accuracy: 5, heading: null }
  // `center` is latitude first and `_navTarget` longitude first; both name the same point.
  page.selectedLot = { name: 'VA-1', center: [11.22, 106.78], lotId: 'VA1', _navTarget: end }
  await startNavigation()
  expect([page.optionsOpen, page.routeAlternatives.length]).toEqual([true, 1])
  showNavigationPanel('VA-2', 'Veloa', [11.25, 106.7])
  expect([page.optionsOpen, page.routeAlternatives, page.selectedLot.name]).toEqual([false, [], 'VA-2'])
})

test('who sees bars where nothing passes is offered the roads of the device at once, and better ones when they come', async () => {
  document.body.innerHTML = '<div id="toast"></div>'
  const line: LngLat[] = [11.21, 11.214, 11.217, 11.22].map((lat) => [106.78, lat])
  // Three edges join the four nodes in a row: 0 to 1, 1 to 2, 2 to 3.
  const edges = [0, 1, 2].map((from) => [from, from + 1, 400, []])
  // The promise constructor runs at once, so `answer` is set before the search starts.
  const late = { answer: undefined as ((found: Response) => void) | undefined }
  const found = new Promise<Response>((done) => (late.answer = done))
  vi.stubGlobal('fetch', (address: string) =>
    address.includes('roads-graph') ? Promise.resolve(new Response(JSON.stringify({ nodes: line, edges }))) : found,
  )
  vi.stubGlobal('requestAnimationFrame', () => 0)
  page.currentPosition = { longitude: 106.78, latitude: 11.21, accuracy: 5, heading: null }
  page.selectedLot = { name: 'VA-1', center: [11.22, 106.78], lotId: 'VA1', _navTarget: line[3] }
  // Not awaited yet: the search cannot end before `late.answer` is called further down.
  const asked = startNavigation()
  // The device's own route appears only after `DIRECTIONS_WAIT`, hence the longer limit of 3000
  // ms.
  await vi.waitFor(() => expect(page.routeAlternatives).toMatchObject([{ offlineKind: 'osm' }]), 3000)
  const { offlineKind: _, ...better } = routeAlong([line[0]!, line[3]!], 'osm')
  late.answer!(new Response(JSON.stringify({ routes: [better, better] })))
  await asked
  expect(page.routeAlternatives).toEqual([better, better])
})

test('whoever looks for a way is told of a road that colleagues reported closed since the page was opened', async () => {
  document.body.innerHTML = '<div id="toast"></div>'
  await import('#danduong/functions/road-reports')
  // The report lies 0.0001 degrees of longitude, about 11 metres, beside the road at 106.78, and
  // its age of one hour gives the expected words.
  const closed = {
    kind: 'chan',
    note: '',
    lat: 11.215,
    lng: 106.7801,
    at: new Date(Date.now() - 3_600_000).toISOString(),
    by: 'mai',
    byName: 'Mai',
  }
  const backend = await withBackend({}, { as: { uid: 'lan', role: 'user' } })
  onTestFinished(() => void (page.currentUser = null))
  page.currentUser = { id: 'lan', name: 'Lan' }
  page.currentPosition = { longitude: 106.78, latitude: 11.21, accuracy: 5, heading: null }
  page.selectedLot = { name: 'VA-1', center: [11.22, 106.78], lotId: 'VA1', _navTarget: [106.78, 11.22] }
  backend.documents.set(`${ROAD_REPORTS}/a`, closed)
  vi.stubGlobal('requestAnimationFrame', () => 0)
  const asked = startNavigation()
  // Builds a straight north-south line at the given longitude. At 106.79 it runs about a kilometre
  // from the report, so nothing may be told there.
  const on = (lng: number) => modules.troublesOn!([11.21, 11.22].map((lat): LngLat => [lng, lat]))
  await vi.waitFor(() => expect(on(106.78)).toEqual(['⛔ Đường bị chặn · 1 giờ trước']))
  expect(on(106.79)).toEqual([])
  await asked
})
