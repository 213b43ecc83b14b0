/*
 * Checks which quantity version covers a lot, and how a season's results lead to a phase and an
 * inspection mode. Short strings stand for histories: one letter is one lot, numbered and dated by
 * its position in March 2026. They become tracking records and samples, chainOf joins the two, and
 * phaseOf or modeOf reads the chain.
 */
import { expect, test } from 'vitest'
import type { QtyRule, Tracking } from '#records/laboratory-plan'
import type { SvrSample } from '#records/laboratory-samples'
import { ANY_NUMBER, productionNumber, RuleBook } from './quantity-rules'
import { trackingId, chainOf, modeOf, phaseOf, seasonStart } from './sampling-chain'

const rule = (qty: number, fromDate: string, more: Partial<QtyRule> = {}): QtyRule => ({
  id: `${qty}`,
  factory: 'N',
  grade: 'SVR 3L',
  indicator: 'chkCB',
  qty,
  fromBatchNM: 0,
  fromDate,
  reason: 'x',
  createdAt: fromDate,
  createdBy: null,
  createdByName: '',
  ...more,
})
/**
 * The number goes through productionNumber, so "120A" counts as 120.
 */
const inForce = (rules: QtyRule[], day: string, number: unknown = '1') =>
  new RuleBook(rules).inForce('N', 'SVR 3L', '', 'chkCB', { day, number: productionNumber(number) })?.qty

test('the latest version that covers a lot is in force; a withdrawn one gives way to the one before', () => {
  const byNumber = rule(6, '2026-03-01', { fromBatchNM: 120 })
  const rules = [rule(13, '2026-01-01'), byNumber]
  // A numbered version looks only at the year of its date, so it covers lot 120 in February
  // although it is dated March.
  expect(inForce(rules, '2026-02-01', '120A')).toBe(6)
  expect(inForce(rules, '2026-05-01', '119')).toBe(13)
  // In a later year it covers the lot whatever its number, even 1.
  expect(inForce(rules, '2027-01-02', '1')).toBe(6)
  expect(inForce(rules, '2025-12-31', '500')).toBeUndefined()
  expect(inForce(rules, '', '500')).toBeUndefined()
  // ANY_NUMBER would satisfy the numbered version, so 13 shows that archiving took it out.
  expect(inForce([rules[0]!, { ...byNumber, archivedAt: 'now' }], '2026-05-01', ANY_NUMBER)).toBe(13)
  // With equal start dates the later createdAt wins; the rules are given in the opposite order so
  // that the sorting matters.
  expect(
    inForce([rule(5, '2026-01-01', { createdAt: '2' }), rule(4, '2026-01-01', { createdAt: '1' })], '2026-01-01'),
  ).toBe(5)
})

/**
 * Days are compared as text, so the zero in front is needed.
 */
const day = (at: number) => `2026-03-${String(at).padStart(2, '0')}`
/**
 * A "?" gets no record; its sample alone puts it into the chain, as pending.
 */
const tracked = (results: string) =>
  results.split('').flatMap((result, at): Tracking[] =>
    result === '?'
      ? []
      : [
          {
            id: `auto_N_SVR_3L_none_${at + 1}`,
            factory: 'N',
            grade: 'SVR 3L',
            lotPKN: String(at + 1),
            sampleDate: day(at + 1),
            result: result === 'A' ? 'A' : 'NA',
          },
        ],
  )
const samples = (count: number): SvrSample[] =>
  Array.from({ length: count }, (_, at) => ({
    id: `${at}`,
    factory: 'N',
    grade: 'SVR 3L',
    batchPKN: String(at + 1),
    sampleDate: day(at + 1),
  }))
/** A: accepted, x: not, ?: still waiting. */
const chain = (results: string, more: Partial<Parameters<typeof chainOf>[1]> = {}) =>
  chainOf(
    { factory: 'N', grade: 'SVR 3L', source: '' },
    { from: '2026-01-01', to: '2027-01-01', ...more },
    { records: tracked(results), samples: samples(results.length), isInternal: () => false, isFullyTested: () => true },
  )

test('ten good lots in a row earn fewer samples; a waiting lot breaks the run, bad ones tighten the inspection', () => {
  expect(phaseOf(chain('AAAAAAAAAA'))).toBe(2)
  // Nine, a break and nine again: the longest run stays under 10.
  expect(phaseOf(chain('AAAAAAAAA?AAAAAAAAA'))).toBe(1)
  // The longest run counts, so a later bad lot does not undo phase 2.
  expect(phaseOf(chain('AAAAAAAAAAx'))).toBe(2)
  // Lot 10 itself is left out, which leaves nine.
  expect(phaseOf(chain('AAAAAAAAAAA', { before: '2026/10', to: day(10) }))).toBe(1)
  expect(phaseOf(chain('AAAAAAAAAAA', { from: day(3) }))).toBe(1)
  const mode = (results: string) => modeOf(chain(results))
  // Two bad lots within five tighten, five accepted in a row relax, and a pending lot is not
  // accepted. After phase 2 has begun, one bad lot ends the reduced mode, and a new run does not
  // bring it back.
  expect(['x', 'AxAx', 'AxAxAAAAA', 'AxAxAAAA?', 'AAAAAAAAAA', 'AAAAAAAAAAxAAAAAAAAAAA'].map(mode)).toEqual([
    'normal',
    'tight',
    'normal',
    'tight',
    'reduced',
    'normal',
  ])
})

test('seasons begin with their own day, else with the year; a record’s id names its lot', () => {
  const seasons = [{ factory: 'N', startDate: '2026-05-01' }]
  // A season lasts until the next one begins, so February 2027 still belongs to May 2026.
  expect(['2026-04-30', '2026-05-01', '2027-02-01'].map((one) => seasonStart(seasons, 'N', one))).toEqual([
    '2026-01-01',
    '2026-05-01',
    '2026-05-01',
  ])
  expect(seasonStart(seasons, 'M', '2026-08-15')).toBe('2026-01-01')
  // Without a year the id holds the lot number alone, and a missing source becomes "none".
  expect(trackingId({ factory: 'F1', grade: 'SVR 3L', lotPKN: 1234 })).toBe('auto_F1_SVR_3L_none_1234')
})
