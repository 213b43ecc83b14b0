/*
 * Types two weighings figure by figure, as a form would report them, and checks that the net
 * weight follows until one is typed by hand.
 */
import { expect, test } from 'vitest'
import type { Form } from '#components/forms/modal-form'
import { netWeight } from './net-weight'

test('the net weight follows two weighings that are typed with a dot, until somebody types another one', () => {
  const data: Record<string, number | null> = {}
  const form = { setValue: (name: string, value: number) => (data[name] = value) } as unknown as Form
  const weighings = netWeight()
  const type = (name: 'grossWeight' | 'tareWeight', ...values: number[]) => {
    for (const value of values) {
      data[name] = value
      weighings.gross.onChange(value, data, form)
    }
    return data.netWeight
  }
  weighings.begin()
  type('grossWeight', 1, 12, 12.5, 12_500)
  expect(type('tareWeight', 4, 4.2, 4200)).toBe(8300)
  // No longer the reckoned 8300, so the next weighing leaves it alone instead of setting 12500 -
  // 4100 = 8400.
  data.netWeight = 8250 // water
  expect(type('tareWeight', 4100)).toBe(8250)
})
