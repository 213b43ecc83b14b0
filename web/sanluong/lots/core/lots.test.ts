import { expect, test } from 'vitest'
import { SLArea } from './lot-area'
import { plantingYearOf, lotKeyOf, genMaLo, lotMeant } from '#sanluong/core/lot-key'

test('one lot, however its code is written', () => {
  const written = ['VA-10.1-2022', 'va 10_1 2022', 'VA10.12022', genMaLo('VA', '10_1', '2022')]
  expect(new Set(written.map(lotKeyOf))).toEqual(new Set(['VA10.12022']))
  expect(lotKeyOf('SV-99-0')).toBe('SV990')
  expect(['VA-10_1-2022', 'SV990', 'VA5HK', ''].map(plantingYearOf)).toEqual(['2022', '', '', ''])
  expect([genMaLo('VA', '10.1', '20'), genMaLo('', '10.1', '2022')]).toEqual(['', ''])
})

test('a lot by the name that the garden has for it, unless several are called so', () => {
  const codes = ['VA1.12014', 'VA10.12022', 'VA10.12023', 'VA2HK']
  const typed = ['1.1', 'va 1.1', '1.1-2014', 'va1_12014', '10.1', '10.1 2023', '2hk', '3.3', ' ']
  const meant = ['VA1.12014', 'VA1.12014', 'VA1.12014', 'VA1_12014', '10.1', 'VA10.12023', 'VA2HK', '3.3', '']
  expect(typed.map((text) => lotMeant(text, codes))).toEqual(meant)
})

test.each([
  ['each piece carries the whole lot', Array(9).fill(12.11), 12.11],
  ['one mistyped piece', [24.14, 24.14, 2414], 24.14],
  ['real parts', [3.2, 4.5], 7.7],
  ['the first to repeat', [2, 3, 3, 2], 3],
  ['noise', [12.110004, 12.11], 12.11],
  ['unusable values', [5, 0, -1, 'x'], 5],
  ['none', [], 0],
])('area of a lot from its pieces: %s', (_, pieces, area) => expect(SLArea.ofPieces(pieces)).toBeCloseTo(area, 9))
