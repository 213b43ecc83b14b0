import { expect, test } from 'vitest'
import type { FinishedLot } from '#records/finished-lots'
import { beyondTanks } from './tank-balance'

const lot = (totalWeight: number, ...blendingRefs: string[]) => ({ totalWeight, blendingRefs }) as FinishedLot
const tanks: Record<string, { code: string; inputDryKg?: number }> = {
  a: { code: 'H1', inputDryKg: 1000 },
  b: { code: 'H2', inputDryKg: 1000 },
  late: { code: 'H3' },
}

test.each<[string, FinishedLot[], FinishedLot[], string]>([
  ['a little more than the latex, within the norm', [lot(1040, 'a')], [], ''],
  [
    'more than that',
    [lot(1060, 'a')],
    [],
    '1.060 kg thành phẩm từ hồ / ngăn chỉ có 1.000 kg khô: nhờ nhà máy xem lại xe của H1',
  ],
  ['other lots of that tank count', [lot(600, 'a')], [lot(600, 'a')], '1.200 kg thành phẩm'],
  ['by the part that the tank gave them', [lot(600, 'a')], [lot(800, 'a', 'b')], ''],
  ['a tank of which nobody knows the latex', [lot(5000, 'a', 'late')], [], ''],
  ['lots without tanks', [lot(5000)], [], ''],
])('%s', (_, declared, others, words) => {
  const found = beyondTanks(declared, [...declared, ...others], (id) => tanks[id], 5)
  expect(found).toEqual(words ? expect.stringContaining(words) : '')
})
