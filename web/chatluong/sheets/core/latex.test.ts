/*
 * Holds the latex rules to worked numbers, from the readings of one row up to the counts of a
 * year. Verdicts run through latexLots first and latexVerdict after it, the same path that
 * latexYear takes, so the order of rows and sheets matters: the last result counts. Rows and
 * samples come from helpers that share one lot number, and a case names only what differs.
 */
import { expect, test } from 'vitest'
import type { LatexSample } from '#records/laboratory-samples'
import type { TestRow } from '#records/laboratory-sheets'
import { computeRow, LATEX_INDICATORS_CONFIG, type LatexIndicator } from '#chatluong/terms/core/indicators'
import { latexLots, latexStatuses, latexVerdict, latexYear, nextLatexNumber, refileResults } from './latex'

const LOT = 'LTX261120-001'
const row = (more: object = {}): TestRow => ({ lot: LOT, sampleNo: 1, grade: 'Zudor AD', ...more })
/**
 * Alkalinity has a limit, so a lot without an ammonia result would stay pending, though no value
 * of it can fail the lot. VFA has no limit and is never waited for.
 */
const limits = { tscMin: 61.5, drcMin: 60, alkalinityMin: 0.6, kohMax: 0.7, mstMin: 650 }

// One portion is enough for TSC: 1.24 / 2 × 100 = 62. With two the mean counts: (62 + 61.5) / 2 =
// 61.75. KOH needs the TSC of the sample and has no result without it.
test.each([
  ['TSC', { m1: 2, k1: 1.24, m2: null, k2: null }, 62],
  ['TSC', { m1: 2, k1: 1.24, m2: 2, k2: 1.23 }, 61.75],
  ['NH3_PH', { N: 0.1, m: 5, V: 20.6 }, 0.7],
  ['VFA', { N: 0.01, m: 50, V: 1.3, TSC: 61.5, DRC: 60 }, 0.02],
  ['KOH', { N: 0.5, m: 81, V: 9.5, TSC: 61.5 }, 0.53],
  ['KOH', { N: 0.5, m: 81, V: 9.5, TSC: null }, null],
] as const)('%s of %o', (key, readings, result) => {
  const filled = row(readings)
  computeRow(LATEX_INDICATORS_CONFIG[key], filled)
  expect(filled.result).toBe(result)
})

test('a number that is in use is not proposed', () => {
  expect(nextLatexNumber(57, new Set(), '2026-11-20')).toBe('LTX261120-058')
  expect(nextLatexNumber(57, new Set(['LTX261120-058']), '2026-11-20')).toBe('LTX261120-059')
  // Three digits are the least width, not the most, so the count simply runs on past 999.
  expect(nextLatexNumber(999, new Set(), '2026-11-20')).toBe('LTX261120-1000')
})

const good = { TSC: 62, DRC: 60.5, NH3_PH: 0.7, KOH: 0.5, MST: 900 }
/**
 * A case replaces all rows of an indicator, so an empty list means that it was not measured at
 * all.
 */
const verdictOf = (rows: Partial<Record<LatexIndicator, TestRow[]>>) => {
  const measured = Object.entries(good).map(([indicator, result]) => [indicator, [row({ result })]] as const)
  const all = { ...Object.fromEntries(measured), ...rows }
  const lots = latexLots(Object.entries(all).map(([indicator, own]) => ({ indicator, rows: own })))
  return latexVerdict(lots.get(LOT)!, limits)
}
// A value on its limit passes: (61.5 − 61.5) × 1 is not below zero, while (0.71 − 0.7) × −1 is.
// Failure is looked for before gaps, so a failed lot is never pending. Practice rows give no
// value, which leaves TSC missing.
test.each([
  ['ammonia decides nothing', { TSC: [row({ result: 61.5 })], NH3_PH: [row({ result: 0.2 })] }, 'passed'],
  ['above its highest value', { KOH: [row({ result: 0.71 })] }, 'failed'],
  ['an empty row takes no result away', { TSC: [row({ result: 60 }), row({ sampleNo: 2 })] }, 'failed'],
  ['the last result counts', { TSC: [row({ result: 60 }), row({ sampleNo: 2, result: 62 })] }, 'passed'],
  ['what has a limit is not measured yet', { MST: [row()], VFA: [row({ result: 0.02 })] }, 'pending'],
  ['not measured, and failed already', { MST: [], KOH: [row({ result: 0.71 })] }, 'failed'],
  ['practice does not count', { TSC: [row({ result: 62, generated: true })] }, 'pending'],
])('verdict: %s', (_, rows, verdict) => expect(verdictOf(rows)).toBe(verdict))

const sample = (more: Partial<LatexSample> = {}): LatexSample => ({
  id: 'a',
  batchPKN: LOT,
  sampleDate: '2026-11-20',
  status: 'pending',
  ...more,
})
// A pH without ammonia answers for chkPH only. With nothing asked, any result completes the
// sample, and 0 is a result. Samples without a result of their own are left out of the answer,
// hence undefined.
test.each([
  [
    'one sheet answers for ammonia and pH',
    { chkNH3: true, chkPH: true },
    { NH3_PH: [row({ result: 0.7 })] },
    'completed',
  ],
  ['pH alone', { chkPH: true }, { NH3_PH: [row({ pH: 10.5 })] }, 'completed'],
  ['a test is missing', { chkTSC: true, chkMST: true }, { TSC: [row({ result: 62 })] }, 'testing'],
  ['nothing is asked', {}, { TSC: [row({ result: 0 })] }, 'completed'],
  ['no result yet', { chkTSC: true }, { TSC: [row({ result: null })] }, undefined],
  ['results of another lot', { chkTSC: true }, { TSC: [row({ lot: 'x', result: 62 })] }, undefined],
])('status: %s', (_, flags, rows: Partial<Record<string, TestRow[]>>, status) =>
  expect(latexStatuses([sample(flags)], (key) => rows[key] ?? [])[0]?.status).toBe(status),
)

test('the year counts its samples, also those without a number, by the grades of the book', () => {
  const sheet = (testDate: string, ...rows: TestRow[]) => ({ id: testDate, indicator: 'TSC', testDate, rows })
  const samples = [
    sample({ grade: 'Latex LA' }), // corrected after its tests
    sample({ batchPKN: '' }),
    sample({ batchPKN: 'b' }),
    sample({ batchPKN: 'old', sampleDate: '2025-12-31' }),
  ]
  // Newest first, as latexYear expects; it reverses them, so the 62 of the 21st replaces the 60 of
  // the 20th.
  const sheets = [
    sheet('2026-11-21', row({ result: 62 })),
    sheet('2026-11-20', row({ result: 60 }), row({ lot: 'b', result: 60 }), row({ lot: 'old', result: 62 })),
  ]
  // The sample's grade goes before the row's: 62 passes 61.5 for Latex LA but would fail the 63 of
  // the grade on the row. Lot b has no grade in the book, takes the row's and fails with 60.
  const limitsOf = (grade: string) => ({ tscMin: grade === 'Latex LA' ? 61.5 : 63 })
  expect(latexYear(samples, sheets, limitsOf, '2026-12-01')).toEqual({
    total: 3,
    passed: 1,
    failed: 1,
    waiting: 1,
  })
})

test('results follow their sample to another number and day, with their instruments', () => {
  const other = row({ lot: 'b', result: 60 })
  const sheet = {
    id: 'tsc-20',
    indicator: 'TSC',
    testDate: '2026-11-20',
    rows: [row({ result: 62 }), other],
    equipAssignments: [{ lots: [LOT, 'b'], equipNames: ['Cân 01'] }],
  }
  const from = { lot: LOT, day: '2026-11-20' }
  const idOf = () => 'tsc-21'
  // On another day the sheet is split: the old one keeps the other lot and its share of the
  // instruments, the new one gets a copy of that run for the moved lot alone. The old sheet comes
  // first.
  const [old, next] = refileResults([sheet], from, { lot: 'c', day: '2026-11-21' }, idOf)
  expect(old).toMatchObject({ id: 'tsc-20', rows: [other], equipAssignments: [{ lots: ['b'] }] })
  expect(next).toMatchObject({
    id: 'tsc-21',
    testDate: '2026-11-21',
    rows: [{ lot: 'c', result: 62 }],
    equipAssignments: [{ lots: ['c'], equipNames: ['Cân 01'] }],
  })
  // On the same day the lot is renamed in place, in rows and runs alike, and a single sheet comes
  // back.
  const [renamed, ...rest] = refileResults([sheet], from, { lot: 'c', day: from.day }, idOf)
  expect([renamed!.rows![0]!.lot, renamed!.equipAssignments![0]!.lots, rest]).toEqual(['c', ['c', 'b'], []])
})
