/*
 * Checks the period figures against the live module lists, with no mocks. Some tests put rows into
 * the packing, sample or sheet lists and then ask the functions that read them; others hand over a
 * lot built on the spot. Because those lists and the counter of unweighed lots outlive a test,
 * both are emptied after each one.
 */
import { afterEach, expect, test } from 'vitest'
import { emptyLot } from '#chatluong/verdicts/core/evaluate'
import { baleList } from '#chatluong/catalogs/packing-types'
import { sampleList } from '#chatluong/samples/samples'
import { sheetLists } from '#chatluong/sheets/sheets'
import { factorySheet } from './statistics-company'
import { monthsAsked } from './statistics-group'
import { reportedFactory, lotTonsOf, type CountedLot, outcomeOf, sampleCounts, unweighed } from './statistics-period'

// A row left behind would be read by the next test, and a counter left at 1 would break the check
// that starts from 0.
afterEach(() => {
  for (const list of [baleList, sampleList, sheetLists.SVR]) for (const { id } of list.rows) list.drop(id)
  unweighed.lots = 0
})

test('both lines of a site report as one factory, under old codes too', () => {
  // The last code, XX, belongs to no site, so the code itself comes back in place of a name.
  const codes = ['A1', 'A2', 'NMVALT', 'A02', 'A3', 'A4', 'NMMO', 'A01', 'morith', 'XX']
  expect(codes.map(reportedFactory).join()).toBe('Veloa,Veloa,Veloa,Veloa,Morith,Morith,Morith,Morith,Morith,XX')
})

test('a lot weighs what is known of it; the usual weight is counted', () => {
  baleList.put('b35', { baleWeight: '35', balesPerPackage: 36, packagesPerLot: 4 })
  const packing = { baleWeight: 33.33, balesPerPackage: 36, packagesPerLot: 4 }
  expect(lotTonsOf({ lotWeightTon: 5.1, ...packing })).toBe(5.1)
  // A lot weight of 0 counts as not entered. The sample's own packing comes next: 33.33 × 36 × 4 =
  // 4799.52 kg, rounded to 4.8 t. It wins over the bale type b35, which would give 5.04.
  expect(lotTonsOf({ lotWeightTon: 0, ...packing, baleTypeId: 'b35' })).toBe(4.8)
  // Without bale and package counts the sample's packing gives 0, so the bale type steps in whole,
  // with its own bale weight: 35 × 36 × 4 = 5040 kg.
  expect(lotTonsOf({ lotWeightTon: 0, baleWeight: 33.33, baleTypeId: 'b35' })).toBe(5.04)
  // Array items are evaluated from left to right, so the counter is read before and after the
  // call. The first 0 also shows that the three lots above were not counted as unweighed.
  expect([unweighed.lots, lotTonsOf({}), unweighed.lots]).toEqual([0, 4.8, 1])
})

test('a failed lot falls to the best grade for which it has all results', () => {
  const results = { CB: [0.02], TRO: [0.3], BH: [0.3], NITO: [0.3], PRI_po: [40], PRI_pri: [55], MAU: [3] }
  // What a case passes as `more` replaces the shared results, because it is spread after them.
  const lot = (grade: string, more = {}) => ({ ...emptyLot('1', { ...results, ...more, grade }), nm: '', testDate: '' })
  expect(outcomeOf(lot('SVR 3L', { PRI_pri: [80] }))).toEqual({ outcome: 'pass' })
  // Without a Mooney viscosity nobody knows whether it would do as SVR 10CV.
  expect(outcomeOf(lot('SVR 3L'))).toEqual({ outcome: 'rh', target: 'SVR 10' })
  expect(outcomeOf(lot('SVR 3L', { CB: [0.9] }))).toEqual({ outcome: 'nl' })
  expect(outcomeOf(lot('SVR 20*'))).toEqual({ outcome: 'nl' })
  expect(outcomeOf({ ...emptyLot('1', { grade: 'SVR 3L' }), nm: '', testDate: '' })).toEqual({ outcome: 'pending' })
})

test('the tonnes of a year add up, and lots that wait are in none of them', () => {
  // The cast lets a lot carry just the four fields that the sheet is built from here.
  const lot = (month: number, outcome: string, grade = 'SVR 5') => ({ month, outcome, grade, tons: 4.8 }) as CountedLot
  // Five lots of 4.8 t, of which the pending one is left out: 4 × 4.8 = 19.2 t.
  const counted = [lot(1, 'pass'), lot(1, 'rh'), lot(3, 'nl', 'SVR 20*'), lot(3, 'pass', 'SVRCV60'), lot(3, 'pending')]
  const sheet = factorySheet('Veloa', counted, 4)
  expect(sheet.cols).toEqual(['SVRCV60', 'SVR 5'])
  // One row a month, from 1 to 4. Months 1 and 3 hold two lots each, 9.6 of 19.2 t, thus 50
  // percent; the empty months repeat the running total.
  expect(sheet.dataRows.map(({ cumTotal, pct }) => [cumTotal, pct])).toEqual([
    [9.6, 50],
    [9.6, 0],
    [19.2, 50],
    [19.2, 0],
  ])
  expect([sheet.grandPass, sheet.grandRH, sheet.grandNL, sheet.grandTotal]).toEqual([9.6, 4.8, 4.8, 19.2])
  // Months given backwards are put in order, and a 0 for the second means the first month alone.
  expect([monthsAsked(5, 3), monthsAsked(5, 0)]).toEqual([
    [3, 5],
    [5, 5],
  ])
})

test('a sample that was tested twice counts once', () => {
  sampleList.put('s', { batchPKN: '7', sampleDate: '2026-12-01', prepDate: '2026-12-03' })
  const row = (sampleNo: number, result: number | null, more = {}) => ({ lot: '7', sampleNo, result, ...more })
  // Samples 1 and 2 remain with three rows between them; the row without a result and the archived
  // one drop out.
  const rows = [row(1, 3), row(1, 3.5), row(2, 4), row(3, null), row(4, 5, { archived: true })]
  sheetLists.SVR.put('m', { indicator: 'MAU', testDate: '2026-12-03', rows })
  expect(sampleCounts('2026/7').MAU).toEqual({ samples: 2, rows: 3 })
})
