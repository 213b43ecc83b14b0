// How much rubber may be lost on the way, by the company's own norm. What is beyond it is no fault, since trucks are typed in late
// and DRC is an estimate, but people are asked about it.
import { COMPARTMENT_LOSS, FACTORY_SETTINGS, HIGHEST_LOSS } from '#records/shift-schedules'
import { db, doc, getDoc } from '#utils/db'
import { readNumber } from '#utils/numbers'
import { QCache } from './qcache'

const MAX_AGE_MS = 5 * 60_000

/** Percent. */
export async function highestLoss(): Promise<number> {
  const stored = await QCache.get('sx:nganBalance', MAX_AGE_MS, async () =>
    (await getDoc(doc(db, FACTORY_SETTINGS, COMPARTMENT_LOSS))).data(),
  )
  return readNumber(stored?.haoHutMax) ?? HIGHEST_LOSS
}
