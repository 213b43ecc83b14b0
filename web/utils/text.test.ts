import { expect, test } from 'vitest'
import { byText, documentId, fileName, fold, isDocumentId, matches } from './text'

test('search knows neither accents nor the order of words', () => {
  expect(fold('  Đội  Bến Cát ')).toBe('doi ben cat')
  expect(matches('cat doi', 'Đội Bến Cát', null)).toBe(true)
  expect(matches('DOI 7', 'Đội Bến Cát', 7)).toBe(true)
  expect(matches('doi 8', 'Đội Bến Cát', 7)).toBe(false)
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
  expect(isDocumentId('')).toBe(false)
  expect(isDocumentId('a/b')).toBe(false)
})

test.each([
  ['Báo cáo 1/2026.xlsx', 'Báo cáo 1-2026.xlsx'],
  ['../../etc/passwd', '-..-etc-passwd'],
  ['con.txt', '_con.txt'],
  ['', 'tep'],
  [`${'a'.repeat(300)}.pdf`, `${'a'.repeat(120)}.pdf`],
])('file name of "%s"', (typed, name) => expect(fileName(typed)).toBe(name))
