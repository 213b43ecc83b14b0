import { expect, test } from 'vitest'
import { toldApart } from './namesakes'

test('only people of one name show their numbers, and nobody beside himself', () => {
  const list = [
    { name: 'Đinh Văn Khải', code: 'NV0014' },
    { name: 'Dinh văn khải', code: 'NV0214' },
    { name: 'Đỗ Thị Văn', code: 'NV0006' },
    { name: 'Đỗ Thị Văn', code: 'NV0006' },
  ]
  const names = ['Đinh Văn Khải (NV0014)', 'Dinh văn khải (NV0214)', 'Đỗ Thị Văn', 'Đỗ Thị Văn']
  expect(list.map(toldApart(list, (one) => one))).toEqual(names)
})
