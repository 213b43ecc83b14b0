// Froth and tank bottoms that a batch gives to the accumulation channel of its line group, or takes back. No screens in it.
import { COAGULUM_STORAGE, coagulumStorageId } from '#records/coagulum-storage'
import { thisMoment } from '#utils/dates'
import { db, doc, increment, type Transaction } from '#utils/db'

export type Person = { id?: string | null } | null | undefined

const refOf = (factory: string, lineGroup: string) => doc(db, COAGULUM_STORAGE, coagulumStorageId(factory, lineGroup))

/** Reads what the change needs; the answer writes it. A transaction reads everything before it writes. */
export async function accumulate(
  transaction: Transaction,
  factory: string | undefined,
  lineGroup: string | undefined,
  kg: number,
  user: Person,
): Promise<() => void> {
  if (!factory || !lineGroup || !kg) return () => {}
  const ref = refOf(factory, lineGroup)
  const stored = await transaction.get(ref)
  const now = thisMoment().toISOString()
  const changed = { updatedAt: now, updatedBy: user?.id ?? null }
  return () => {
    if (stored.exists()) transaction.update(ref, { totalKl: increment(kg), ...changed })
    else if (kg > 0)
      transaction.set(ref, { factory, lineGroup, status: 'tich_luy', totalKl: kg, createdAt: now, ...changed })
  }
}
