/*
 * These checks fix the exact texts that a certificate and the screen show for a lot, down to
 * decimals and line breaks. Lots are made by `emptyLot` with only the readings that a case needs,
 * so every other indicator shows how missing results look. Printed limits and values come first,
 * then the figures that are judged against the grade.
 */
import { expect, test } from 'vitest'
import { certificateRows, certificateValue, decidingValues, limitText } from './certificate'
import { emptyLot } from '#chatluong/verdicts/core/evaluate'

test('limits are written as certificates have them', () => {
  const specs = {
    dirtMax: 0.05,
    nitrogenMax: 0.6,
    lovibondMax: 4,
    volatileMax: 1,
    priMin: 60,
    mooneyTarget: 60,
    mooneyTolUp: 7,
  }
  // Below 1 a maximum gets two decimals, so 0.6 reads "0.60"; from 1 on the number stands as it
  // is.
  expect(
    (['dirtMax', 'nitrogenMax', 'lovibondMax', 'volatileMax'] as const).map((specKey) =>
      limitText({ specKey, specType: 'max' }, specs),
    ),
  ).toEqual(['0.05 max', '0.60 max', '4 max', '1 max'])
  expect(limitText({ specKey: 'priMin', specType: 'min' }, specs)).toBe('60.0 min')
  expect(limitText({ specKey: 'mooneyTarget', specType: 'range' }, specs)).toBe('60 +/- 7')
  // `specs` has no `ashMax`, and a missing limit is an empty text, not a zero.
  expect(limitText({ specKey: 'ashMax', specType: 'max' }, specs)).toBe('')
})

test('a lot shows its mean over its range, or its worst value', () => {
  const lot = emptyLot('57', { PRI_pri: [68, 72, 75], BH: [0.31, 0.42], CB: [0.02, 0.02] })
  // The mean, 215 / 3 = 71.67, is rounded only when written.
  expect(certificateValue(lot, { key: 'PRI', hasSubRows: true })).toBe('72\n68   75')
  expect(certificateValue(lot, { key: 'Po', hasSubRows: true })).toBe('-\n-')
  expect([
    certificateValue(lot, { key: 'BH' }),
    certificateValue(lot, { key: 'CB' }),
    certificateValue(lot, { key: 'MAU' }),
  ]).toEqual(['0.42', '0.020', '-'])
  // Rounded before the statistics it would read 0.41, beyond the limit that the lot has kept.
  expect(certificateValue(emptyLot('58', { TRO: [0.384, 0.385, 0.385, 0.386] }), { key: 'TRO' })).toBe('0.39')
  expect(certificateRows([lot, lot], {})[0]).toEqual({
    name: '1. Dirt content',
    values: ['0.020', '0.020'],
    limit: '',
    method: 'TCVN 6089',
    beside: ['% wt'],
  })
})

test('on the screen the deciding value of each indicator is marked by the limits of the grade', () => {
  const lot = emptyLot('59', { CB: [0.02, 0.04], PRI_pri: [58, 72], MAU: [3, 4.5], ML: [58, 61, 66] })
  const specs = { dirtMax: 0.05, priMin: 60, mooneyTarget: 60, mooneyTolerance: 5 }
  const shown = (more = {}) =>
    decidingValues(lot, { ...specs, ...more }).map(({ text, kept, limit }) => [text, kept, limit])
  // In the order of the `deciding` list. The upper figure 0.072 is beyond 0.05 although both dirt
  // readings are within it. Colour has no limit here, so 4.5 stays unjudged. Mooney may reach 60 +
  // 5 = 65, so 66 fails.
  expect(shown()).toEqual([
    ['0,072', false, '0,05 max'],
    ['', undefined, ''],
    ['', undefined, undefined],
    ['', undefined, undefined],
    ['', undefined, undefined],
    ['58', false, undefined],
    ['4,5', undefined, undefined],
    ['66,0', false, undefined],
  ])
  // The upward tolerance goes before the general one: up to 67 is allowed, and 66 is kept.
  expect(shown({ mooneyTolUp: 7, mooneyTolDown: 5 }).at(-1)).toEqual(['66,0', true, undefined])
})
