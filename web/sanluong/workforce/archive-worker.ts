// Workers are put into the trash, brought back, and only by the overall administrator deleted for good.
import { ask, askReason, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { COL } from '#records/garden'
import type { Worker } from '#records/workers'
import { loadPc, readNow } from '#sanluong/catalogs'
import { countPanels } from '#sanluong/panels/core/panel-code'
import { PCS, refill, type WithId, unreadCatalogs, WORKERS } from '#sanluong/page'
import { guardEdit } from '#sanluong/rights'
import { db, deleteDoc, doc, updateDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { redraw } from '#components/screens'
import { thisMoment } from '#utils/dates'
import { changeInRegister, workerById } from './move-worker'
import { hasWeighings } from './new-codes'

const FACE_GOES = 'Riêng ảnh và dữ liệu khuôn mặt đã đăng ký bị xóa ngay, không lấy lại được.'

const named = ({ idnhanvien, ten_nhanvien = '' }: Worker) => `${idnhanvien} — ${ten_nhanvien}`

export const PANELS_UNREAD = 'Chưa tải được danh mục phần cạo. Kiểm tra mạng rồi thử lại.'

/** Live panels in the worker's charge. */
export const countPanelsOf = (code: string) => countPanels(PCS.filter(({ idnhanvien }) => idnhanvien === code))

export async function deleteWorker(id: string) {
  const worker = workerById(id)
  if (!worker || !guardEdit()) return
  await readNow(loadPc) // somebody may have been given a panel meanwhile
  if (unreadCatalogs.has('phancao')) return showAlert(PANELS_UNREAD)
  const panels = countPanelsOf(worker.idnhanvien)
  if (panels)
    return showAlert(
      `⛔ Không lưu trữ được: "${named(worker)}" đang phụ trách ${panels} phần cạo.

• CÔNG NHÂN NGHỈ VIỆC → báo Nhân sự nhập NGÀY NGHỈ VIỆC (đừng lưu trữ tay). Phần cạo của họ tự thành phần cạo trống, app cân vẫn chạy đúng.
• Nếu nhập nhầm: hãy ĐỔI công nhân của các phần cạo đó sang người khác trước, rồi mới lưu trữ.`,
    )
  const weighed = await hasWeighings(worker.idnhanvien).catch(() => false) // it ends in the trash either way
  const reason = weighed
    ? await askReason('Lưu trữ công nhân', {
        text: `⚠ ${named(worker)} ĐÃ CÓ phiếu cân/sản lượng.

Không xóa cứng (sẽ mất truy vết lương/qui trả). Thay vào đó sẽ **LƯU TRỮ**: ẩn khỏi danh sách + máy cân, GIỮ nguyên dữ liệu, khôi phục được trong Thùng rác.

${FACE_GOES}`,
        label: 'Nhập lý do lưu trữ (vd: trùng / nhập nhầm loại / nháp):',
        value: 'Trùng/nhầm',
        yes: '🗄 Lưu trữ',
        optional: true,
      })
    : await askReason(`Lưu trữ công nhân ${named(worker)}?`, {
        text: `Ẩn khỏi danh sách + máy cân, GIỮ dữ liệu, khôi phục được trong "🗄 Thùng rác".
(Xóa vĩnh viễn: vào Thùng rác — chỉ admin.)

${FACE_GOES}`,
        label: 'Lý do (tuỳ chọn):',
        value: 'Nhập nhầm/nháp',
        yes: '🗄 Lưu trữ',
        optional: true,
      })
  if (reason !== null) await archiveWorker(worker, reason)
}

async function archiveWorker(worker: WithId<Worker>, archiveReason: string) {
  const change = { la_archived: true, archivedAt: thisMoment().toISOString(), archivedBy: me.id, archiveReason }
  try {
    await updateDoc(doc(db, COL.workers, worker.id), change)
  } catch (error) {
    return showAlert(`Lỗi lưu trữ: ${reasonOf(error)}`)
  }
  changeInRegister(worker, change)
  await showAlert(
    `🗄 Đã lưu trữ ${named(worker)}.\nẨn khỏi danh sách + máy cân (giữ dữ liệu). Vào "🗄 Thùng rác" để khôi phục.`,
  )
}

export async function restoreWorker(id: string) {
  const worker = workerById(id)
  if (!worker || !guardEdit()) return
  const text = `Khôi phục công nhân ${named(worker)} về danh sách hoạt động?`
  if (!(await ask({ title: 'Khôi phục công nhân', text, yes: '↩ Khôi phục' }))) return
  const change = {
    la_archived: false,
    archivedAt: '',
    archiveReason: '',
    restoredAt: thisMoment().toISOString(),
    restoredBy: me.id,
  }
  try {
    await updateDoc(doc(db, COL.workers, worker.id), change)
  } catch (error) {
    return showAlert(`Lỗi khôi phục: ${reasonOf(error)}`)
  }
  changeInRegister(worker, change)
}

export async function purgeWorker(id: string) {
  const worker = workerById(id)
  if (!worker) return
  if (!me.may('garden')) return showAlert('⛔ Chỉ ADMIN TỔNG được xóa vĩnh viễn công nhân.')
  await loadPc()
  if (unreadCatalogs.has('phancao')) return showAlert(PANELS_UNREAD)
  const panels = countPanelsOf(worker.idnhanvien)
  if (panels)
    return showAlert(
      `⛔ Không xóa được: "${named(worker)}" đang phụ trách ${panels} phần cạo. Đổi công nhân của các phần cạo đó trước.`,
    )
  let weighed: boolean
  try {
    weighed = await hasWeighings(worker.idnhanvien)
  } catch (error) {
    return showAlert(`Lỗi xóa: chưa kiểm tra được phiếu cân của công nhân này. ${reasonOf(error)}`)
  }
  const warning = weighed
    ? '\n\n⚠⚠ CN NÀY VẪN CÒN PHIẾU CÂN/SẢN LƯỢNG — xóa sẽ làm các phiếu đó MỒ CÔI (lương/qui trả không tra được tên). Chỉ xóa nếu đã chắc chắn dọn data.'
    : ''
  const sure = { yes: 'Xóa vĩnh viễn', no: 'Giữ lại', danger: true }
  const title = `XÓA VĨNH VIỄN ${named(worker)}?`
  if (!(await ask({ title, text: `${warning}\n\nKHÔNG HOÀN TÁC.`.trim(), ...sure }))) return
  if (weighed && !(await ask({ title: 'Xác nhận lần 2: CN còn sản lượng, vẫn xóa vĩnh viễn?', ...sure }))) return
  try {
    await deleteDoc(doc(db, COL.workers, worker.id))
  } catch (error) {
    return showAlert(`Lỗi xóa: ${reasonOf(error)}`)
  }
  dropFromRegister([worker.id])
  await showAlert(`Đã xóa vĩnh viễn ${worker.idnhanvien}.`)
}

export function dropFromRegister(ids: readonly string[]) {
  refill(
    WORKERS,
    WORKERS.filter(({ id }) => !ids.includes(id)),
  )
  redraw()
}

publish({ deleteWorker, restoreWorker, purgeWorker })
