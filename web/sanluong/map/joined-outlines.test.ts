/*
 * Joins three squares of one hectare, two of them 15 m apart and the third far off, and checks
 * which fall together and how large the areas are.
 */
import { expect, test } from 'vitest'
import { hectares, type Polygon } from '#utils/map/geo'
import { joinOutlines, loadJoiner } from './joined-outlines'

const east = 1 / 109_100 // a metre, near 11° north
const north = 1 / 111_200
const square = (x: number, y: number, turned = false): Polygon => {
  const corners = [
    [x, y],
    [x + 100, y],
    [x + 100, y + 100],
    [x, y + 100],
    [x, y],
  ]
  const ring = corners.map(([a, b]) => [106.78 + a! * east, 11.2 + b! * north])
  return { type: 'Polygon', coordinates: [turned ? ring.reverse() : ring] }
}

test('lots across a road are one area, whichever way round their corners run', async () => {
  // Until the library is there, joinOutlines answers with empty lists.
  await loadJoiner()
  const { rings, blocks } = joinOutlines([square(0, 0), null, square(115, 0, true), square(500, 0)])
  // The null keeps place 1, so the members are 0 and 2.
  expect(blocks.map((members) => members.join()).sort()).toEqual(['0,2', '3'])
  const sizes = rings.map((ring) => hectares({ type: 'Polygon', coordinates: [ring] })).sort((a, b) => a - b)
  // The joined area is 215 m by 100 m.
  expect(sizes[0]).toBeCloseTo(1, 1)
  expect(sizes[1]).toBeCloseTo(2.15, 1) // with the road between them
})
