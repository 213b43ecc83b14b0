import { expect, test } from 'vitest'
import * as geo from './geo'

// A square kilometre near the plantations with a hole in its middle, and a second part to the east.
const [lat, lng] = [11, 106]
const north = 1000 / 111_195.08
const east = north / Math.cos((11.0045 * Math.PI) / 180)
const square = (x: number, y: number, size: number) =>
  [[0, 0], [1, 0], [1, 1], [0, 1], [0, 0]].map(([a, b]) => [lng + (x + a! * size) * east, lat + (y + b! * size) * north]) // prettier-ignore
const at = (x: number, y: number) => ({ lat: lat + y * north, lng: lng + x * east })
const outline: geo.MultiPolygon = {
  type: 'MultiPolygon',
  coordinates: [[square(0, 0, 1), square(0.4, 0.4, 0.2)], [square(2, 0, 1).reverse()]],
}

test('inside, on parts and in holes', () => {
  expect(
    [at(0.1, 0.1), at(0.5, 0.5), at(1.5, 0.5), at(2.5, 0.5)].map((point) => geo.containsPoint(outline, point)),
  ).toEqual([true, false, false, true])
  expect(geo.containsPoint(null, at(0, 0))).toBe(false)
})

test('outlines meet when they share a point', () => {
  const square = (x: number, y: number, size = 1): geo.Polygon => {
    const corners = [
      [x, y],
      [x + size, y],
      [x + size, y + size],
      [x, y + size],
      [x, y],
    ]
    return { type: 'Polygon', coordinates: [corners] }
  }
  expect(geo.outlinesMeet(square(0, 0), square(1, 0.2))).toBe(true) // along an edge
  expect(geo.outlinesMeet(square(0, 0), square(1, 1))).toBe(true) // at a corner
  expect(geo.outlinesMeet(square(0, 0, 5), square(2, 2))).toBe(true) // one inside the other
  expect(geo.outlinesMeet(square(2, 2), square(0, 0, 5))).toBe(true)
  expect(geo.outlinesMeet(square(0, 0), square(1.01, 0))).toBe(false)
})

test('measures in metres and hectares', () => {
  expect(geo.metresBetween(at(0, 0), at(0, 1))).toBeCloseTo(1000, 0)
  expect(geo.bearing(at(0, 0), at(1, 0))).toBeCloseTo(90, 0)
  expect(geo.bearing(at(0, 0), at(-1, 0))).toBeCloseTo(270, 0)
  expect(geo.hectares(outline)).toBeCloseTo(196, 0)
  expect(geo.nearestEdge(outline, at(1.25, 0.5))!.distance).toBeCloseTo(250, 0)
  expect(geo.nearestEdge(outline, at(0.5, 0.5))!.distance).toBeCloseTo(100, 0)
  const centre = geo.centroid(outline)!
  expect(geo.metresBetween(centre, at((0.96 * 0.5 + 2.5) / 1.96, 0.5))).toBeLessThan(1)
  expect(geo.boundingBox(outline)).toEqual([lng, lat, lng + 3 * east, lat + north])
})

const place = { lat: 11.2105, lng: 106.779 }
test.each<[string, unknown]>([
  ['11.2105, 106.779', place],
  ['106.779;11.2105', place],
  ['11,2105; 106,779', place],
  ['https://maps.example/place/x/@10.1,105.2,17z/data=!3d11.2105!4d106.779', place],
  ['https://maps.example/?Query=11.2105%2C106.779', place],
  ['https://maps.example/@11.2105,106.779,17z', place],
  [`11°12'37.8""N 106°46'44.4""E`, place],
  ['11° 12′ 37.8″ n, 106° 46′ 44.4″ e', place],
  ['48.85, 2.35', { lat: 48.85, lng: 2.35, problem: 'outside' }],
  ['https://maps.app.goo.gl/abc', { problem: 'shortened' }],
  ['lô 12', { problem: 'unreadable' }],
  [' ', { problem: 'empty' }],
])('typed "%s"', (typed, expected) => expect(geo.readCoordinates(typed)).toEqual(expected))
