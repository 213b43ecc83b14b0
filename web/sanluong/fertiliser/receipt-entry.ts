// How a voucher of fertiliser is stored, with its line in the history: from its form, or later, also from the portal.
import { FERTILISER_HISTORY, FERTILISER_RECEIPTS, type FertiliserReceipt } from '#records/fertiliser'
import { showDay } from '#utils/dates'
import { collection, db, doc, runTransaction } from '#utils/db'
import { notify } from '#utils/notify'
import { entryOf } from '#utils/offline/outbox'
import { unaccented } from '#utils/text'
import { readRows } from '#utils/lists/whole-collection'
import { amountsByKind } from './calculations'

type Voucher = Pick<FertiliserReceipt, 'doi' | 'tuDoi' | 'ngay' | 'soPhieu'> & { kg: readonly number[] }
/**
 * The team's leader and who has one of its points in charge may have the same voucher in hand. Its number tells, whatever
 * day or weight one of them typed; where one left it out, day and weights do.
 */
export const twinOf = <Known extends Voucher>(typed: Voucher, receipts: readonly Known[]) =>
  receipts.find((one) => {
    if (one.doi !== typed.doi || (one.tuDoi ?? '') !== (typed.tuDoi ?? '')) return false
    const [known, number] = [one, typed].map(({ soPhieu = '' }) => unaccented(soPhieu).trim())
    return known && number
      ? known === number
      : one.ngay === typed.ngay && amountsByKind(one.kg).join() === typed.kg.join()
  })

/** `unseen`: made while nobody could tell what colleagues have entered. */
type NewReceipt = FertiliserReceipt & { line: object; unseen?: true }

async function tellOfTwin(typed: FertiliserReceipt) {
  const { id, nam, doi, ngay, soPhieu = '' } = typed
  const ofTeam = await readRows<FertiliserReceipt>(collection(db, FERTILISER_RECEIPTS), [
    ['nam', '==', nam],
    ['doi', '==', doi],
  ])
  const twin = twinOf(
    typed,
    ofTeam.filter((one) => one.id !== id),
  )
  if (!twin) return
  const what = `Phiếu phân ${soPhieu} ngày ${showDay(ngay)} của đội ${doi}`.replace('  ', ' ')
  const by = twin.createdByName ? ` (${twin.createdByName} nhập)` : ''
  notify(`${what} đã có trong sổ${by}. Nếu chỉ nhận một lần, xoá một phiếu.`, 'warning')
}

export const receiptEntry = entryOf<NewReceipt>('phieuphan', async ({ id, line, unseen, ...receipt }) => {
  await runTransaction(db, async (transaction) => {
    const place = doc(db, FERTILISER_RECEIPTS, id)
    if ((await transaction.get(place)).exists()) return // an earlier try has arrived
    transaction.set(place, receipt)
    transaction.set(doc(collection(db, FERTILISER_HISTORY)), line)
  })
  if (unseen) void tellOfTwin({ ...receipt, id }).catch((error: unknown) => console.warn('[receipt]', error))
})
