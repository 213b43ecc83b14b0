/*
 * Holds the contract rules to examples, without a page or a backend. A form goes through
 * contractFrom, and problemOf then judges that result together with the form it came from and the
 * other contracts. doubtsOf is given changes directly, since it looks at what was changed and not
 * at the form.
 */
import { expect, test } from 'vitest'
import type { Order } from '#records/orders'
import { contractFrom, doubtsOf, type OrderForm, problemOf } from './contract'

const form = (more: Partial<OrderForm> = {}): OrderForm => ({
  id: 'mine',
  channel: 'eudr',
  orderCode: 'HD-1',
  documents: [],
  proposed: '',
  ...more,
})
const link = { type: 'C/O', url: 'abc' }
/**
 * By codeKey "hd 7", "HD 7" and "HD7" are one number, so a form with this record behind it may
 * keep a number that another contract also has.
 */
const stored = { id: 'mine', orderCode: 'hd 7', buyerName: 'Rheingummi', tons: 60 }

test.each<[string, Partial<OrderForm>, string]>([
  ['nothing is wrong', {}, ''],
  ['no number', { orderCode: '  ' }, 'Chưa nhập số hợp đồng.'],
  ['the number of another contract, written otherwise', { orderCode: 'hd 7' }, 'Đã có hợp đồng số HD7 (Nordreifen).'],
  ['two that have had one number for long', { orderCode: 'HD 7', stored }, ''],
  ['a document without a link', { documents: [link] }, '“abc” không phải là link: dán cả địa chỉ, từ https://'],
  ['one that was stored so', { documents: [link], stored: { ...stored, documents: [link] } }, ''],
])('a contract: %s', (_, typed, problem) => {
  // The id differs from "mine" because problemOf passes over the contract being edited.
  const others: Order[] = [{ id: 'other', orderCode: 'HD7', buyerName: 'Nordreifen' }]
  const mine = form(typed)
  expect(problemOf(contractFrom(mine, false), mine, others)).toBe(problem)
})

test('what a statement declares is not written, nor judged', () => {
  // A blank link is trimmed to nothing and its document dropped, hence the empty list below.
  const documents = [{ type: 'C/O', url: ' ' }]
  const mine = form({ stored, orderCode: '', buyerName: 'Ai khác', status: 'delivering', documents })
  expect(contractFrom(mine, true)).toEqual({ status: 'delivering', documents: [] })
  // The empty number raises no objection: orderCode is missing from the result, and problemOf
  // stops there.
  expect(problemOf(contractFrom(mine, true), mine, [])).toBe('')
  expect(contractFrom(mine, false)).toMatchObject({ buyerName: 'Ai khác', buyerCountry: '', tons: 0 })
})

test('an "O" for a 0 is found in the EORI of a buyer, and the letters of Romania are none', () => {
  // The first two characters are cut off before the search, so "RO" leaves nothing, while
  // "1439984O" and "O482913" have an O beside a digit.
  const numbers = ['RO14399840', 'DE482913507261845', 'RO1439984O', 'DEO482913', 'RO']
  expect(numbers.filter((buyerEori) => doubtsOf({ buyerEori }, {}).length)).toEqual(['RO1439984O', 'DEO482913'])
})

test('a delivery before its contract is asked about when one of the two days was typed', () => {
  const days = { contractDate: '2026-10-14', deliveryDate: '2026-10-01' }
  expect(doubtsOf({ contractDate: days.contractDate }, days)).toEqual([expect.stringContaining('01/10/2026')])
  // The same two days, but neither is among the changes.
  expect(doubtsOf({ tons: 5 }, days)).toEqual([])
})
