/*
 * Checks how typed text becomes an amount or is turned down, on bare inputs that are never put
 * into a page.
 */
import { expect, test } from 'vitest'
import { amountSoFar, settleAmount, typedAmount } from './typed-amounts'

test('a text that stops being an amount leaves what was stored', () => {
  const field = document.createElement('input')
  let stored: unknown = 14_900_000
  // "1.85" can still be read, "1.85O" cannot: the answer then is the 14,900,000 remembered at the
  // first key, not the amount read in between.
  for (const value of ['1.85', '1.85O', '1.85O.000']) {
    field.value = value
    stored = amountSoFar(field, stored)
  }
  settleAmount(field, () => {})
  expect([stored, field.value, field.classList.contains('is-invalid')]).toEqual([14_900_000, '1.85O.000', true])
  field.value = '1.850.000'
  expect(amountSoFar(field, stored)).toBe(1_850_000)
})

test('money is read as foreign quotations and invoices write it, quantities are not', () => {
  const typed = (path: string, text: string) => {
    const field = document.createElement('input')
    Object.assign(field.dataset, { k: path })
    field.value = text
    return typedAmount(field)
  }
  // The path picks the reader: "1,200" is 1200 as money, while "2,125" is 2.125 as a quantity. It
  // also picks the limits, 0 to 100 for `vat`.
  const cases: [path: string, text: string, amount: number | undefined][] = [
    ['items.0.g.1', '450,000', 450_000],
    ['items.0.dg', '14,900,000', 14_900_000],
    ['dong.0.ty_gia', '25,450', 25_450],
    ['items.0.sl', '2,125', 2.125],
    ['items.0.sl', '-2', undefined],
    ['dong.0.so_tien', '-20,5', -20.5],
    ['dong.0.so_tien', '1,200', 1200],
    ['items.0.vat', '8%', 8],
    ['items.0.vat', '104', undefined],
  ]
  for (const [path, text, amount] of cases) expect(typed(path, text), path).toBe(amount)
})
