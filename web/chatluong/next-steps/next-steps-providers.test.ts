/*
 * Checks that an exact name wins over an earlier partial match, and that a register line without a
 * name matches nothing.
 */
import { expect, test } from 'vitest'
import { providerOf } from './next-steps-providers'

test('a provider is found by a part of its name, but its own line goes first', () => {
  const all = [{ ten: 'Trung tâm Kiểm định 30' }, { ten: '' }, { ten: 'Trung tâm Kiểm định 3' }]
  expect(providerOf(all, 'trung tâm kiểm định 3')).toBe(all[2])
  expect(providerOf(all, 'Cty TNHH Trung tâm Kiểm định 30')).toBe(all[0])
  expect(providerOf(all, 'Viện Đo lường')).toBeUndefined()
})
