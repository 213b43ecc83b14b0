// The records of the stability checks. Readings come from several devices: the list changes as the server has it.
import { reasonOf } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import {
  CONTROL_SAMPLES,
  CONTROL_SHEETS,
  type ControlReading,
  type ControlSample,
  type ControlSheet,
} from '#records/laboratory-registers'
import { recordBook, type Stored } from '#src/chatluong/register/book'
import { mayInRegister } from '#src/chatluong/rights'
import { db, doc, runTransaction } from '#utils/db'

export const samples = recordBook<ControlSample>(CONTROL_SAMPLES)
export const sheets = recordBook<ControlSheet>(CONTROL_SHEETS)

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

export async function changeReadings(
  sheet: Stored<ControlSheet>,
  change: (stored: ControlSheet) => ControlReading[],
): Promise<void> {
  const place = doc(db, CONTROL_SHEETS, sheet.id)
  const update = await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(place)).data() as ControlSheet | undefined
    if (!stored) throw new Error('Phiếu này đã bị xóa trên máy khác.')
    const next = { dongDo: change(stored), updatedAt: new Date().toISOString() }
    transaction.update(place, next)
    return next
  })
  Object.assign(sheets.byId(sheet.id) ?? sheet, update)
  sheets.keep()
  redraw()
}
