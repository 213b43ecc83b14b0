import { afterEach, expect, test, vi } from 'vitest'
import { hasKeptReading, lastRead, readNextYear, type ScreenReading } from './last-read'

interface Year extends ScreenReading {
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

afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

test('without an answer the last whole reading serves, never half a one and never a refused one', async () => {
  expect(await shown(none)).toEqual([[[], false]]) // nothing kept: the page tells of the problem
  expect(await shown({ rows: [1], problem: '' })).toEqual([[[1], false]])
  await vi.waitFor(async () => expect(await hasKeptReading('test/2026', 60_000)).toBe(true), 3000)
  expect(await shown(none)).toEqual([[[1], true]])
  expect(await shown({ ...none, rows: [2] })).toEqual([[[1], true]])
  const afterFailure = vi.fn()
  await lastRead<Year>('test/2026', () => Promise.reject(new Error('HTTP 503')), afterFailure)
  expect(afterFailure).toHaveBeenCalledWith({ rows: [1], problem: '' }, expect.any(Number))
  expect(await shown(none, 'another day in its place')).toEqual([[[], false]])
  expect(await shown({ ...none, refused: true })).toEqual([[[], false]])
  expect(await shown(none)).toEqual([[[], false]])
})

test('what is read in December serves on New Year’s Day without a network', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-12-31T16:00:00Z') })
  const readings: number[] = []
  const read = async (year: number) => ({ rows: [readings.push(year)], problem: '' })
  await readNextYear('year', read)
  await vi.waitFor(async () => expect(await hasKeptReading('year/2027', 60_000)).toBe(true), 3000)
  vi.setSystemTime(new Date('2027-01-01T01:00:00Z'))
  await readNextYear('year', read)
  expect(readings).toEqual([2027])
  const shown = vi.fn()
  await lastRead('year/2027', async () => none, shown)
  expect(shown).toHaveBeenCalledWith({ rows: [1], problem: '' }, expect.any(Number))
})
