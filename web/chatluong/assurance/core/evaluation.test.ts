/*
 * Checks the verdict on repeated measurements and the joining of two people's edits. The tests
 * share one row builder with a fixed sample number, so the lot alone tells rows apart.
 */
import { expect, test } from 'vitest'
import type { Evaluation } from '#records/laboratory-assurance'
import { contentOf, judgeEvaluation, mergeContent } from './evaluation'

const row = (lot: string, result1: number | null, result2: number | null) => ({ lot, sampleNo: 'a', result1, result2 })

test('what could not be judged has not passed; a difference equal to the limit has', () => {
  const good = row('1', 0.512, 0.498)
  expect(judgeEvaluation([good, row('', null, null)], 0.014)).toEqual({
    rows: [{ ...good, deviationR: 0.014, allowedR: 0.014, pass: true }],
    overallResult: 'pass',
  })
  expect(judgeEvaluation([good], 0.01).overallResult).toBe('fail')
  expect(judgeEvaluation([good], null).overallResult).toBe('fail')
  // One missing result leaves its row without a deviation, and that row fails the whole
  // evaluation.
  expect(judgeEvaluation([good, row('2', 0.5, null)], 0.03).overallResult).toBe('fail')
  // Without any filled row there is no verdict at all, rather than a failure.
  expect(judgeEvaluation([row('', null, null)], 0.03)).toEqual({ rows: [], overallResult: null })
})

test('what two people type at the same time comes together, sample by sample', () => {
  const blank = row('1', null, null)
  const other = row('2', 0.4, null)
  const [before, mine, stored] = [
    { location: 'P1', rows: [blank, other] },
    { location: 'P1', rows: [{ ...blank, result1: 0.5 }, other, row('3', 1, 1)], conclusion: 'tốt' },
    { location: 'P2', rows: [{ ...blank, result2: 0.6 }] },
  ].map((one) => contentOf(one as Partial<Evaluation>))
  // Lot 1 takes one result from each side; lot 2, removed in the store and untouched by mine,
  // stays away.
  expect(mergeContent(before!, mine!, stored!)).toMatchObject({
    location: 'P2',
    conclusion: 'tốt',
    rows: [row('1', 0.5, 0.6), row('3', 1, 1)],
  })
})
