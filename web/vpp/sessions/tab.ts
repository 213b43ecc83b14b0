// The tab of the ordering sessions.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { table } from '#components/tables/plain-table'
import { failure, skeleton } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'
import { allSessions } from '#vpp/page'
import { openSessionModal } from './session-form'
import { closeSession, deleteSession, loadSessions, sessionsRead } from './sessions'

/**
 * Reads again even when the sessions are already there. The rows of the last read stay in view
 * meanwhile, because view() looks at `sessionsRead.done`, which does not go back to false.
 */
export const open = loadSessions

/**
 * Before the first successful read it shows a skeleton, or the failure with a retry once a try has
 * gone wrong. After that a failed read leaves `done` true, so the old rows stay and just the toast
 * tells of it. The retry needs no redraw of its own, as loadSessions ends with one.
 */
export function view() {
  const opened = allSessions.filter(({ status }) => status === 'open').length
  if (!sessionsRead.done)
    return sessionsRead.failed
      ? failure('Lỗi tải đợt đăng ký', 'Kiểm tra mạng rồi thử lại.', () => void loadSessions())
      : skeleton()
  // Whatever is not 'open' counts as closed: 5 sessions with 2 open show 3 closed, so the first
  // two tiles add up to the third. Without `me.writes` the create button and the row actions are
  // left out. The lock is offered for open sessions; a closed one can be opened again through the
  // status field of the edit form. Closing and deleting ask first and reload the list after a
  // successful write, so the handlers here do neither.
  return html`${tiles([
      { label: '🟢 Đang mở', value: opened, decimals: 0 },
      { label: '🔒 Đã đóng', value: allSessions.length - opened, decimals: 0 },
      { label: '📅 Tổng số đợt', value: allSessions.length, decimals: 0 },
    ])}
    <div class="k-bar mb-2">
      ${me.writes ? button('+ Tạo đợt đăng ký', () => openSessionModal(), { look: 'btn btn-primary k-push' }) : nothing}
    </div>
    <div class="card">
      ${table({
        columns: [
          { label: 'Tên đợt', show: ({ name }) => html`<strong>${name}</strong>` },
          { label: 'Từ ngày', show: ({ startDate }) => showDay(startDate) },
          { label: 'Đến ngày', show: ({ endDate }) => showDay(endDate) },
          {
            label: 'Trạng thái',
            show: ({ status }) =>
              status === 'open' ? html`<span class="k-st ok">Đang mở</span>` : html`<span class="k-st">Đã đóng</span>`,
          },
          { label: 'Số đơn', show: ({ orderCount = 0 }) => orderCount, number: true },
          {
            label: 'Thao tác',
            show: ({ id, name, status }) =>
              me.writes
                ? html`<button
                      type="button"
                      class="btn btn-link"
                      title="Sửa đợt"
                      aria-label="Sửa ${name}"
                      @click=${() => openSessionModal(id)}
                    >
                      ✏️
                    </button>
                    ${
                      status === 'open'
                        ? html`<button
                            type="button"
                            class="btn btn-link"
                            title="Đóng đợt"
                            aria-label="Đóng ${name}"
                            @click=${() => closeSession(id)}
                          >
                            🔒
                          </button>`
                        : nothing
                    }
                    <button
                      type="button"
                      class="btn btn-link"
                      title="Xóa đợt"
                      aria-label="Xóa ${name}"
                      @click=${() => deleteSession(id)}
                    >
                      🗑
                    </button>`
                : nothing,
            end: true,
          },
        ],
        rows: allSessions,
        none: 'Chưa có đợt đăng ký nào',
        key: ({ id }) => id,
        stack: true,
      })}
    </div>`
}
