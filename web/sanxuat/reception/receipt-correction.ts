// Corrects a stored receipt: only what this person changed is written, and the dry weight follows from all that is stored then.
import { db, type DocumentReference, runTransaction, updateDoc } from '#utils/db'
import { dryRubber } from '#utils/dry-rubber'
import { isOffline, whenSaved } from '#utils/when-saved'

interface Weighed {
  grossWeight: number
  netWeight: number
  drcPercent: number
  dryWeight: number
}
const weighed = ['grossWeight', 'netWeight', 'drcPercent', 'dryWeight']

export const dryWeightOf = ({ netWeight, drcPercent }: Pick<Weighed, 'netWeight' | 'drcPercent'>) =>
  dryRubber(netWeight || 0, drcPercent || 0)

/** `stamps` are written in any case. False while the device holds the correction for a better network. */
export async function correctReceipt(
  ref: DocumentReference,
  changes: Partial<Weighed>,
  stamps: object,
  dryOf: (stored: Weighed) => number = dryWeightOf,
) {
  const { dryWeight: _follows, ...own } = changes
  const weighs = weighed.some((name) => name in changes)
  try {
    if (globalThis.navigator?.onLine === false) throw Object.assign(new Error('offline'), { code: 'unavailable' })
    await runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(ref)).data() as Weighed | undefined
      if (!stored) throw new Error('Phiếu này vừa bị người khác xóa.')
      const dry = weighs && { dryWeight: dryOf({ ...stored, ...own }) }
      transaction.update(ref, { ...own, ...dry, ...stamps })
    })
    return true
  } catch (error) {
    if (!isOffline(error)) throw error
    return whenSaved(updateDoc(ref, { ...changes, ...stamps }))
  }
}
