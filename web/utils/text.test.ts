import { expect, test } from 'vitest'
import type { Declaration } from '#records/declaration'
import { codeIn, faultOf } from './documents/declared'
import { byText, codeKey, documentId, fileName, unaccented, isDocumentId, matchesQuery, spellings } from './text'

test('search knows neither accents nor the order of words', () => {
  expect(unaccented('  Đội  Bến Cát ')).toBe('doi ben cat')
  expect(matchesQuery('cat doi', 'Đội Bến Cát', null)).toBe(true)
  expect(matchesQuery('DOI 7', 'Đội Bến Cát', 7)).toBe(true)
  expect(matchesQuery('doi 8', 'Đội Bến Cát', 7)).toBe(false)
})

test('Vietnamese order, numbers by value', () => {
  const names = ['Tổ 10', 'Đội', 'Tổ 2', 'Dừa', 'Em', 'Ân', 'Ba', undefined]
  expect(names.map((name) => ({ name })).sort(byText((row) => row.name)).map((row) => row.name)) // prettier-ignore
    .toEqual([undefined, 'Ân', 'Ba', 'Dừa', 'Đội', 'Em', 'Tổ 2', 'Tổ 10'])
})

test.each([
  [' A/12/x ', 'A-12-x'],
  ['..', '__'],
  ['.', '_'],
  ['__name__', '_name_'],
  ['____', '__'],
  ['a.b', 'a.b'],
  ['Lo\u0302 1', 'L\u00f4 1'],
])('typed "%s" becomes the document %s', (typed, id) => {
  expect(documentId(typed)).toBe(id)
  expect(isDocumentId(id)).toBe(true)
})

test('nothing typed is no document', () => {
  for (const empty of ['', '  ', null, undefined, '\n'])
    expect(() => documentId(empty)).toThrow('Mã không được để trống')
  for (const none of ['', '\0']) expect(isDocumentId(none)).toBe(false)
  expect(isDocumentId('a/b')).toBe(false)
})

test.each([
  ['Báo cáo 1/2026.xlsx', 'Báo cáo 1-2026.xlsx'],
  ['../../etc/passwd', '-..-etc-passwd'],
  ['con.txt', '_con.txt'],
  ['', 'tep'],
  [`${'a'.repeat(300)}.pdf`, `${'a'.repeat(120)}.pdf`],
])('file name of "%s"', (typed, name) => expect(fileName(typed)).toBe(name))

const codeHeld: Declaration = {
  name: 'codes',
  holds: {
    plain: { is: 'code', label: 'Hợp đồng' },
    joined: { is: 'code', label: 'Phiếu', written: 'joined' },
    number: { is: 'code', label: 'Lô', written: 'number' },
  },
}
test.each([
  ['plain', ' HĐ  7/ab ', 'HĐ 7/ab'],
  ['plain', 'Tô\u0309 1\u00a0', 'Tổ 1'],
  ['plain', 'To\u0302\u034f\u0309', 'Tổ'],
  ['plain', '\u00adＡ\u200b1\ufe0f\u2800', 'A1'],
  ['plain', 'HĐ\u20107 − ②', 'HĐ-7 - 2'],
  ['joined', 'px- 12\n', 'PX-12'],
  ['number', '0107 ', '107'],
  ['number', '０', '0'],
])('typed as %s "%s" is the code "%s", and stored no other way', (field, typed, code) => {
  expect(codeIn(codeHeld, field, typed)).toBe(code)
  expect(codeIn(codeHeld, field, typed, typed)).toBe(typed) // an old record may stay as it is
  expect(faultOf(codeHeld, field, typed)?.text).toContain(`viết là "${code}"`)
  expect(faultOf(codeHeld, field, code)).toBeUndefined()
  if (field !== 'number') expect(codeKey(typed)).toBe(codeKey(code))
  expect(spellings(code.toLowerCase())).toContain(codeKey(code))
})

test('letters that only look like ours are none', () => {
  for (const code of ['РХ-12', 'ΑΒ-1'])
    expect(faultOf(codeHeld, 'plain', code)?.text).toContain('không phải chữ Latinh')
})
