// Lots into the bin and back, and the last top-up undone. What stands in a container is not touched, and no bale comes back
// that was packed again meanwhile.
import { showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { logChange } from '#sanxuat/audit'
import { lotBales, lotCode, lotYear } from '#sanxuat/lots/core/finished-lots'
import { sameTopUps, takenBack, trolleysTakenBack } from '#sanxuat/lots/core/top-up'
import { loadLots, lots } from './lot-book'
import { renumberedText, unbinLot } from './lot-restore'
import { SxPerm } from '#sanxuat/perm'
import { db, deleteField, doc, runTransaction, serverTimestamp, updateDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { deletedLots, hasShipped, liveLot, loadFinishedLots } from './factory-lots'
import { EudrBales } from '#eudr/lots/bales'

const place = (id: string) => doc(db, FINISHED_LOTS, id)
const by = () => me.id || null

/** Marks the lot as deleted and hides its packages. */
export async function binLot(lot: FinishedLot): Promise<void> {
  await updateDoc(place(lot.id), { deletedAt: serverTimestamp(), deletedBy: by() })
  await EudrBales.setDeletedByLot(lot.id, true)
  void logChange('delete', FINISHED_LOTS, lot.id, lot)
}

export async function deleteLot(id: string) {
  if (!SxPerm.guard('donggoi', 'delete')) return
  const lot = liveLot(id) ?? deletedLots().find((one) => one.id === id)
  if (!lot) return notify('Không tìm thấy lô', 'error')
  if (hasShipped(lot)) return notify('Lô đã xuất: bỏ lô khỏi container, hoặc hoàn tác xuất, rồi mới xóa.', 'error')
  if (!(await showConfirm('Xóa lô thành phẩm này?\n(Có thể khôi phục ở Thùng rác nếu xóa nhầm)'))) return
  try {
    await binLot(lot)
    notify('Đã xóa! Khôi phục được ở 🗑️ Thùng rác.', 'info')
    await loadFinishedLots()
  } catch (error) {
    console.error('[lots]', error)
    notify(`Lỗi xóa: ${reasonOf(error)}`, 'error')
  }
}

// ---- back from the bin

export async function restoreLot(id: string) {
  if (!SxPerm.guard('donggoi', 'delete')) return
  const lot = deletedLots().find((one) => one.id === id)
  try {
    let again = ''
    if (lot) {
      await loadLots() // what was packed meanwhile, also elsewhere
      const name = (one: FinishedLot) =>
        [one.factory || modules.currentFactory, lotCode(one), one.product ?? '', lotYear(one)].join('|')
      if (lots.some((one) => one.id !== id && !one.deletedAt && name(one) === name(lot)))
        again = `⚠ Số lô "${lotCode(lot)}" (${lot.product ?? ''}) ĐÃ được DÙNG LẠI cho lô khác sau khi bạn xóa.

Lô khôi phục sẽ nhận số tiếp theo để không trùng mã lô.

`
    }
    if (!(await showConfirm(`${again}Khôi phục lô này về Sổ Lô Thành Phẩm?`))) return
    let code = lot ? lotCode(lot) : id
    if (lot) {
      const restored = await unbinLot(lot)
      const { taken } = restored
      code = restored.code
      if (taken.length) {
        const codes = taken.map(lotCode).join(', ')
        return notify(
          `Không khôi phục được lô "${lotCode(lot)}": thùng / bành của lô đã được xếp vào lô ${codes}. Xóa hoặc hoàn tác lô đó trước.`,
          'error',
        )
      }
    } else await updateDoc(place(id), { deletedAt: deleteField(), deletedBy: deleteField() })
    await EudrBales.setDeletedByLot(id, false)
    void logChange('update', FINISHED_LOTS, id, lot ?? null, { code, note: 'Khôi phục từ Thùng rác' })
    notify('Đã khôi phục lô!', 'success')
    if (lot && code !== lotCode(lot)) notify(renumberedText(lot, code), 'warning')
    await loadFinishedLots()
  } catch (error) {
    console.error('[lots]', error)
    notify(`Lỗi khôi phục: ${reasonOf(error)}`, 'error')
  }
}

// ---- the last top-up

export async function undoLastTopUp(id: string) {
  if (!SxPerm.guard('donggoi', 'edit')) return
  const lot = liveLot(id)
  if (!lot) return notify('Không tìm thấy lô', 'error')
  if (hasShipped(lot)) return notify('Lô đã xuất — không hoàn tác lấp được.', 'error')
  const last = lot.topUps?.at(-1)
  if (!last) return notify('Lô này chưa lấp thêm lần nào — không có gì để hoàn tác. (Muốn bỏ hẳn thì Xóa lô.)', 'info')
  const now = lotBales(lot) ?? 0
  const before = takenBack(lot).totalBales
  const removed = last.addBales ?? now - before
  const question = `↩ Hoàn tác lần lấp gần nhất của lô ${lotCode(lot)}?

${now} → ${before} bành (gỡ ${removed} bành, trả về hồ để xếp lại).
Kiện QR tạo lại theo ${before} bành.`
  if (!(await showConfirm(question))) return
  try {
    const written = await runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(place(id))).data() as FinishedLot | undefined
      if (!stored || stored.deletedAt || !sameTopUps(stored.topUps, lot.topUps)) return undefined
      const fields = takenBack(stored)
      transaction.update(place(id), { ...fields, updatedAt: serverTimestamp(), updatedBy: by() })
      return { lot: { ...stored, ...fields, id }, gone: trolleysTakenBack(stored) }
    })
    if (!written) {
      notify(`Lô ${lotCode(lot)} vừa được máy khác thay đổi — chưa hoàn tác. Xem lại lô rồi thử lại.`, 'warning')
      return void loadFinishedLots()
    }
    void logChange('update', FINISHED_LOTS, id, lot, { note: `Hoàn tác lấp: ${now}→${before} bành` })
    await EudrBales.generateForLot(written.lot, { added: [], gone: written.gone }).catch((error: unknown) =>
      console.error('[packages]', error),
    )
    notify(`Đã hoàn tác lấp — lô ${lotCode(lot)} về ${before} bành; ${removed} bành trả về hồ.`, 'success')
    await loadFinishedLots()
  } catch (error) {
    console.error('[lots]', error)
    notify(`Lỗi hoàn tác: ${reasonOf(error)}`, 'error')
  }
}
