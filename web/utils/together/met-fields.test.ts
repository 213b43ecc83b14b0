import { expect, test } from 'vitest'
import { tellOfOthers } from './met-fields'

test('only fields that both have changed are told, and only once', () => {
  const shown = { name: 'Máy 1', place: 'Kho', limits: { pH: { min: 5.5, max: 9 } } }
  const sent = { name: 'Máy A', place: 'Kho', limits: { pH: { min: 6, max: 9 } } }
  const stored = { name: 'Máy B', place: 'Xưởng', limits: { pH: { min: 6.5, max: 8 } } }
  const save = () => tellOfOthers(shown, sent, stored, (path) => path.join(' '))
  expect(save).toThrow(
    'Người khác vừa sửa: name ("Máy B"), limits pH min ("6,5"). Lưu lần nữa để thay bằng nội dung của bạn.',
  )
  expect(save).not.toThrow()
})
