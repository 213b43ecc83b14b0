// What a row of the panel table offers: into the trash and back, reopening an ended period, deleting for good.
import { logError } from '#components/page/at-work'
import { ask, askReason, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { loadPc, readNow } from '#sanluong/catalogs'
import { toName, workerName } from '#sanluong/core/names'
import { LOS, PCS, TRASHED_PANELS, ENDED_PANELS } from '#sanluong/page'
import { countPanels } from './core/panel-code'
import { strayPanels } from './core/reconcile'
import {
  isReopenable,
  archivePanel,
  hasLostTapper,
  isHeld,
  mainPanelBeside,
  moveToLots,
  purgePanel,
  reopenPanel,
  restorePanel,
  wasWeighed,
} from './panels'
import { mayEditPanel } from '#sanluong/rights'
import type { Panel } from '#records/panels'
import { showDay } from '#utils/dates'
import { panelFilter } from './panel-list'
import { refreshAssignNote } from './panel-ledger'

/** Writes, reads the catalog again and says so; a failure leaves everything as it was. */
export async function carryOut(write: () => Promise<unknown>, failed: string, done?: string) {
  // Only the write is inside the try. If loadPc fails later, the error goes to the caller and is
  // not shown as a failed write, since the write has already happened.
  try {
    await write()
  } catch (error) {
    logError(error)
    await showAlert(`${failed}: ${reasonOf(error)}`)
    // Callers with follow-up work test this answer: delPc then stays on its current list and
    // movePanelsWithLots gives no result message.
    return false
  }
  // Awaited before true is answered, so that a caller which switches lists or counts afterwards
  // works with the catalog as it is after the write.
  await loadPc()
  // Left to run by itself: the ledger's size is only a note on the tab, it handles its own errors,
  // and the message below need not wait for it.
  void refreshAssignNote()
  if (done) showToast(done, 'success')
  return true
}

/**
 * Takes the name stored on the panel first, then the one looked up by worker id, and at last the
 * bare id, so that a held panel can be named even if the lookup finds nothing.
 */
const nameOf = (panel: Panel) => panel.ten_congnhan || workerName(panel.idnhanvien) || panel.idnhanvien

/**
 * Archives a live panel and deletes nothing. The checks run in order: the right, then a present
 * holder, then weighings, which must be awaited. Each refusal tells its own reason, and the
 * question for a reason comes only when all have passed.
 */
export async function delPc(id: string) {
  const panel = PCS.find((one) => one.id === id)
  if (!panel) return
  const code = panel.idvc_phancao
  if (!me.may('garden'))
    return showAlert(
      '⛔ Chỉ ADMIN TỔNG được xóa/lưu trữ phần cạo.\n\nPhần cạo là BẤT BIẾN. Việc thường ngày chỉ là ĐỔI công nhân phụ trách.\nCông nhân nghỉ việc → báo Nhân sự nhập NGÀY NGHỈ VIỆC → phần cạo tự thành phần cạo trống.',
    )
  if (isHeld(panel))
    return showAlert(
      `⛔ Không xóa được: phần cạo "${code}" ĐANG CÓ công nhân phụ trách (${nameOf(panel)}).\n\nPhần cạo là BẤT BIẾN — chỉ được ĐỔI công nhân, không xóa.\n• Nếu công nhân nghỉ việc: báo Nhân sự nhập NGÀY NGHỈ VIỆC → phần cạo tự thành phần cạo trống.\n• Chỉ xóa được phần cạo TRỐNG (nhập nhầm, chưa có ai cạo).`,
    )
  // An unanswered check counts as a refusal. If wasWeighed throws, the catch returns as well, so a
  // panel is never archived without knowing whether weigh slips refer to it.
  try {
    if (await wasWeighed(code))
      return showAlert(
        `⛔ Không xóa được: phần cạo "${code}" ĐÃ CÓ sản lượng đã cân — phiếu cân/báo cáo đang tham chiếu.\n\nGiữ nguyên phần cạo để không lệch số liệu. Nếu ngừng cạo, để nó thành phần cạo trống (không gán công nhân).`,
      )
  } catch (error) {
    console.error(error)
    return showAlert(
      `⛔ Chưa kiểm tra được phần cạo "${code}" đã có phiếu cân hay chưa, nên chưa xóa. ${reasonOf(error)}`,
    )
  }
  const reason = await askReason('Lưu trữ phần cạo', {
    text: `Lưu trữ phần cạo TRỐNG "${code}"?\nLô: ${panel.idvc_danhmuc_lo || '—'}\n\nChỉ dùng khi nhập NHẦM (chưa có ai cạo, chưa có sản lượng).\nẨn khỏi danh sách (giữ dữ liệu), khôi phục được trong "🗄 Thùng rác".`,
    label: 'Lý do (tuỳ chọn):',
    value: 'Nhập nhầm/nháp',
    yes: 'Lưu trữ phần cạo',
    optional: true,
  })
  // Compared with null on purpose: the reason is optional, so an empty text goes on to
  // archivePanel and only null stops here.
  if (reason === null) return
  const done = `🗄 Đã lưu trữ phần cạo "${code}". Vào "🗄 Thùng rác" để khôi phục.`
  if (!(await carryOut(() => archivePanel(id, reason), 'Lỗi lưu trữ', done))) return
  // chosenPanels picks its list by this shared field, so the redraw shows the trash, where the
  // message has just sent the user. It is set only after a successful write.
  panelFilter.shown = 'trash'
  redraw()
}

export async function restorePc(id: string) {
  const panel = TRASHED_PANELS.find((one) => one.id === id)
  if (!panel) return
  // Judged for the panel at hand, unlike delPc and purgePc, which ask for the general garden
  // right.
  if (!mayEditPanel(panel)) return showAlert('Bạn chỉ khôi phục được phần cạo thuộc điểm tiếp nhận/đội được giao.')
  const text = `Khôi phục phần cạo "${panel.idvc_phancao}" về danh sách hoạt động?`
  if (await ask({ title: 'Khôi phục phần cạo', text, yes: 'Khôi phục' }))
    await carryOut(() => restorePanel(panel), 'Lỗi khôi phục')
}

export async function reopenPc(id: string) {
  const panel = ENDED_PANELS.find((one) => one.id === id)
  if (!panel) return
  const { idvc_phancao: code, idvc_danhmuc_lo: lot, idphiencao: session, ngay_hieuluc: from } = panel
  if (!mayEditPanel(panel)) return showAlert('Bạn chỉ mở lại được phần cạo thuộc điểm tiếp nhận/đội được giao.')
  // Comes before the search for a second main panel, so a panel that cannot be reopened at all is
  // refused for that reason first.
  if (!isReopenable(panel))
    return showAlert(`⛔ Không mở lại được: phần cạo "${code}" đã có kỳ mới hơn hoặc đang có người giữ.`)
  const name = panel.ten_congnhan || workerName(panel.idnhanvien) || '(chưa gán)'
  // Keeps the rule of one main panel for each worker, lot and session: reopening would give the
  // worker a second one beside the panel found here.
  const other = mainPanelBeside(panel)
  if (other)
    return showAlert(
      `⛔ Công nhân ${name} đang có phần CHÍNH "${other.idvc_phancao}" trên lô ${lot} (phiên ${session}). Mỗi công nhân chỉ 1 phần chính / lô / phiên.`,
    )
  // The extra paragraph appears only when hasLostTapper holds, and warns beforehand that the panel
  // comes back without a worker.
  const text = `Mở lại phần cạo "${code}" (${name}), hiệu lực từ ${showDay(from)}?\n\nBỏ ngày hết hiệu lực ${showDay(panel.ngay_hethieuluc)} → phần cạo cạo tiếp, vào lại kế hoạch cạo ở app cân.${hasLostTapper(panel) ? `\n\n⚠ ${name} không còn làm việc: phần cạo mở lại để trống, cần phân người mới.` : ''}`
  if (await ask({ title: 'Mở lại phần cạo', text, yes: 'Mở lại' }))
    await carryOut(() => reopenPanel(panel), 'Lỗi mở lại')
}

export async function purgePc(id: string) {
  // The code is read before the purge because the success message still needs it when the record
  // is gone. An id that is not in the trash, or a panel without a code, ends the call silently.
  const code = TRASHED_PANELS.find((one) => one.id === id)?.idvc_phancao
  if (!code) return
  if (!me.may('garden')) return showAlert('⛔ Chỉ ADMIN TỔNG được xóa vĩnh viễn phần cạo.')
  const text = `XÓA VĨNH VIỄN phần cạo "${code}"?\n\n⚠ KHÔNG HOÀN TÁC. Các phiếu cân cũ gắn phần cạo này sẽ không tra ngược được mã.`
  if (await ask({ title: 'Xóa vĩnh viễn', text, yes: 'Xóa vĩnh viễn', no: 'Giữ lại', danger: true }))
    await carryOut(() => purgePanel(id), 'Lỗi xóa', `Đã xóa vĩnh viễn phần cạo "${code}".`)
}

/** Lots got another reception point: do their panels go with them? */
export async function movePanelsWithLots(codes: readonly string[]) {
  // strayPanels compares what LOS and PCS hold in memory, so the panels are read again before it
  // looks for those that differ from their lots.
  await readNow(loadPc)
  // A lot without a code of its own is matched by its id, so codes may hold either.
  const stray = strayPanels(LOS, PCS).filter(({ lot }) => codes.includes(lot.idvc_danhmuc_lo || lot.id))
  if (!stray.length) return
  // The set tells lots apart as objects, not by code. Its size picks the title: one lot is named
  // together with its new point, several are only counted.
  const lots = new Set(stray.map(({ lot }) => lot))
  const { lot } = stray[0]!
  // Used for the whole and for the remainder alike. Both must be counted by countPanels, since the
  // subtraction further down would be off if one of them were a plain array length.
  const countOf = (some: readonly { panel: (typeof PCS)[number] }[]) => countPanels(some.map(({ panel }) => panel))
  const count = countOf(stray)
  const yes = await ask({
    title:
      lots.size > 1
        ? `Chuyển ${count} phần cạo của ${lots.size} lô sang điểm tiếp nhận mới của lô?`
        : `Chuyển ${count} phần cạo của lô ${lot.idvc_danhmuc_lo || lot.id} sang ${toName(lot.idbophan)}?`,
    text: 'Từ hôm nay chúng thuộc điểm tiếp nhận mới, người cạo giữ nguyên. Để lại thì chúng vẫn ở điểm cũ: 🧮 Đối soát ở Danh mục phần cạo liệt kê.',
    yes: 'Chuyển phần cạo',
    no: 'Để lại',
  })
  if (!yes) return
  // Kept outside move because carryOut answers only true or false and drops what the write
  // returns.
  let left: Awaited<ReturnType<typeof moveToLots>> = []
  const move = async () => {
    left = await withProgress(`Đang chuyển ${count} phần cạo…`, () => moveToLots(stray))
  }
  // No success text is handed over, as the right message depends on what stayed behind, which is
  // known only afterwards.
  if (!(await carryOut(move, 'Lỗi chuyển phần cạo'))) return
  // With a count of 12 and 2 left behind, moved is 10 and the alert reads 10/12, followed by a
  // line with the reason for each entry in left.
  const moved = count - countOf(left)
  if (!left.length) return showToast(`Đã chuyển ${moved} phần cạo.`, 'success')
  const reasons = left.map(({ panel, reason }) => `• ${panel.idvc_phancao}: ${reason}`).join('\n')
  await showAlert(
    `Đã chuyển ${moved}/${count} phần cạo. Còn ở điểm cũ (🧮 Đối soát ở Danh mục phần cạo cũng liệt kê):\n${reasons}`,
  )
}
