/*
 * Checks on made-up data how pendingLots sorts samples into waiting and judged lots, and how long
 * waitForWrite holds back a changed or unchanged signature.
 */
import { expect, test } from 'vitest'
import type { SvrSample } from '#records/laboratory-samples'
import { pendingLots, waitForWrite } from './pending-lots'

const sample = (number: number, more = {}) =>
  ({ batchPKN: String(number), batchNM: '12', sampleDate: '2026-05-10', prepDate: '2026-05-12', ...more }) as SvrSample

test('lots that wait, newest first, and why others failed', () => {
  const samples = [
    sample(99),
    sample(100),
    sample(1, { prepDate: '2026-05-13', materialSuffix: 'K' }),
    sample(2),
    sample(3),
  ]
  // The entry for 2025 belongs to another year's lot 100, so this year's 100 still waits, as does
  // 1, which has no entry at all.
  const verdicts = new Map([
    ['2026/2', 'RH'],
    ['2026/3', 'B'],
    ['2026/99', 'pending'],
    ['2025/100', 'A'],
  ])
  const { digest } = pendingLots(samples, verdicts, () => ['Tro = 0,7 (giới hạn ≤ 0,6)'])
  // Lot 1 has the later prepDate; the other two tie and are ordered as text, where 100 stands
  // before 99.
  expect(digest.lots.map(({ pkn, lot }) => `${pkn} ${lot}`)).toEqual(['1 12K', '100 12', '99 12'])
  expect(digest).toMatchObject({
    total: 3,
    hang: { 2: 'RH', 3: 'B' },
    soLoCoHang: 2,
    lyDo: { 2: ['Tro = 0,7 (giới hạn ≤ 0,6)'] },
  })
  const all = Array.from({ length: 450 }, (_, at) => sample(at + 1))
  expect(pendingLots(all, new Map(), () => []).digest).toMatchObject({ lots: { length: 400 }, total: 450 })
})

test('it is written after three seconds, then every two minutes at most; unchanged only after half an hour', () => {
  const minute = 60_000
  const last = { signature: 'a', at: 0 }
  // One minute after a write 120 - 60 seconds remain; after five nothing does, and the floor of
  // three seconds applies.
  expect([
    waitForWrite({ signature: '', at: -Infinity }, 'a', 0),
    waitForWrite(last, 'b', minute),
    waitForWrite(last, 'b', 5 * minute),
    waitForWrite(last, 'a', 10 * minute),
    waitForWrite(last, 'a', 31 * minute),
  ]).toEqual([3000, minute, 3000, undefined, 3000])
})
