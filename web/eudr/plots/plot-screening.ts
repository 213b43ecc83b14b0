// Starts the deforestation screening of what the plot tab shows: the whole garden, or the chosen partner's plots.
import { showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { EudrPlots } from './plots'
import { screenPlots, tellResult } from './screening-run'
import { EudrToll } from '#eudr/toll/toll'
import { partnerNow } from '#eudr/toll/toll-parts'
import { auth } from '#utils/server/backend'
import { modules } from '#utils/modules'
import { companyTag } from '#utils/settings'

/**
 * Asked at each call rather than kept; without `getEudrMode` the answer is false and the garden is
 * meant.
 */
const ofPartner = () => modules.getEudrMode?.() === 'toll'

/**
 * True during a run over the garden only; a partner's run is kept by `EudrToll`, so `isScreening`
 * asks whichever of the two is shown.
 */
let running = false
export const isScreening = () => (ofPartner() ? EudrToll.screeningOf(partnerNow()).running : running)

export async function runWhispCheck() {
  if (!ofPartner()) return screenGarden()
  if (!partnerNow()) return showToast('Chọn đối tác trước', 'error')
  await EudrToll.runWhisp(partnerNow()) // which also brings the plots with their new verdicts
}

async function screenGarden() {
  const question = `Gửi ${EudrPlots.getPlots().length} lô vườn${companyTag} tới Whisp kiểm vùng mất rừng?

Whisp = LỚP SÀNG LỌC (cờ rủi ro), không phải phán quyết. Quá trình ~1–2 phút, đừng đóng tab.`
  if (running || !(await showConfirm(question))) return
  showToast('Đang gửi Whisp toàn vườn… (1–2 phút)', 'info')
  if (!auth.currentUser) return showToast('Cần đăng nhập để chạy Whisp', 'error')
  // Set after the last early return outside the `try`, so that from here on the `finally` surely
  // sets it back.
  running = true
  redraw()
  try {
    const answer = await screenPlots('scope=company', gardenStopped)
    // No answer ends the run without a summary; the `finally` still frees the button.
    if (!answer) return
    // Awaited before the summary, so that the plots come first and the message about red ones
    // after them. A failed load is only logged: the summary is told all the same.
    await EudrPlots.ensureLoaded(true).catch(console.warn)
    tellResult(answer.summary, {
      head: `✅ Whisp toàn vườn${companyTag} XONG\n`,
      red: '⚠ Lô đỏ tô đỏ trên bản đồ — cần xác minh.',
      clear: 'Tất cả lô đạt — không mất rừng sau 2020.',
      short: (red, total) => `Whisp xong: ${red} đỏ / ${total}`,
    })
  } catch (error) {
    showToast(`Lỗi gọi Whisp: ${(error as Error).message}`, 'error')
  } finally {
    running = false
    redraw()
  }
}

/** Nothing said why: the host stops a function that runs too long. */
export const gardenStopped = (status: number) =>
  status === 502
    ? 'Hàm không trả về nội dung — nhiều khả năng chạy quá 540 giây (vườn quá nhiều lô) và bị dừng giữa chừng.'
    : ''
