/*
 * Checks how labels turn into keys, first one label at a time against a shared set of taken keys,
 * then over a whole form with a table. The second test changes the same `fields` array step by
 * step, so its expectations hold only in this order.
 */
import { expect, test } from 'vitest'
import type { FormSchemaField } from '#records/iso-documents'
import { keyFromLabel, keyFields, keyOf } from './field-keys'

test('keys come from labels, once', () => {
  const taken = new Set<string>()
  const labels = ['Ngày áp dụng', 'Ngày áp dụng', 'Đơn vị đo (°C)', '1. Nhiệt độ', '']
  expect(labels.map((label) => keyFromLabel(label, taken))).toEqual([
    'ngayApDung',
    'ngayApDung2',
    'donViDoC',
    'truong1NhietDo',
    'truong',
  ])
})

test('a key in use never changes, and two columns never share one', () => {
  const fields: FormSchemaField[] = [
    { name: 'nhietDo', label: 'Nhiệt độ phòng' },
    { name: 'field_2', label: 'Nhiệt độ' },
    {
      name: 'bang',
      label: 'Bảng',
      type: 'table',
      columns: [
        { name: 'field_1', label: 'A' },
        { name: 'a', label: 'A' },
        { name: 'a', label: 'Kết quả' },
      ],
    },
  ]
  // `field_2` counts as a placeholder and is replaced; the first field holds `nhietDo`, so the
  // suffix 2 is added.
  expect(keyOf(fields[1]!, fields)).toBe('nhietDo2')
  fields[1]!.label = 'Nhiệt độ kho'
  expect(keyFields(fields)).toBe('')
  expect(fields.map(({ name }) => name)).toEqual(['nhietDo', 'nhietDo2', 'bang'])
  // `a` is reserved before the loop, so the placeholder column gets `a2`; the third column repeats
  // a seen `a` and is renamed from its label.
  expect(fields[2]!.columns!.map(({ name }) => name)).toEqual(['a2', 'a', 'ketQua'])
  expect(keyFields([...fields, { name: 'nhietDo', label: 'Khác' }])).toBe('Khóa các trường phải duy nhất')
  expect(keyFields([{ name: 'a', label: ' ' }])).toBe('Trường nào cũng cần có tên')
})
