/*
 * Pins the verdict on repeated measurements, above all at its edges: a difference equal to the
 * limit, an unknown limit, a missing second result and rows left empty.
 */
import { expect, test } from 'vitest'
import { judgeEvaluation } from './evaluation'

const row = (lot: string, result1: number | null, result2: number | null) => ({ lot, sampleNo: 'a', result1, result2 })

test('what could not be judged has not passed; a difference equal to the limit has', () => {
  // 0.512 − 0.498 is 0.014 once rounded to four decimals, exactly the first limit below; unrounded
  // binary fractions could miss it.
  const good = row('1', 0.512, 0.498)
  expect(judgeEvaluation([good, row('', null, null)], 0.014)).toEqual({
    rows: [{ ...good, deviationR: 0.014, allowedR: 0.014, pass: true }],
    overallResult: 'pass',
  })
  expect(judgeEvaluation([good], 0.01).overallResult).toBe('fail')
  expect(judgeEvaluation([good], null).overallResult).toBe('fail')
  expect(judgeEvaluation([good, row('2', 0.5, null)], 0.03).overallResult).toBe('fail')
  expect(judgeEvaluation([row('', null, null)], 0.03)).toEqual({ rows: [], overallResult: null })
})
