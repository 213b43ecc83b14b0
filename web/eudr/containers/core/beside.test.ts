/*
 * Compares customer names in both orders, since the answer must not depend on which book comes
 * first; a name that is empty or only a legal form proves nothing.
 */
import { expect, test } from 'vitest'
import { isOtherCustomer } from './beside'

test.each([
  ['Công ty Găng tay Lộc Thành', 'Loc Thanh Gloves Co., Ltd', false],
  ['Công ty Găng tay Lộc Thành', 'LT Gloves', false],
  ['RHG', 'Rheingummi Handels GmbH', false],
  ['', 'Rheingummi Handels GmbH', false],
  ['Công ty TNHH', 'Rheingummi Handels GmbH', false],
  ['Công ty TNHH Bình Tân', 'Công ty TNHH An Phát', true],
])('"%s" and "%s" are two customers: %s', (one, other, two) => {
  expect([isOtherCustomer(one, other), isOtherCustomer(other, one)]).toEqual([two, two])
})
