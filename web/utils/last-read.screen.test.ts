import { afterEach, expect, test, vi } from 'vitest'
import { hasRead, lastRead, type Reading } from './last-read'

interface Year extends Reading {
  rows: number[]
}
const none = { rows: [], problem: 'kế hoạch: unavailable' }

async function shown(found: Year, of?: string) {
  const seen: [rows: number[], old: boolean][] = []
  await lastRead(
    'test/2026',
    async () => found,
    ({ rows }, asOf) => seen.push([rows, !!asOf]),
    of,
  )
  return seen
}

afterEach(() => vi.restoreAllMocks())

test('without an answer the last whole reading serves, never half a one and never a refused one', async () => {
  expect(await shown(none)).toEqual([[[], false]]) // nothing kept: the page tells of the problem
  expect(await shown({ rows: [1], problem: '' })).toEqual([[[1], false]])
  await vi.waitFor(async () => expect(await hasRead('test/2026', 60_000)).toBe(true), 3000)
  expect(await shown(none)).toEqual([[[1], true]])
  expect(await shown({ ...none, rows: [2] })).toEqual([[[1], true]])
  expect(await shown(none, 'another day in its place')).toEqual([[[], false]])
  expect(await shown({ ...none, refused: true })).toEqual([[[], false]])
  expect(await shown(none)).toEqual([[[], false]])
})
