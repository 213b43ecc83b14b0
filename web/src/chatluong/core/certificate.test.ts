/*
 * Pins the text of a certificate's cells: limits written from a grade's specs, and a lot's results
 * written as a mean over a range or as one worst value. The last check puts both together in a
 * whole row.
 */
import { expect, test } from 'vitest'
import { certificateRows, certificateValue, limitText } from './certificate'
import { emptyLot } from './evaluate'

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
  // Decimals are filled up to two for 0.6, while the whole limits 4 and 1 stay bare.
  expect(
    (['dirtMax', 'nitrogenMax', 'lovibondMax', 'volatileMax'] as const).map((specKey) =>
      limitText({ specKey, specType: 'max' }, specs),
    ),
  ).toEqual(['0.05 max', '0.60 max', '4 max', '1 max'])
  expect(limitText({ specKey: 'priMin', specType: 'min' }, specs)).toBe('60.0 min')
  expect(limitText({ specKey: 'mooneyTarget', specType: 'range' }, specs)).toBe('60 +/- 7')
  // A limit that the specs don't have leaves the cell empty.
  expect(limitText({ specKey: 'ashMax', specType: 'max' }, specs)).toBe('')
})

test('a lot shows its mean over its range, or its worst value', () => {
  const lot = emptyLot('57', { PRI_pri: [68, 72, 75], BH: [0.31, 0.42], CB: [0.02, 0.02] })
  // 68, 72 and 75 have the mean 71.67, shown as 72; below it stand the lowest and the highest.
  expect(certificateValue(lot, { key: 'PRI', hasSubRows: true })).toBe('72\n68   75')
  expect(certificateValue(lot, { key: 'Po', hasSubRows: true })).toBe('-\n-')
  expect([
    certificateValue(lot, { key: 'BH' }),
    certificateValue(lot, { key: 'CB' }),
    certificateValue(lot, { key: 'MAU' }),
  ]).toEqual(['0.42', '0.020', '-'])
  expect(certificateRows([lot, lot], {})[0]).toEqual({
    cells: ['1. Dirt content', '0.020', '0.020', '', 'TCVN 6089'],
    beside: ['% wt'],
  })
})
