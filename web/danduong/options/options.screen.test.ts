import { afterEach, expect, test, vi } from 'vitest'
import { page } from '#danduong/page'
import { _routeFromCoords } from '#danduong/routing/from-line'
import type { LngLat } from '#danduong/routing/route'
import { showNavigationPanel } from '#danduong/search/destination'
import { startNavigation } from './options'

afterEach(() => void Object.assign(page, { currentPosition: undefined, selectedLot: undefined, navPanelOpen: false }))

test('whoever chooses another destination is not led to the one before', async () => {
  document.body.innerHTML = '<div id="toast"></div>'
  const [start, end]: LngLat[] = [
    [106.78, 11.21],
    [106.78, 11.22],
  ]
  const routes = [_routeFromCoords([start!, end!], 'osm')]
  vi.stubGlobal('fetch', async () => new Response(JSON.stringify({ routes })))
  vi.stubGlobal('requestAnimationFrame', () => 0)
  page.currentPosition = { longitude: start![0], latitude: start![1], accuracy: 5, heading: null }
  page.selectedLot = { name: 'VA-1', center: [11.22, 106.78], lotId: 'VA1', _navTarget: end }
  await startNavigation()
  expect([page.optionsOpen, page.routeAlternatives.length]).toEqual([true, 1])
  showNavigationPanel('VA-2', 'Veloa', [11.25, 106.7])
  expect([page.optionsOpen, page.routeAlternatives, page.selectedLot.name]).toEqual([false, [], 'VA-2'])
})
