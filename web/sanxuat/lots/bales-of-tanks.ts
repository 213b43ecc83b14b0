// What a tank still has for lots, as the server knows it in the moment of a save.
import { gradeKey } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { baleLines, lotsOfTanks } from '#sanxuat/bales/core/tank-lots'
import { collection, db, doc, FieldPath, getDocsFromServer, query, type Transaction, where } from '#utils/db'
import { sum } from '#utils/numbers'

export type TankBales = readonly [tank: string, bales: number]

/** Lots that hold bales of a tank. */
async function lotsWith(tank: string) {
  const { docs } = await getDocsFromServer(
    query(collection(db, FINISHED_LOTS), where(new FieldPath('hoBanh', tank), '>', 0)),
  )
  return docs.map((one) => ({ ...one.data(), id: one.id }) as FinishedLot)
}

/** Bales of a grade that no lot holds. First the batch: lots that others write after that change it, and the commit fails. */
export async function leftIn(transaction: Transaction, id: string, product?: string) {
  const batch = (await transaction.get(doc(db, PRODUCTION_BATCHES, id))).data() as ProductionBatch | undefined
  if (!batch || batch.deletedAt) throw new Error('Hồ vừa bị xóa. Xem lại rồi làm lại.')
  const lines = baleLines(batch, lotsOfTanks(await lotsWith(id)).get(id))
  const left = sum(lines.map(({ grade, remain }) => (!product || gradeKey(grade) === gradeKey(product) ? remain : 0)))
  return { left, name: batch.batchNo || id }
}

/**
 * Two machines may pack the bales of a tank at the same moment. Called within the transaction that writes the lots, and in
 * line with others of the series, so that nobody packs them in between.
 */
export async function checkTanks(transaction: Transaction, tanks: readonly TankBales[], product?: string) {
  const wanted = new Map<string, number>()
  for (const [tank, bales] of tanks) wanted.set(tank, (wanted.get(tank) ?? 0) + bales)
  const checks = [...wanted].map(async ([id, bales]) => {
    const { left, name } = await leftIn(transaction, id, product)
    if (bales > left)
      throw new Error(`Hồ ${name} chỉ còn ${left} bành chưa xếp lô: xem lại số bành, hoặc bớt ở lô khác trước.`)
  })
  await Promise.all(checks)
}

/** What lots hold of tanks beyond the bales that these gave: a count was lowered after the packing. */
export async function neverGiven(transaction: Transaction, tanks: readonly string[]): Promise<Record<string, number>> {
  const found = tanks.map(async (id) => {
    const batch = (await transaction.get(doc(db, PRODUCTION_BATCHES, id))).data() as ProductionBatch | undefined
    if (!batch) return [id, 0] as const // a compartment's bales are typed with the lot
    const held = lotsOfTanks(await lotsWith(id)).get(id) ?? []
    const given = baleLines(batch).reduce((sum, { banh }) => sum + banh, 0)
    return [id, given && held.reduce((sum, { bales }) => sum + bales, 0) - given] as const
  })
  return Object.fromEntries((await Promise.all(found)).map(([id, more]) => [id, Math.max(0, more)]))
}
