// A global administrator empties the whole history of check-ins, after typing a word.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { ask, openDialog } from '#components/dialog'
import { showToast } from '#components/toast'
import { reasonOf } from '#utils/reason'
import { isCompanyAdmin, addCard, hideLoading, showLoading } from '#diemdanh/page'
import { CHECKINS } from '#records/checkins'
import { inBatches } from '#utils/documents/batches'
import { collection, db, getDocsFromServer } from '#utils/db'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'

/**
 * Compared exactly as typed: other capitals or a space around it cancel the deletion.
 */
const WORD = 'HGPTFRGTZEK'

/** What was typed, letter by letter; null when the person leaves. */
const typedWord = () =>
  new Promise<string | null>((answer) => {
    // Stays null unless OK is pressed, so leaving the dialog can never equal the word.
    let typed: string | null = null
    const label = `Nhập "${WORD}" để xác nhận xóa toàn bộ lịch sử điểm danh:`
    openDialog({
      title: 'Xác nhận',
      guard: false,
      body: ({ element }) =>
        html`<label class="form-label" for="${element.id}-word">${label}</label>
          <input class="form-control" id="${element.id}-word" autocomplete="off" autocapitalize="off" />`,
      save: {
        label: 'OK',
        danger: true,
        // Takes the text out of the input while the dialog still has it; `closed` then answers
        // with it. The `void` keeps the typed text from becoming the result of `run`.
        run: ({ element }) => void (typed = element.querySelector('input')!.value),
      },
      closed: () => answer(typed),
    })
  })

async function clearAllCheckins() {
  // The card is drawn for administrators only, but the function is also published below, so it
  // asks again for itself.
  if (!isCompanyAdmin()) return showToast('⛔ Chỉ Admin mới có quyền xóa dữ liệu!', 'error')
  const text = 'Thao tác này sẽ xóa tất cả dữ liệu điểm danh của tất cả nhân viên!\n\nBấm OK để tiếp tục...'
  const title = '⚠️ XÓA TOÀN BỘ LỊCH SỬ ĐIỂM DANH?'
  if (!(await ask({ title, text, yes: 'OK', no: 'Cancel', danger: true }))) return
  // Leaving the dialog (null) and a mistyped word both end here, before anything is read or
  // deleted.
  if ((await typedWord()) !== WORD) return showToast('Đã hủy thao tác', 'info')
  showLoading('Đang xóa dữ liệu điểm danh...')
  try {
    // Read from the server and not from the device's cache, which may hold only some of the
    // records; without a connection this throws and the catch reports it.
    const { docs } = await getDocsFromServer(collection(db, CHECKINS))
    if (!docs.length) return showToast('Không có dữ liệu để xóa', 'info')
    const count = await inBatches(db, docs, (batch, { ref }) => batch.delete(ref), 500)
    showToast(`✅ Đã xóa ${count} bản ghi điểm danh!`, 'success')
    // Told only once the deletion has gone through; an empty history or an error before this point
    // announces no change.
    changed('checkins')
    await (await import('#diemdanh/report/report')).loadDashboardData() // the figures above the button
  } catch (error) {
    showToast(`❌ Lỗi: ${reasonOf(error)}`, 'error')
  } finally {
    // Also runs after the early return for an empty history, which would otherwise leave the
    // loading display standing.
    hideLoading()
  }
}

// The administrator is checked inside the callback, each time it is called, and not once when the
// module loads.
addCard('report', 90, 'adminCheckinDeleteSection', () =>
  isCompanyAdmin()
    ? html`<div class="card mb-3">
        <div class="card-body">
          <h2 class="h5">⚠️ Quản lý dữ liệu điểm danh</h2>
          ${button('🗑️ Xóa toàn bộ dữ liệu điểm danh', clearAllCheckins, { look: 'btn btn-danger' })}
        </div>
      </div>`
    : nothing,
)
publish({ clearAllCheckins })
