// Corrects a stored receipt: only what this person changed is written, and the dry weight follows from all that is stored then.
import { holdRecord } from '#components/forms/held-records'
import type { DocumentReference } from '#utils/db'
import { dryRubber } from '#utils/dry-rubber'
import { tellOfBoth } from '#utils/together/merged-members'
import { whileThere } from '#utils/offline/outbox'

interface Weighed {
  grossWeight: number
  netWeight: number
  drcPercent: number
  dryWeight: number
}
const weighed = ['grossWeight', 'netWeight', 'drcPercent', 'dryWeight']

export const dryWeightOf = ({ netWeight, drcPercent }: Pick<Weighed, 'netWeight' | 'drcPercent'>) =>
  dryRubber(netWeight || 0, drcPercent || 0)

interface Correction {
  weight?: 'netWeight' | 'grossWeight'
  /** The receipt as the form first showed it: who changes what a colleague has changed since hears it. */
  shown?: object
  /** What both changed, by what is stored then. */
  lists?: (stored: object) => object
}

/** `stamps` are written in any case. False while the correction waits on the device. */
export async function correctReceipt(
  ref: DocumentReference,
  changes: Partial<Weighed>,
  stamps: object,
  { weight = 'netWeight', shown, lists = () => ({}) }: Correction = {},
) {
  const { dryWeight: _follows, ...own } = changes
  const weighs = weighed.some((name) => name in changes)
  const written = await whileThere(async (transaction) => {
    const stored = (await transaction.get(ref)).data() as Weighed | undefined
    if (!stored) throw new Error('Phiếu này vừa bị người khác xóa.')
    if (shown) tellOfBoth({ shown, mine: own, stored })
    const { [weight]: netWeight, drcPercent } = { ...stored, ...own }
    const follows = weighs && { dryWeight: dryWeightOf({ netWeight, drcPercent }) }
    transaction.update(ref, { ...own, ...lists(stored), ...follows, ...stamps })
  })
  return !!written || holdRecord(ref, false, changes, { weight })
}
