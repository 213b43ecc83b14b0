// How a voucher of fertiliser is stored, with its line in the history: from its form, or later, also from the portal.
import { FERTILISER_HISTORY, FERTILISER_RECEIPTS, type FertiliserReceipt } from '#records/fertiliser'
import { collection, db, doc, runTransaction } from '#utils/db'
import { entryOf } from '#utils/outbox'

export const receiptEntry = entryOf<FertiliserReceipt & { line: object }>('phieuphan', ({ id, line, ...receipt }) =>
  runTransaction(db, async (transaction) => {
    const place = doc(db, FERTILISER_RECEIPTS, id)
    if ((await transaction.get(place)).exists()) return // an earlier try has arrived
    transaction.set(place, receipt)
    transaction.set(doc(collection(db, FERTILISER_HISTORY)), line)
  }),
)
