/*
 * Checks how vehicle texts are split: each row gives a text and the plate, trip and garden
 * expected from it, and the text itself names the test.
 */
import { expect, test } from 'vitest'
import { readWexVehicle } from './wex-vehicle'

test.each([
  ['1-9A-2-TLL', '9A', 2, 'TLL'],
  ['1-10A-TLL-4', '10A', 4, 'TLL'],
  ['1-9A-2', '9A', 2, ''],
  ['1-9A-VĐ4', '9A', 1, 'VD4'],
  ['1-25A-100P', '25A', 1, ''],
  ['1-25A2', '25A2', 2, ''],
  ['1-61C-123.45', '61C12345', 1, ''],
  ['1-61C-123.45-2-100P', '61C12345', 2, ''],
  ['61C-12345-TLL', '61C12345', 1, 'TLL'],
  ['1-25A-7788', '25A7788', 1, ''],
  ['12345', '12345', 1, ''],
  ['', '', 1, ''],
])('%s', (text, plate, trip, garden) => {
  expect(readWexVehicle(text)).toEqual({ plate, trip, garden })
})
