// Deletes a tank or a compartment, unless the factory's records still point to it.
import { ask } from '#components/dialog'
import { redraw } from '#components/screens'
import { BLENDING } from '#records/blending'
import { FINISHED_LOTS } from '#records/finished-lots'
import { LINE_RECORDS } from '#records/line-records'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { isCompartment, tankLabel } from '#eudr/blending/core/tanks'
import { showDay } from '#utils/dates'
import { type StoredDocument, FirestoreService } from '#utils/documents/firestore-service'
import { changed } from '#utils/news'
import { notify } from '#utils/notify'
import { renewTanks } from './blending-frame'
import { mayOnTank } from './blending-rights'
import { tankStore, tanks } from './tank-store'

/** Those that are not in the trash; undefined when they cannot be read. */
export async function recordsPointingTo(
  collection: string,
  field: string,
  id: string,
): Promise<StoredDocument[] | undefined> {
  // Finished lots keep a list of ids in the field asked for, where '==' with a single id would
  // match nothing; the other collections hold one id.
  const is = collection === FINISHED_LOTS ? 'array-contains' : '=='
  try {
    const found = await FirestoreService.getDocs(collection, { where: [[field, is, id]], source: 'server' })
    return found.filter(({ deletedAt }) => !deletedAt)
  } catch (error) {
    console.warn('[Blending] xóa:', collection, (error as Error).message)
    // Not an empty list: removeTank must be able to tell "nothing points here" from "could not
    // find out".
    return undefined
  }
}
/**
 * Four names a, b, c, d give "a, b, c…"; three or fewer are listed without the ellipsis.
 */
export const firstThree = (names: readonly string[]) => names.slice(0, 3).join(', ') + (names.length > 3 ? '…' : '')

export async function removeTank(id: string) {
  const tank = tankStore.getById(id)
  // A tank the page does not hold is judged as an empty object. If that passes, the rest works
  // from the id alone: the compartment check is skipped and the question has no text.
  if (!mayOnTank('delete', tank ?? {})) return

  const batches = await recordsPointingTo(PRODUCTION_BATCHES, 'sourceTankId', id)
  if (batches?.length) {
    const list = firstThree(batches.map((batch) => String(batch.batchNo || batch.id)))
    return notify(
      `Không xóa được: còn ${batches.length} lô chế biến gắn với hồ này (${list}). Xóa lô chế biến đó trước, hoặc SỬA hồ thay vì xóa rồi tạo lại.`,
      'error',
    )
  }
  // An unreadable answer warns but does not block, unlike a found batch; the user still decides at
  // the question below.
  if (!batches) notify('Chưa kiểm tra được lô chế biến gắn với hồ này — cân nhắc kỹ trước khi xóa.', 'warning')

  if (tank && isCompartment(tank)) {
    const records = await recordsPointingTo(LINE_RECORDS, 'storageCompartment', id)
    if (records?.length) {
      const list = firstThree(
        records.map(({ date, productionLine }) =>
          [showDay(date as string), productionLine].filter(Boolean).join(' · '),
        ),
      )
      return notify(
        `Không xoá được: còn ${records.length} phiếu dây chuyền gắn với ngăn này (${list}). Mở phiếu đó chuyển sang ngăn còn lại trước, hoặc xoá thẻ ngăn KIA.`,
        'error',
      )
    }
    if (!records) notify('Chưa kiểm tra được phiếu dây chuyền gắn ngăn này — cân nhắc kỹ trước khi xóa.', 'warning')
  }

  const made = await recordsPointingTo(FINISHED_LOTS, 'blendingRefs', id)
  if (made?.length) {
    // This id is the lot's own and hides the tank's id within the callback.
    const list = firstThree(made.map(({ code, id }) => String(code || id)))
    return notify(
      `Không xóa được: ${made.length} lô thành phẩm làm từ mục này (${list}) sẽ mất nguồn gốc. Hãy SỬA thay vì xóa.`,
      'error',
    )
  }

  const text = tank && tankLabel(tank)
  if (!(await ask({ title: 'Xóa mục này?', text, yes: 'Xóa', no: 'Giữ lại', danger: true }))) return
  try {
    await FirestoreService.deleteDoc(BLENDING, id)
  } catch (error) {
    // Leaves before the list is touched, so a tank that could not be deleted stays on the page.
    return notify(`Lỗi xóa: ${(error as Error).message}`, 'error')
  }
  // The shared array is changed in place, so that every holder of it sees the removal. The test
  // for -1 matters: splice(-1, 1) would drop the last tank instead.
  const at = tanks.findIndex((one) => one.id === id)
  if (at >= 0) tanks.splice(at, 1)
  // Both are announced whichever kind was deleted, as tanks and compartments share one list and
  // one collection.
  changed('tanks')
  changed('compartments')
  notify('Đã xóa!', 'success')
  redraw()
  // Not waited for: the redraw above already shows the list without the tank.
  void renewTanks()
}
