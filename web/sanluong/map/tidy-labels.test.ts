/*
 * Checks which labels fitLabels keeps, in which order, and how far each is moved.
 */
import { expect, test } from 'vitest'
import { fitLabels } from './tidy-labels'

const label = (group: string, weight: number, x: number, y: number) => ({ group, weight, x, y, width: 100, height: 20 })

test('the larger area keeps its place; a group that would have no name moves, or lies over the others', () => {
  const large = label('A', 50, 100, 100)
  const second = label('A', 40, 110, 104) // its group has a name already
  const moved = label('B', 30, 100, 102)
  const edge = label('C', 20, 400, 5) // cut off by the upper edge
  // Given out of order on purpose: the result goes by weight.
  const shown = fitLabels([second, moved, edge, large], 300)
  expect([...shown]).toEqual([
    [large, 0],
    [moved, 36],
    [edge, 18],
  ])
  // The obstacle covers part of the label, so even a lone label moves.
  expect([...fitLabels([large], 300, [{ left: 60, right: 90, top: 95, bottom: 105 }])]).toEqual([[large, 18]])
  const heap = Array.from({ length: 12 }, (_, index) => label(`G${index}`, 12 - index, 100, 100))
  const all = fitLabels(heap, 200)
  expect(all.size).toBe(12)
  // The lightest finds no free place and stays, overlapping, where it was.
  expect(all.get(heap[11]!)).toBe(0)
})
