// How an analyst's repeated measurements are judged: the difference of the two may not exceed the method's limit.
import type { Evaluation, EvaluationRow } from '#records/laboratory-assurance'
import { round } from '#utils/numbers'
import { lacking } from '#chatluong/frame/core/lacking'
import { mergeEntries } from '#chatluong/frame/core/merge'
import { isEqual } from '#utils/together/merge'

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

/** What an evaluation needs before it says anything about an analyst: unsigned until then. */
export const evaluationLacks = ({ performerId, indicator, rows = [] }: Partial<Evaluation>) =>
  lacking([
    [performerId, 'người được đánh giá'],
    [indicator, 'chỉ tiêu'],
    [rows.some(({ result1, result2 }) => isNumber(result1) && isNumber(result2)), 'kết quả'],
  ])

const fields = ['evalDate', 'location', 'indicator', 'grade', 'performerId', 'evaluatorId', 'conclusion'] as const
/** What people type. */
type Texts = Record<(typeof fields)[number], string>
export type EvaluationContent = Texts & { rows: TypedRow[] }

export function contentOf(one: Partial<Evaluation>): EvaluationContent {
  const texts = Object.fromEntries(fields.map((field) => [field, one[field] ?? ''])) as Texts
  const rows = (one.rows ?? []).map(({ lot, sampleNo, result1, result2 }) => ({ lot, sampleNo, result1, result2 }))
  return { ...texts, rows }
}
export const isSameContent = (one: Partial<Evaluation>, other: Partial<Evaluation>) =>
  isEqual(contentOf(one), contentOf(other))

/** By lot and sample; the same pair may stand in several rows. */
function bySample(rows: readonly TypedRow[]) {
  const keyed: Record<string, TypedRow> = {}
  for (const row of rows) {
    let key = `${row.lot}/${row.sampleNo}`
    while (key in keyed) key += '+'
    keyed[key] = row
  }
  return keyed
}

/** What one person typed, put into what others have stored meanwhile. */
export function mergeContent(before: EvaluationContent, mine: EvaluationContent, stored: EvaluationContent) {
  const { rows: _rows, ...texts } = mergeEntries<unknown>(before, mine, stored)
  const isOld = isEqual(stored.rows, before.rows)
  const [was, is, now] = [before.rows, mine.rows, stored.rows].map(bySample)
  const rows = isOld ? mine.rows : Object.values(mergeEntries<TypedRow>(was, is, now))
  return { ...texts, rows } as EvaluationContent
}
