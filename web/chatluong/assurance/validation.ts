// The validation in force: the limits by which analysts are judged.
import { METHOD_VALIDATIONS, type MethodValidation, type ValidationEntry } from '#records/laboratory-assurance'
import {
  _mvGradeKey,
  byGrade,
  FIRST_VALIDATION,
  MV_2023_DATA,
  MV_VERSION_INFO,
} from '#chatluong/assurance/core/validation-data'
import { db, doc, runTransaction, serverTimestamp, Timestamp } from '#utils/db'
import { validations } from './assurance-books'

/** Should there be two, the one that was approved last. */
export const _getActiveMV = () =>
  validations.rows
    .filter(({ status }) => status === 'active')
    .sort((a, b) => (b.decision?.approvedAt ?? '').localeCompare(a.decision?.approvedAt ?? ''))[0]

/** Table and heading in force: those that come with the system while no version is active. */
export function activeTable(): Pick<MethodValidation, 'data' | 'version' | 'effectiveDate' | 'decisionRef'> {
  const active = _getActiveMV()
  return active?.data ? active : { ...MV_VERSION_INFO, data: MV_2023_DATA }
}

/** A grade without figures of its own goes by the indicator's first. */
export function _getMVEntry(indicator: string, grade?: string): ValidationEntry | null {
  const entries = activeTable().data[indicator] ?? {}
  const key = _mvGradeKey(grade)
  return (key !== null && entries[key]) || byGrade(entries)[0]?.[1] || null
}

/** The largest difference that two results of one sample may have. */
export const _getR = (indicator: string, grade?: string) => _getMVEntry(indicator, grade)?.R ?? null

/** Gives an empty register its first version; after a failed reading nobody knows whether it is empty. */
export async function seedMethodValidation() {
  if (validations.rows.length || validations.problem) return
  const first = { ...MV_VERSION_INFO, status: 'active' as const, data: MV_2023_DATA }
  try {
    await runTransaction(db, async (transaction) => {
      const place = doc(db, METHOD_VALIDATIONS, FIRST_VALIDATION)
      if (!(await transaction.get(place)).exists()) transaction.set(place, { ...first, createdAt: serverTimestamp() })
    })
    if (!validations.byId(FIRST_VALIDATION))
      validations.rows.push({ ...first, id: FIRST_VALIDATION, createdAt: Timestamp.now() })
  } catch (error) {
    console.warn('seedMethodValidation:', (error as Error).message)
  }
}
