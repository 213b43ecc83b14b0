/*
 * Pins down how document numbers are cut out of running text, which spellings count as one
 * document, and how a number split by a line break is joined again.
 */
import { expect, test } from 'vitest'
import { findNumber, isInSet, numberKey, shortKey } from './document-number'
import { plainText } from './plain-text'

// The form decides where the code ends: 'letters' stops before the digits of QH15, 'summary' at a
// full stop, while 'words' keeps the one inside TT.BTC.
test.each([
  ['theo Nghị định 214/2025/NĐ-CP.', undefined, '214/2025/NĐ-CP'],
  ['Luật 22/2023/QH15, Điều 3', undefined, '22/2023/QH15'],
  ['Luật 22/2023/QH15, Điều 3', 'letters', '22/2023/QH'],
  ['bằng 5/2020/TT-BTC. Sau đó', 'summary', '5/2020/TT-BTC'],
  ['bằng 5/2020/TT.BTC; sau đó', 'words', '5/2020/TT.BTC'],
  ['Quyết định 4353/QĐ-UBND', undefined, ''],
  [undefined, undefined, ''],
] as const)('%s (%s) names %s', (text, form, number) => expect(findNumber(text, form)).toBe(number))

test('the same document under other spellings', () => {
  const keys = new Set(['214/2025/NĐ-CP', '4353/QĐ-UBND'].map(numberKey))
  expect(
    ['214/2025/nđ-cp ', '214 / 2025 / NĐ-CP', '214/2025', '4353/QĐ-UBND'].map((one) => isInSet(one, keys)),
  ).toEqual(Array(4).fill(true))
  // 14/2025 is no match for 214/2025, because keys are compared from their first digit; 12/QĐ-UBND
  // has no year, so only its full key could match.
  expect(['14/2025/NĐ-CP', '12/QĐ-UBND', '', undefined].map((one) => isInSet(one, keys))).toEqual(Array(4).fill(false))
  expect([shortKey('05/2019/TT-BCT'), shortKey('12/QĐ')]).toEqual(['05/2019', ''])
})

test.each([
  ['theo 24/2024/NĐ-\nCP\nngày', 'theo 24/2024/NĐ-CP\nngày'],
  ['4353/QĐ-\nUBND, 5/2019/TTLT-BCT-\nBTC', '4353/QĐ-UBND, 5/2019/TTLT-BCT-BTC'],
  ['22/2023/QH15\nCĂN CỨ', '22/2023/QH15\nCĂN CỨ'],
  ['ngày 27/02-\nPhòng', 'ngày 27/02-\nPhòng'],
])('%j: the line parts no number', (text, plain) => expect(plainText(text)).toBe(plain))
