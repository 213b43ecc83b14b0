// Lots of the catalog: stored, moved to another code, deleted.
import { ask, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { EudrPlots } from '#eudr/plots/plots'
import { lotKeyOf, lotId, withFormerCodes } from '#sanluong/core/lot-key'
import { loadLo, loadPc, readNow } from '#sanluong/catalogs'
import { countPanels } from '#sanluong/panels/core/panel-code'
import { LOS, PCS, unreadCatalogs, type WithId } from '#sanluong/page'
import { lotKeyNow } from './lot-codes'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { thisMoment } from '#utils/dates'
import { collection, db, deleteDoc, doc, getDocsFromServer, limit, query, runTransaction, where } from '#utils/db'

export const lotDocument = (id: string) => doc(db, COL.lo, id)

export const changeStamp = () => ({ updatedAt: thisMoment().toISOString(), updatedBy: me.id })

/** After a write: the catalog, and the pieces of the map, which are matched to it. */
export async function reloadLots() {
  await loadLo()
  EudrPlots.ensureLoaded(true).then(redraw, () => {})
}

/** A new lot, or one that gets another code: that is another document, to which the whole record moves. */
export async function storeLot(changes: Partial<Lot> & Pick<Lot, 'idvc_danhmuc_lo'>, old?: WithId<Lot>) {
  const code = changes.idvc_danhmuc_lo
  const id = lotId(code)
  await runTransaction(db, async (transaction) => {
    const there = await transaction.get(lotDocument(id))
    if (there.exists()) throw new Error(`Mã lô "${code}" đã tồn tại`)
    const stored = old && (await transaction.get(lotDocument(old.id)))
    if (stored && !stored.exists()) throw new Error('Lô này vừa bị xóa hoặc đổi mã ở máy khác.')
    const was = stored?.data() as Lot | undefined
    transaction.set(lotDocument(id), { ...was, ...changes, ...(old && withFormerCodes({ ...was, id: old.id }, code)) })
    if (old) transaction.delete(lotDocument(old.id))
  })
}

/** Live panels of a lot. */
export function livePanelCount(code: string) {
  const key = lotKeyOf(code)
  return countPanels(PCS.filter((panel) => lotKeyNow(panel.idvc_danhmuc_lo) === key))
}

/**
 * Has something been weighed under a code of this lot, by this day if one is named? Asks the server: a device offline knows of
 * no weighing.
 */
export async function hasWeighings({ idvc_danhmuc_lo, maCu = [] }: Lot, until?: string) {
  const codes = [idvc_danhmuc_lo, ...maCu].slice(0, 30) // as many as one filter takes
  const then = until ? [where('ngay', '<=', until)] : []
  const of = query(collection(db, COL.weighings), where('idvc_danhmuc_lo', 'in', codes), ...then, limit(1))
  return !(await getDocsFromServer(of)).empty
}

/** Deletes a lot that was entered by mistake: nothing may refer to it. */
export async function delLo(id: string) {
  const lot = LOS.find((one) => one.id === id)
  if (!lot) return
  const code = lot.idvc_danhmuc_lo
  if (!me.may('garden'))
    return showAlert(
      '⛔ Chỉ ADMIN TỔNG được xóa lô.\n\nLô là danh mục nền — xóa nhầm làm phần cạo và phiếu cân MỒ CÔI. Việc thường ngày không cần xóa lô.',
    )
  try {
    await readNow(loadPc) // somebody may have made panels on it since the page was opened
    if (unreadCatalogs.has('phancao'))
      throw new Error('chưa tải được danh mục phần cạo, chưa biết lô có phần cạo hay không.')
    const panels = livePanelCount(code)
    if (panels)
      return await showAlert(
        `⛔ Không xóa được lô "${code}": đang có ${panels} phần cạo.\n\nXóa lô sẽ làm phần cạo mồ côi + app cân lệch. Chuyển/xóa phần cạo trước, hoặc giữ nguyên lô.`,
      )
    if (await hasWeighings(lot))
      return await showAlert(
        `⛔ Không xóa được lô "${code}": đã có sản lượng cân tham chiếu. Giữ nguyên để không lệch số liệu.`,
      )
    const sure = await ask({
      title: 'Xóa lô',
      text: `Xóa lô TRỐNG "${code}" (${lot.ten_lo ?? ''})?\n\nChỉ dùng khi nhập NHẦM (chưa có phần cạo, chưa có sản lượng). KHÔNG hoàn tác.`,
      yes: 'Xóa lô',
      no: 'Giữ lại',
      danger: true,
    })
    if (!sure) return
    await deleteDoc(lotDocument(id))
    await reloadLots()
  } catch (error) {
    await showAlert(`Lỗi xóa: ${reasonOf(error)}`)
  }
}
