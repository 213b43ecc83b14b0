// A sheet of block rubber is closed by its tester and opened again by an administrator; and what the person may do with
// the sheet in front, said above it.
import { html, nothing } from 'lit-html'
import { ask } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { TESTS_SVR } from '#records/laboratory'
import type { TestRow, TestSheet } from '#records/laboratory-sheets'
import { logAuditAction } from '#chatluong/trash/action-log'
import { assignments, endedText } from '#chatluong/people/staff'
import type { SheetState } from '#chatluong/sheets/core/gathering'
import { me } from '#utils/me'
import { changeSheet } from './sheet-changes'
import { thisMoment } from '#utils/dates'
import { deleteField } from '#utils/db'
import { publish } from '#utils/modules'
import { svrDay, mayEdit, maySeeSvr, openSvrIndicator } from './svr'

/** Nobody closes a sheet on readings that were made up for practice. '' when there are none. */
function refusalOf(rows: readonly TestRow[] = []) {
  const lots = new Set(rows.filter(({ generated }) => generated).map(({ lot }) => lot))
  return lots.size ? `Phiếu còn số liệu tập luyện (lô ${[...lots].join(', ')}). Nhập số đo thật rồi hoàn tất.` : ''
}

/** On the page at once; the day is read again behind it. */
function shown(docId: string, marks: Partial<SheetState>) {
  for (const state of Object.values(svrDay.sheets)) if (state.docId === docId) Object.assign(state, marks)
  redraw()
}

export async function submitSVRIndicator() {
  const key = openSvrIndicator()
  if (!key) return
  const { docId, testDate, submittedBy } = svrDay.sheets[key]!
  // What is typed and not saved would be locked out.
  if (!docId || svrDay.unsaved(key)) return showToast('Lưu CT trước khi Submit', 'warning')
  if (submittedBy) return showToast('CT này đã Submit rồi', 'info')
  if (!mayEdit(key)) return showToast('⛔ Bạn không có quyền Submit CT này', 'error')
  const refusal = refusalOf(svrDay.sheets[key]!.rows)
  if (refusal) return showToast(refusal, 'error')
  const text = `• Sau Submit: bạn KHÔNG edit được nữa.
• Chỉ admin mới mở khoá được.
• Khi mọi CT của lô đã Submit → TKKL có thể tổng hợp + ký số công bố.

Chắc chắn?`
  if (!(await ask({ title: `Hoàn tất CT ${key} (ngày ${testDate})?`, text, yes: 'Hoàn tất CT' }))) return
  const marks = {
    submittedBy: me.id || null,
    submittedByName: me.name || 'Unknown',
    submittedAt: thisMoment().toISOString(),
  }
  try {
    const closed = await changeSheet('SVR', docId, (sheet) => {
      const late = refusalOf(sheet.rows)
      if (late) throw new Error(late)
      return sheet.submittedBy ? undefined : marks
    })
    if (!closed) return showToast('CT này đã Submit rồi', 'info')
    shown(docId, marks)
  } catch (error) {
    return showToast(`Lỗi Submit: ${(error as Error).message}`, 'error')
  }
  const reason = `KNV submit CT ${key} date=${testDate}`
  await logAuditAction('submit', TESTS_SVR, docId, { reason, metadata: { indicator: key, testDate } })
  showToast(`✔ Đã Submit CT ${key}. Sheet đã khoá.`, 'success')
}

async function restoreSVRIndicator() {
  const key = openSvrIndicator()
  const { docId, testDate, submittedBy } = (key && svrDay.sheets[key]) || {}
  if (!docId || !submittedBy) return
  if (!me.isAdmin) return showToast('⛔ Chỉ admin mới mở khoá được CT đã Submit', 'error')
  const text = 'KNV phụ trách sẽ edit được lại. Audit log sẽ ghi nhận.'
  if (!(await ask({ title: `Mở khoá CT ${key} (ngày ${testDate})?`, text, yes: 'Mở khoá' }))) return
  try {
    await changeSheet('SVR', docId, reopened)
    shown(docId, { submittedBy: null, submittedByName: null, submittedAt: null })
  } catch (error) {
    return showToast(`Lỗi mở khoá: ${(error as Error).message}`, 'error')
  }
  const reason = `Admin mở khoá CT ${key} date=${testDate}`
  await logAuditAction('restore_submit', TESTS_SVR, docId, { reason, metadata: { indicator: key, testDate } })
  showToast(`🔓 Đã mở khoá CT ${key}`, 'success')
}
const reopened = () => {
  const gone = deleteField()
  return { submittedBy: gone, submittedByName: gone, submittedAt: gone } as object as Partial<TestSheet>
}

const states = {
  closed: ['alert alert-danger', '⛔', 'Không có quyền xem CT này.', 'Liên hệ admin nếu cần phân công.'],
  read: ['alert alert-warning', '👁', 'Chế độ chỉ xem.', 'Bạn không phải KNV phụ trách CT này.'],
  unread: ['alert alert-warning', '📴', 'Chưa đọc được phân công.', 'Có mạng sẽ tự đọc lại; khi đó mới nhập được.'],
  fill: [
    'alert alert-info',
    '✏️',
    'Bạn được phân công làm KNV cho CT này.',
    html`<span class="d-none d-md-inline"
      >Nhập kết quả rồi <b>Lưu</b> — lô có kết quả là bên công bố tổng hợp được ngay. Lô đã công bố sẽ tự khoá.</span
    >`,
  ],
} as const

/**
 * Into `svrPermissionBanner`. Lots are published as soon as they have results, so nobody closes sheets by hand at the
 * moment: the two buttons wait.
 */
export function permissionBanner() {
  const key = openSvrIndicator()
  if (!key) return nothing
  const isKnown = assignments.fresh || assignments.rows.length > 0
  const state = mayEdit(key) ? 'fill' : !isKnown ? 'unread' : maySeeSvr(key) ? 'read' : 'closed'
  const [look, sign, what, more] = states[state]
  // Who has no other task there is told below the page.
  const ended = (state === 'read' || state === 'closed') && me.writes && endedText()
  return html`<div class="${look} py-1 px-2 m-0">
    <span aria-hidden="true">${sign}</span> <b>${what}</b> ${more} ${ended ? `Phân công của bạn ${ended}` : nothing}
    <button type="button" id="btnSubmitSVRIndicator" hidden @click=${submitSVRIndicator}>Hoàn tất CT</button>
    <button type="button" id="btnRestoreSVRIndicator" hidden @click=${restoreSVRIndicator}>Mở khoá</button>
  </div>`
}

publish({
  submitSVRIndicator,
  restoreSVRIndicator,
  // Banner and tabs are drawn from the rights.
  _qcUpdateSheetPermissionUI: redraw,
  _qcUpdateIndicatorTabsVisibility: redraw,
})
