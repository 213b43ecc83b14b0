import { expect, test, vi } from 'vitest'
import type { Declaration } from '#records/declaration'
import { withoutOld } from './declared'

test('of long lists only what is new is left, and no row is held against each other one', () => {
  const declaration: Declaration = { name: 'orders', holds: { documents: { is: 'rows', label: 'Chứng từ', of: {} } } }
  const rows = (from: number) => Array.from({ length: 3000 }, (_, n) => ({ type: 'hoadon', url: `/${from + n}` }))
  const same = vi.fn(Object.is)
  const { documents } = withoutOld(declaration, { documents: rows(2999) }, () => rows(0), same)
  expect((documents as object[]).slice(0, 2)).toEqual([{}, { url: '/3000' }])
  expect(same.mock.calls.length).toBeLessThan(10_000)
})
