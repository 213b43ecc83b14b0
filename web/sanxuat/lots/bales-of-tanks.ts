// What a tank still has for lots, as the server knows it in the moment of a save.
import { gradeKey } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { baleLines, lotsOfTanks } from '#sanxuat/bales/core/tank-lots'
import { lotBales, lotGrade } from './core/finished-lots'
import { collection, db, doc, FieldPath, getDocsFromServer, query, type Transaction, where } from '#utils/db'
import { sum } from '#utils/numbers'

export type TankBales = readonly [tank: string, bales: number]

async function found<Row>(name: string, ...how: Parameters<typeof where>) {
  const { docs } = await getDocsFromServer(query(collection(db, name), where(...how)))
  return docs.map((one) => ({ ...one.data(), id: one.id }) as Row)
}

/** What lots hold of a batch: those that the factory counted, and those that the traceability page made of its blending tank. */
async function heldOfBatch({ id, sourceTankId }: ProductionBatch) {
  const [counted, named] = await Promise.all([
    found<FinishedLot>(FINISHED_LOTS, new FieldPath('hoBanh', id), '>', 0),
    sourceTankId ? found<FinishedLot>(FINISHED_LOTS, 'blendingRefs', 'array-contains', sourceTankId) : [],
  ])
  const lots = [...new Map([...counted, ...named].map((lot) => [lot.id, lot])).values()]
  const tanks = [...new Set(named.flatMap(({ blendingRefs = [] }) => blendingRefs))].slice(0, VALUES_PER_QUERY)
  const batches = tanks.length ? await found<ProductionBatch>(PRODUCTION_BATCHES, 'sourceTankId', 'in', tanks) : []
  return lotsOfTanks(lots, batches).get(id)
}
const VALUES_PER_QUERY = 30 // values of one `in`

/** Bales of a grade that no lot holds. First the batch: lots that others write after that change it, and the commit fails. */
export async function leftIn(transaction: Transaction, id: string, product?: string) {
  const stored = (await transaction.get(doc(db, PRODUCTION_BATCHES, id))).data()
  const batch = stored && ({ ...stored, id } as ProductionBatch)
  if (!batch || batch.deletedAt) throw new Error('Hồ vừa bị xóa. Xem lại rồi làm lại.')
  const lines = baleLines(batch, await heldOfBatch(batch))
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
      throw new Error(`Hồ ${name} chỉ còn ${left} bành, số khác đã vào lô: đọc lại sổ lô rồi xem lại số bành.`)
  })
  await Promise.all(checks)
}

/** The bales by compartment after the lot's count was corrected: the largest share gives or takes the difference first. */
function recounted(hoBanh: Readonly<Record<string, number>>, difference: number): Record<string, number> {
  const next = { ...hoBanh }
  for (const [id, bales] of Object.entries(hoBanh).sort(([, one], [, other]) => other - one)) {
    const change = Math.max(difference, -bales)
    next[id] = bales + change
    difference -= change
  }
  return next
}

/**
 * The bales by tank after the lot's count was corrected. Bales taken out are not left in their tank again: they may have gone into
 * another lot, or were never there (`heldOf`). Those added are taken from what the lot's own tank has left. A compartment's
 * bales are typed with the lot, and follow it.
 */
export async function balesAfter(transaction: Transaction, lot: FinishedLot, bales: number) {
  const { hoBanh = {}, blendingRefs = [] } = lot
  const difference = bales - (lotBales(lot) ?? 0)
  const [largest = ''] = Object.keys(hoBanh).sort((one, other) => hoBanh[other]! - hoBanh[one]!)
  if (blendingRefs.includes(largest)) return recounted(hoBanh, difference)
  const added = Math.min(difference, bales - sum(Object.values(hoBanh)))
  if (!largest || added <= 0) return hoBanh
  const { left } = await leftIn(transaction, largest, lotGrade(lot))
  return { ...hoBanh, [largest]: hoBanh[largest]! + Math.min(added, left) }
}
