/*
 * Checks the doubts raised about a lot typed in by hand, and the one problem that keeps it from
 * being stored.
 */
import { expect, test } from 'vitest'
import type { FinishedLot } from '#records/finished-lots'
import { doubtsOf, problemOf } from './typed-lot'

/**
 * A full lot is 36 × 4 = 144 bales, or 5040 kg at 35 kg each. So 1440 bales with 5040 kg raise two
 * doubts: too many bales, and a weight 90% below the expected 50400 kg.
 */
const type = { id: 'b', baleWeight: 35, balesPerPackage: 36, packagesPerLot: 4 }
const stored: FinishedLot = { id: 'a', totalBales: 140, totalWeight: 4900 }

test.each<[string, string[], Parameters<typeof doubtsOf>]>([
  ['a full lot', [], [{ bales: 144, weight: 5040 }, type]],
  [
    'a digit too many',
    ['1.440 bành, mà một lô đủ là 144', '5.040 kg cho 1.440 bành 35 kg'],
    [{ bales: 1440, weight: 5040 }, type],
  ],
  ['a weight without bales', ['350 kg mà chưa có số bành'], [{ bales: null, weight: 350 }, type]],
  ['a size that nobody has changed', [], [{ bales: 140, weight: 4900 }, undefined, stored]],
  [
    'bales that join a sampled lot',
    ['Lô đã lấy mẫu: 4 bành thêm vào chưa được kiểm nghiệm'],
    [{ bales: 144, weight: 5040 }, type, { ...stored, sampled: { until: '' } }],
  ],
])('a lot by hand: %s', (_, doubts, given) => expect(doubtsOf(...given)).toEqual(doubts))

test('a new lot with bales has a weight, an old one may lack it', () => {
  const typed = { bales: 10, weight: null }
  // `Boolean` turns the message into yes or no, so its wording may change freely.
  expect([problemOf(typed), problemOf(typed, stored)].map(Boolean)).toEqual([true, false])
})
