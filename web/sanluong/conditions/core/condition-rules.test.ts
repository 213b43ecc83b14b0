/*
 * Checks the pure rules for inventories with plain objects, without database or screen. The cases
 * follow the figures from typed text to stored values, then through the comparison of two periods
 * and of a whole history, and end with the map as a source. Missing and 0 are kept apart
 * throughout, as the rules depend on that difference.
 */
import { expect, test } from 'vitest'
import type { LotCondition } from '#records/lot-conditions'
import { changesByPeriod, checkTreeSum, diffRec, conditionFields, mapFigures } from './condition-rules'

const period = (asOf: string, more: Partial<LotCondition>) => ({ asOf, ...more }) as LotCondition

test('the four groups make up the total exactly, however they are written', () => {
  expect(checkTreeSum({ slcc: '700', slchuac: '200', slk1: 50, slk2: '50', caykk: '1.000' })).toMatchObject({
    ok: true,
    lech: 0,
  })
  expect(checkTreeSum({ slcc: 700, slchuac: 200, slk1: 50, slk2: 50, caykk: 990 })).toMatchObject({
    ok: false,
    lech: -10,
  })
})

test('nobody counted is not none; what is no number is refused', () => {
  expect(conditionFields({ ghiChu: ' x ' })).toMatchObject({ slcc: null, caykk: null, namCao: null, ghiChu: 'x' })
  // One counted group turns the others from null into 0, here slk1.
  expect(conditionFields({ slcc: '1.500', caykk: '1500', dienTich: '9,97' })).toMatchObject({
    slcc: 1500,
    slk1: 0,
    dienTich: 9.97,
  })
  expect(() => conditionFields({ slcc: '12a' })).toThrow('"12a" không phải là số.')
})

test.each([
  ['counted for the first time', {}, { caykk: 6800 }, [['moi', null]]],
  ['not counted this time', { caykk: 6800 }, {}, [['thieu', null]]],
  ['only written otherwise', { caykk: 5 }, { caykk: '5' as never }, []],
  [
    'changed',
    { caykk: 10, hangDat: 'I' },
    { caykk: 12, hangDat: 'II' },
    [
      ['doi', 2],
      ['doi', null],
    ],
  ],
  ['no noise of fractions', { dienTich: 0.1 }, { dienTich: 0.3 }, [['doi', 0.2]]],
  ['0 is a count', { slk1: 0 }, { slk1: 3 }, [['doi', 3]]],
])('two inventories: %s', (_, before, after, found) => {
  expect(diffRec(before, after).map(({ loai, delta }) => [loai, delta])).toEqual(found)
})

test('a history names real changes between neighbours of the last years', () => {
  const periods = [
    period('2026-01-01', { caykk: 90, slcc: 90 }),
    period('2024-01-01', { caykk: 100 }),
    period('2023-01-01', {}),
    period('2019-01-01', { caykk: 500 }),
  ]
  // Five years back from 2026-12-23 drops the 2019 period. From 2023 to 2024 caykk is new, not
  // changed, and so is slcc in 2026, which leaves one change.
  const found = changesByPeriod(periods, 5, '2026-12-23')
  expect(found.map(({ tu, den, thayDoi }) => [tu, den, thayDoi.map(({ k }) => k)])).toEqual([
    ['2024-01-01', '2026-01-01', ['caykk']],
  ])
})

test('a lot in several pieces begins with what they say together', () => {
  const piece = (properties: object) => ({ type: 'Feature', properties, geometry: null }) as never
  const features = [
    piece({ MALO: 'VA-1.1-2014', SLCC: 100, SLK1: 3, CAYKK: '110' }),
    piece({ malo: 'VA1.12014', SLCC: 50, SKL1: 2, caykk: 55, HANGDAT: 'IIa' }),
    piece({ MALO: 'VA1.22014', SLCC: 999 }),
  ]
  const map = { type: 'FeatureCollection' as const, features }
  // Both spellings of the code meet in one key, so the first two pieces add up: 100 + 50, 3 + 2
  // and 110 + 55. The third belongs to another lot.
  expect(mapFigures(map, 'va1.12014')).toMatchObject({ slcc: 150, slk1: 5, caykk: 165, hangDat: 'IIa', _manh: 2 })
  expect(mapFigures(map, 'XX')).toBeNull()
})
