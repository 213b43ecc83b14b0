/*
 * Checks which field `problemOf` names first for a record, or that it names none. Each case gives
 * the typed fields, the changed ones, the expected field and, where needed, who holds the identity
 * card.
 */
import { expect, test } from 'vitest'
import { problemOf } from './employee-form'
import { employeeOf } from './people'

/**
 * The code is stored in small letters: 'NV1' must still clash with it. 'binh' is not in this list,
 * so his card blocks nobody.
 */
const others = [employeeOf({ id: 'an', hoTen: 'An', employeeCode: 'nv1' })]

test.each([
  ['a record of today', {}, {}, undefined],
  ['no name', { hoTen: '' }, { phone: 'x' }, 'hoTen'],
  ['an old identity card of nine digits', {}, { cccd: '012345678' }, 'cccd'],
  ['letters for an identity card', {}, { cccd: 'khong co the' }, 'cccd'],
  ['two phone numbers', {}, { phone: '0912 345 678 / 028 3822 1234' }, undefined],
  ['a name for a phone number', {}, { phone: 'Zalo An' }, 'phone'],
  ['a bank in front of its account', {}, { accountNo: 'VCB 0071' }, 'accountNo'],
  ["a colleague's number", {}, { employeeCode: 'NV1' }, 'employeeCode'],
  ["a colleague's identity card", {}, { cccd: '012345678901' }, 'cccd', ['an']],
  ['the identity card of somebody who has left', {}, { cccd: '012345678901' }, undefined, ['binh']],
  ['a new person without an account', { username: '', password: '' }, {}, 'username'],
  ['a new person with a short password', { username: 'an', password: '123' }, {}, 'password'],
])('%s', (_, typed, changed, field, holders: string[] = []) => {
  // `typed` comes last, so a case can empty the name.
  expect(problemOf({ hoTen: 'Bình', ...typed }, changed, others, holders)?.field).toBe(field)
})
