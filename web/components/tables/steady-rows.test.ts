import { expect, it } from 'vitest'
import { steadyRows } from './steady-rows'

it('knows rows that were computed anew, and never gives two of them one key', () => {
  const steady = steadyRows()
  const draw = (rows: object[]) => {
    const keys = rows.map(steady(rows))
    expect(new Set(keys).size).toBe(rows.length)
    return keys
  }
  const row = (wet: number) => ({ name: 'Lan', at: new Date('2026-03-01'), kg: { wet } })
  const first = row(1)
  const [key] = draw([first])
  const again = row(1)
  expect(draw([again])[0]).toBe(key)
  expect(draw([row(2)])[0]).not.toBe(key)
  draw([again])
  draw([first, again]) // the first object returns beside the one that took its place
})
