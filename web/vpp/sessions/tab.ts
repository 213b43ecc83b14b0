// The tab of the ordering sessions.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { empty, failure, skeleton } from '#components/screens'
import { tiles } from '#components/tiles'
import type { SupplySession } from '#records/supplies'
import { showDay } from '#utils/dates'
import { allSessions, mayWrite } from '#vpp/page'
import { openSessionModal } from './session-form'
import { closeSession, deleteSession, loadSessions, sessionsRead } from './sessions'

export const open = loadSessions

const row = ({ id, name, startDate, endDate, status, orderCount = 0 }: SupplySession) =>
  html`<tr>
    <td><strong>${name}</strong></td>
    <td>${showDay(startDate)}</td>
    <td>${showDay(endDate)}</td>
    <td>${status === 'open' ? html`<span class="k-st ok">Đang mở</span>` : html`<span class="k-st">Đã đóng</span>`}</td>
    <td class="k-num">${orderCount}</td>
    <td class="text-end text-nowrap">
      ${
        mayWrite()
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
          : nothing
      }
    </td>
  </tr>`

export function view() {
  const opened = allSessions.filter(({ status }) => status === 'open').length
  if (!sessionsRead.done)
    return sessionsRead.failed
      ? failure('Lỗi tải đợt đăng ký', 'Kiểm tra mạng rồi thử lại.', () => void loadSessions())
      : skeleton()
  return html`${tiles([
      { label: '🟢 Đang mở', value: opened, decimals: 0 },
      { label: '🔒 Đã đóng', value: allSessions.length - opened, decimals: 0 },
      { label: '📅 Tổng số đợt', value: allSessions.length, decimals: 0 },
    ])}
    <div class="k-bar mb-2">
      ${
        mayWrite()
          ? html`<button type="button" class="btn btn-primary k-push" @click=${() => openSessionModal()}>
              + Tạo đợt đăng ký
            </button>`
          : nothing
      }
    </div>
    <div class="card">
      ${
        allSessions.length
          ? html`<div class="k-scroll">
              <table class="table table-hover k-table">
                <thead>
                  <tr>
                    <th>Tên đợt</th>
                    <th>Từ ngày</th>
                    <th>Đến ngày</th>
                    <th>Trạng thái</th>
                    <th class="k-num">Số đơn</th>
                    <th class="text-end">Thao tác</th>
                  </tr>
                </thead>
                <tbody>
                  ${repeat(allSessions, ({ id }) => id, row)}
                </tbody>
              </table>
            </div>`
          : empty('Chưa có đợt đăng ký nào')
      }
    </div>`
}
