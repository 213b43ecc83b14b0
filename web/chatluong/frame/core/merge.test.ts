import { expect, test } from 'vitest'
import { changesOf } from './merge'

const shown = { moTa: 'Sai mẫu', nguyenNhan: '', tep: [{ duong: 'a' }] }

test.each<[string, object, object, object]>([
  ['nothing, where a form shows an empty field for none', { moTa: 'Sai mẫu', bienPhap: '' }, {}, {}],
  ['what was typed', { moTa: 'Sai nhãn' }, {}, { moTa: 'Sai nhãn' }],
  ['what was emptied', { moTa: '' }, {}, { moTa: '' }],
  ['nothing of what a colleague changed', { moTa: 'Sai mẫu' }, { moTa: 'Sai nhãn' }, {}],
  [
    'a new file beside that of a colleague',
    { tep: [{ duong: 'a' }, { duong: 'b' }] },
    { tep: [{ duong: 'c' }] },
    {
      tep: [{ duong: 'c' }, { duong: 'b' }],
    },
  ],
])('a save changes %s', (_, mine, theirs, changes) => {
  expect(changesOf(mine, shown, { ...shown, ...theirs })).toEqual(changes)
})
