// Sheets that fill up with readings, as those of the environment and of the control samples: who may write them, and how
// readings from several devices come together in one.
import { reasonOf } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { RegisterRecord } from '#records/laboratory-registers'
import { mayInRegister } from '#src/chatluong/rights'
import { db, doc, runTransaction } from '#utils/db'
import type { RecordBook, Stored } from './book'

export const mayWrite = () => mayInRegister(['canInput', 'canApprove', 'canManageHR'])
/** Tells it too. */
export function isRefused() {
  if (mayWrite()) return false
  showToast('Không có quyền', 'error')
  return true
}

/** For dialogs, which stay open then. */
export function failed(error: unknown): false {
  console.error(error)
  showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  return false
}

/** The list is changed as the server has it at that moment. `change` may refuse by throwing. */
export const readingsOf =
  <Reading, Sheet extends RegisterRecord & { dongDo: Reading[] }>(name: string, book: RecordBook<Sheet>) =>
  async (sheet: Stored<Sheet>, change: (stored: Stored<Sheet>) => Reading[]): Promise<void> => {
    const place = doc(db, name, sheet.id)
    const update = await runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(place)).data() as Sheet | undefined
      if (!stored) throw new Error('Phiếu này đã bị xóa trên máy khác.')
      const next = { dongDo: change({ ...stored, id: sheet.id }), updatedAt: new Date().toISOString() }
      transaction.update(place, next)
      return next
    })
    Object.assign(book.byId(sheet.id) ?? sheet, update)
    book.keep()
    redraw()
  }
