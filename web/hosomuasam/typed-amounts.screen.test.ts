import { expect, test } from 'vitest'
import { amountSoFar, settleAmount } from './typed-amounts'

test('a text that stops being an amount leaves what was stored', () => {
  const field = document.createElement('input')
  let stored: unknown = 14_900_000
  for (const value of ['1.85', '1.85O', '1.85O.000']) {
    field.value = value
    stored = amountSoFar(field, stored)
  }
  settleAmount(field)
  expect([stored, field.value, field.classList.contains('is-invalid')]).toEqual([14_900_000, '1.85O.000', true])
  field.value = '1.850.000'
  expect(amountSoFar(field, stored)).toBe(1_850_000)
})
