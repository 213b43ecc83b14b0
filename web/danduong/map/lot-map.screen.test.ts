/*
 * Runs loadGeoJson against a stubbed fetch and the browser's local storage, then reads what the
 * page shows from page.geoJsonData or from the toast. What one test leaves in the page and the
 * storage is cleared after it, since both outlive a test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from '#danduong/page'
import { MAP_COPY } from '#records/garden-map'
import { loadGeoJson } from './lot-map'

/**
 * The null ahead of the lot has to be dropped in parsing: shown() finds the name at features[0].
 */
const map = (name: string) =>
  JSON.stringify({
    type: 'FeatureCollection',
    features: [null, { type: 'Feature', geometry: null, properties: { TENLO: name } }],
  })
const shown = () => page.geoJsonData?.features[0]?.properties?.TENLO

beforeEach(() => {
  document.body.innerHTML = '<div id="toast"></div>'
  // Callbacks are dropped, so the road graph that take() schedules for three seconds later is not
  // loaded here.
  vi.stubGlobal('setTimeout', () => 0)
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => {
  page.geoJsonData = undefined
  localStorage.clear()
})

test('the map comes from the device, else as shipped; an unreadable copy does not stand in the way', async () => {
  const fetch = vi.fn(async () => new Response(map('shipped')))
  vi.stubGlobal('fetch', fetch)
  localStorage.setItem(MAP_COPY.data, map('kept'))
  await loadGeoJson()
  expect(shown()).toBe('kept')
  expect(fetch).not.toHaveBeenCalled()
  // JSON cut off in the middle: the copy is there but cannot be parsed.
  localStorage.setItem(MAP_COPY.data, '{"type":"Feat')
  await loadGeoJson()
  expect([shown(), localStorage.getItem(MAP_COPY.stamp)]).toEqual(['shipped', 'bundled'])
})

test('without any map the page says how to get one', async () => {
  vi.stubGlobal('fetch', async () => new Response('', { status: 503 }))
  await loadGeoJson()
  expect(document.getElementById('toast')!.textContent).toBe('⚠️ Chưa có bản đồ vườn. Cần vào mạng một lần để tải về.')
})
