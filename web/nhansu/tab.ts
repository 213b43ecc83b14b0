// The personnel page's one screen: search, organisation and panel side by side.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { narrow } from '#components/page/narrow'
import { redraw, typed } from '#components/screens'
import { showToast } from '#components/toast'
import { NhansuMain } from './page'
import { panelView } from './panel/panel'
import { NhansuState } from './state'
import { NhansuTree, treeView } from './tree'

const SEARCH = 'nhansuSearch'
const PAUSE_MS = 250
/**
 * Shared by all calls of `search`, so that a new keystroke can cancel the wait of the one before.
 */
let waiting: ReturnType<typeof setTimeout> | undefined

/**
 * Each keystroke starts the pause anew, and the text is read only when it ends. Keys at 0, 100 and
 * 200 ms lead to one redraw at about 450 ms, with the last text.
 */
function search() {
  clearTimeout(waiting)
  waiting = setTimeout(() => {
    NhansuState.searchTerm = typed(SEARCH)
    redraw()
  }, PAUSE_MS)
}

/**
 * The error is caught and shown here, so the promise that the button gets is fulfilled even when
 * loading fails.
 */
const refresh = () =>
  NhansuMain.refresh().catch((error: unknown) => {
    console.error(error)
    showToast(`Lỗi tải dữ liệu: ${reasonOf(error)}`, 'error')
  })

/**
 * The search field gets no value from the template, so a redraw leaves alone what is being typed.
 * The width is asked anew at each drawing.
 */
export const view = () =>
  html`<div class="d-flex flex-fill" style="min-height:0">
    ${treeView()}
    <section class="flex-fill overflow-auto p-3" style="min-width:0">
      <div class="k-bar mb-2">
        ${
          narrow.matches
            ? html`<button
                type="button"
                class="btn btn-outline-secondary"
                aria-label="Cơ cấu tổ chức"
                @click=${NhansuTree.toggleDrawer}
              >
                ☰ Đơn vị
              </button>`
            : nothing
        }
        <input
          class="form-control"
          style="flex:1 1 7rem;min-width:0"
          type="search"
          id=${SEARCH}
          placeholder="🔍 Tìm toàn công ty: tên, mã, SĐT…"
          aria-label="Tìm nhân sự trong toàn công ty"
          @input=${search}
        />
        ${busyButton('↻', refresh, { look: 'btn btn-outline-secondary', busy: '', title: 'Làm mới' })}
      </div>
      ${panelView()}
    </section>
  </div>`
