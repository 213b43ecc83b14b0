/*
 * Reads one worker's and one panel's yield through `readPairYield`, against an in-memory backend
 * for the table and a stubbed allocation for the days after it. The clock is set by hand, since
 * both the year and the range of days depend on today.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { changed } from '#utils/news'
import { readPairYield } from './pair-yield'
import { SanluongYield } from './yield'

// Stored answers outlive a test, so the news is sent before and after each one.
beforeEach(() => changed('yield')) // forgets what other tests have read
afterEach(() => {
  vi.useRealTimers()
  changed('yield')
})

test('the year’s table and the days since then are added up, and never days of last year', async () => {
  vi.setSystemTime('2026-01-03T05:00:00Z')
  const row = (phanCaoId: string, year: number, qk: number) => ({ idnhanvien: 'CN1', phanCaoId, year, qk })
  const { documents } = await withBackend({
    'sanluong_wp_yield/1': row('P1', 2026, 100),
    'sanluong_wp_yield/2': row('P2', 2025, 900),
    'sanluong_lo_yield_meta/current': { wpAsOf: '2025-12-20', computedAt: '2025-12-21T01:00:00Z' },
  })
  // The first allocation fails once: the error must reach the caller and must not be kept as the
  // answer for the next read.
  const allocate = vi.spyOn(SanluongYield, 'allocateByWorkerPhanCao').mockRejectedValueOnce(new Error('mất mạng'))
  await expect(readPairYield('idnhanvien', 'CN1')).rejects.toThrow('mất mạng')
  allocate.mockResolvedValue({ 'CN1~~P1': 5, 'CN1~~P2': 7, 'CN11~~P1': 9 })
  const answers = await Promise.all([readPairYield('idnhanvien', 'CN1'), readPairYield('phanCaoId', 'P1')])
  expect(answers[0]).toEqual({ map: { 'CN1~~P1': 105, 'CN1~~P2': 7 }, ready: true, asOf: '2025-12-20' })
  expect(answers[1]!.map).toEqual({ 'CN1~~P1': 105, 'CN11~~P1': 9 })
  // Three reads, two calls: the failed one, and one shared by the two simultaneous reads. The
  // range starts on 1 January, not on 21 December.
  expect(allocate.mock.calls.map(([from, to]) => [from, to])).toEqual([
    ['2026-01-01', '2026-01-03'],
    ['2026-01-01', '2026-01-03'],
  ])

  // The page stays open over night, and the server takes these days into its table.
  vi.setSystemTime('2026-01-04T01:00:00Z')
  documents.commit([
    { set: 'sanluong_wp_yield/1', data: row('P1', 2026, 105) },
    { set: 'sanluong_lo_yield_meta/current', data: { wpAsOf: '2026-01-03', computedAt: '2026-01-03T19:15:00Z' } },
  ])
  allocate.mockResolvedValue({ 'CN1~~P1': 2 })
  expect((await readPairYield('idnhanvien', 'CN1')).map).toEqual({ 'CN1~~P1': 107 })
  // The table now holds 105 up to 3 January, so only the 4th is added: 105 + 2 = 107.
  expect(allocate).toHaveBeenLastCalledWith('2026-01-04', '2026-01-04', [])
})
