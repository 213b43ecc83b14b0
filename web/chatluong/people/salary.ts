// The salary rows of a profile, which not everybody who opens it may read.
import { type LabSalary, salaryPath, type SalaryRow } from '#records/laboratory-people'
import { me } from '#utils/me'
import { mergedRows } from '#utils/together/merged-members'
import { db, doc, getDoc, runTransaction, serverTimestamp } from '#utils/db'

const mayReadSalary = (userId: string) => userId === me.id || me.sees('laboratory.canManageHR.private')

/** Undefined for those who may not know them. */
export async function salaryOf(userId: string): Promise<SalaryRow[] | undefined> {
  if (!mayReadSalary(userId)) return undefined
  const stored = (await getDoc(doc(db, salaryPath(userId)))).data() as LabSalary | undefined
  return stored?.heSoLuong ?? []
}

/** Writes what was changed here into the rows as they are stored. */
export const saveSalary = (userId: string, before: SalaryRow[], rows: SalaryRow[]) =>
  runTransaction(db, async (transaction) => {
    const place = doc(db, salaryPath(userId))
    const stored = ((await transaction.get(place)).data() as LabSalary | undefined)?.heSoLuong ?? []
    transaction.set(place, { heSoLuong: mergedRows(before, rows, stored), updatedAt: serverTimestamp() })
  })
