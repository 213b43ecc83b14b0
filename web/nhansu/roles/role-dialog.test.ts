/*
 * These tests pin which typed permissions problemOf accepts for an application and which message a
 * refused one gets, without opening the dialog.
 */
import { expect, test } from 'vitest'
import { problemOf } from './role-dialog'

test('a role takes what its application asks for, and no form that would allow nothing', () => {
  const fine = ['*', 'order:approve', 'order:*', 'vpp:*'].map((one) => problemOf(one, 'vpp'))
  expect(fine).toEqual(['', '', '', ''])
  expect(problemOf('itam:*', 'itam')).toContain('không cấp quyền gì')
  expect(problemOf('order', 'vpp')).toContain('không đúng dạng')
})
