// The records of the environment monitoring, and who may write them.
import { reasonOf } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { ENV_AREAS, ENV_SHEETS, type EnvArea, type EnvReading, type EnvSheet } from '#records/laboratory-registers'
import { recordBook, type Stored } from '#src/chatluong/register/book'
import { mayInRegister } from '#src/chatluong/rights'
import { db, doc, runTransaction } from '#utils/db'

export const areas = recordBook<EnvArea>(ENV_AREAS)
export const sheets = recordBook<EnvSheet>(ENV_SHEETS)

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

/**
 * Readings come from several devices, so the list is changed as the server has it at that moment. `change` may refuse by
 * throwing.
 */
export async function changeReadings(
  sheet: Stored<EnvSheet>,
  change: (stored: Stored<EnvSheet>) => EnvReading[],
): Promise<void> {
  const place = doc(db, ENV_SHEETS, sheet.id)
  const update = await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(place)).data() as EnvSheet | undefined
    if (!stored) throw new Error('Phiếu này đã bị xóa trên máy khác.')
    const next = {
      dongDo: change({ ...stored, id: sheet.id }),
      updatedAt: new Date().toISOString(),
    }
    transaction.update(place, next)
    return next
  })
  Object.assign(sheets.byId(sheet.id) ?? sheet, update)
  sheets.keep()
  redraw()
}
