import { expect, test } from 'vitest'
import type { FinishedLot } from '#records/finished-lots'
import { beyondTanks } from './tank-balance'

const lot = (totalWeight: number, ...blendingRefs: string[]) => ({ totalWeight, blendingRefs }) as FinishedLot
const tanks: Record<string, { code: string; inputDryKg?: number }> = {
  a: { code: 'H1', inputDryKg: 1000 },
  b: { code: 'H2', inputDryKg: 1000 },
  small: { code: 'H4', inputDryKg: 100 },
  late: { code: 'H3' },
}

const counted = { ...lot(800, 'a', 'b'), totalBales: 24, hoBanh: { ofA: 15, ofB: 9 } }

test.each<[string, FinishedLot[], FinishedLot[], string]>([
  ['a little more than the latex, within the norm', [lot(1040, 'a')], [], ''],
  [
    'more than that',
    [lot(1060, 'a')],
    [],
    '1.060 kg thành phẩm từ hồ / ngăn chỉ có 1.000 kg khô: nhờ nhà máy xem lại xe của H1',
  ],
  ['other lots of that tank count', [lot(600, 'a')], [lot(600, 'a')], '1.200 kg thành phẩm'],
  ['by the bales that the tank gave them', [lot(600, 'a')], [counted], '1.100 kg thành phẩm'],
  ['else by what their other tanks cannot have given', [lot(600, 'a')], [lot(1500, 'a', 'b')], '1.100 kg thành phẩm'],
  ['a small tank did not give half of a lot', [lot(90, 'small')], [lot(700, 'small', 'b')], ''],
  ['a tank of which nobody knows the latex', [lot(5000, 'a', 'late')], [], ''],
  ['lots without tanks', [lot(5000)], [], ''],
])('%s', (_, declared, others, words) => {
  const found = beyondTanks(declared, [...declared, ...others], (id) => tanks[id], 5, ['ofA'])
  expect(found).toEqual(words ? expect.stringContaining(words) : '')
})
