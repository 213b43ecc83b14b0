// A deleted lot back into the book, unless its bales lie in other lots by now.
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { db, deleteField, doc, getDocFromServer } from '#utils/db'
import { today } from '#utils/dates'
import { modules } from '#utils/modules'
import { gradeKey, lotGrade, lotYear } from './core/finished-lots'
import { baleLines } from '#sanxuat/bales/core/tank-lots'
import { takenBy } from './core/top-up'
import { loadLots, takeNumbers } from './lot-book'

/** What the tanks of a lot gave of its grade; undefined for a tank whose bales nobody counted. */
async function balesOfTanks(lot: FinishedLot) {
  const found = await Promise.all(
    Object.keys(lot.hoBanh ?? {}).map(async (id) => {
      const batch = (await getDocFromServer(doc(db, PRODUCTION_BATCHES, id))).data() as ProductionBatch | undefined
      const lines = batch ? baleLines(batch) : []
      const own = lines.filter(({ grade }) => gradeKey(grade) === gradeKey(lotGrade(lot)))
      return [id, lines.length ? own.reduce((sum, { banh }) => sum + banh, 0) : undefined] as const
    }),
  )
  return Object.fromEntries(found)
}

/** Answers the lots that hold what it had; then it stays where it is. */
export async function unbinLot(lot: FinishedLot): Promise<FinishedLot[]> {
  const tanks = await balesOfTanks(lot)
  const { product, materialSource } = lot
  const factory = lot.factory || modules.currentFactory || ''
  const year = lotYear(lot) ?? Number(today().slice(0, 4))
  // In line with whoever packs lots of the same series now.
  return takeNumbers({ factory, year, product, materialSource }, { count: 0 }, async (transaction) => {
    const found = takenBy(lot, await loadLots(), tanks)
    if (!found.length)
      transaction.update(doc(db, FINISHED_LOTS, lot.id), { deletedAt: deleteField(), deletedBy: deleteField() })
    return found
  })
}
