import { expect, test } from 'vitest'
import { fieldAt } from './field-at'

test('a missing step gives nothing', () => {
  const record = { params: { drc: 0, rows: [{ kg: 5 }] }, none: null }
  expect(fieldAt(record, 'params.drc')).toBe(0)
  expect(fieldAt(record, 'params.rows.0.kg')).toBe(5)
  for (const path of ['params.x.y', 'none.a', 'constructor.name']) expect(fieldAt(record, path)).toBeUndefined()
})
