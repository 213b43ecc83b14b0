// A deleted lot back into the book, unless its bales lie in other lots by now.
import { gradeKey } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { db, deleteField, doc, getDocFromServer } from '#utils/db'
import { thisYear } from '#utils/dates'
import { modules } from '#utils/modules'
import { lotCode, lotGrade, lotYear, makeLotCode } from './core/finished-lots'
import { baleLines } from '#sanxuat/bales/core/tank-lots'
import { takenBy } from './core/top-up'
import { doubleOf, loadLots, takeNumbers } from './lot-book'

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

/**
 * `taken`: the lots that hold what it had; then it stays where it is. `code`: its name from now on, the next free one where its
 * number was given again.
 */
export async function unbinLot(lot: FinishedLot): Promise<{ taken: FinishedLot[]; code: string }> {
  const tanks = await balesOfTanks(lot)
  const { product, materialSource } = lot
  const factory = lot.factory || modules.currentFactory || ''
  const year = lotYear(lot) ?? thisYear()
  // Its number was free meanwhile. Bought lots keep those of their makers.
  const isGiven = !lot.isRange && lot.origin !== 'external' && !!(await doubleOf({ ...lot, factory, year }))
  const count = isGiven ? 1 : 0
  // In line with whoever packs lots of the same series now.
  return takeNumbers({ factory, year, product, materialSource }, { count }, async (transaction, number) => {
    const taken = takenBy(lot, await loadLots(), tanks)
    const code = isGiven ? makeLotCode(number, undefined, /\D*$/.exec(lotCode(lot))![0]) : lotCode(lot)
    if (!taken.length)
      transaction.update(doc(db, FINISHED_LOTS, lot.id), {
        ...(isGiven && { batchNM: String(number), code, lotCode: code }),
        deletedAt: deleteField(),
        deletedBy: deleteField(),
      })
    return { taken, code }
  })
}

/** On its packages stands the old number. */
export const renumberedText = (lot: FinishedLot, code: string) =>
  `Lô "${lotCode(lot)}" nay là lô "${code}": in lại tem kiện.`
