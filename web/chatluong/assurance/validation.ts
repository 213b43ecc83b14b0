// The validation in force: the limits by which analysts are judged.
import { METHOD_VALIDATIONS } from '#records/laboratory-assurance'
import {
  activeOf,
  gradeFigures,
  FIRST_VALIDATION,
  MV_2023_DATA,
  MV_VERSION_INFO,
  tableInForce,
} from '#chatluong/assurance/core/validation-data'
import { db, doc, runTransaction, serverTimestamp, Timestamp } from '#utils/db'
import { validations } from './assurance-books'

export const activeValidation = () => activeOf(validations.rows)
export const activeValidationTable = () => tableInForce(validations.rows)
export const validationEntry = (indicator: string, grade?: string) =>
  gradeFigures(activeValidationTable(), indicator, grade)

/** The largest difference that two results of one sample may have. */
export const reproducibilityLimit = (indicator: string, grade?: string) => validationEntry(indicator, grade)?.R ?? null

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
