// How an analyst's repeated measurements are judged: the difference of the two may not exceed the method's limit.
import type { Evaluation, EvaluationRow } from '#records/laboratory-assurance'
import { round } from '#utils/numbers'

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

export type TypedRow = Pick<EvaluationRow, 'lot' | 'sampleNo' | 'result1' | 'result2'>

/** Compared as it is shown, with four decimals. */
export function judgeRow({ lot, sampleNo, result1, result2 }: TypedRow, allowedR: number | null): EvaluationRow {
  const deviationR = isNumber(result1) && isNumber(result2) ? round(Math.abs(result1 - result2), 4) : null
  const pass = deviationR !== null && allowedR !== null && deviationR <= allowedR
  return { lot: lot.trim(), sampleNo: sampleNo.trim(), result1, result2, deviationR, allowedR, pass }
}

/** Both results and the limit are known. */
export const isJudged = ({ deviationR, allowedR }: EvaluationRow) => deviationR !== null && allowedR !== null

/** The rows that are stored, and the verdict: a row that could not be judged has not passed. */
export function judgeEvaluation(typed: readonly TypedRow[], allowedR: number | null) {
  const rows = typed
    .map((row) => judgeRow(row, allowedR))
    .filter(({ lot, result1, result2 }) => lot || isNumber(result1) || isNumber(result2))
  const overallResult: Evaluation['overallResult'] = rows.length
    ? rows.every(({ pass }) => pass)
      ? 'pass'
      : 'fail'
    : null
  return { rows, overallResult }
}
