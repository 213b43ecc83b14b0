import { expect, test, vi } from 'vitest'
import { emptyDevice } from '#backend/testing'
import { MAP_COPY } from '#records/garden-map'
import { keepMapCopy, parsedMap } from './map-copy'

test('the kept map has its names, in letters that a phone stores without a halt', () => {
  emptyDevice()
  const lot = { type: 'Feature', geometry: null, properties: { TO: 'Tổ 1 "Đồi" 🌳' } }
  const map = { type: 'FeatureCollection', features: [lot] }
  keepMapCopy(JSON.stringify(map), 'today')
  const kept = localStorage.getItem(MAP_COPY.data)
  expect(parsedMap(kept)).toEqual(map)
  expect(kept).not.toMatch(/[\u0100-\uffff]/)
  vi.unstubAllGlobals()
})
