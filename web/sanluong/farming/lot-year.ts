// A lot's farming year for its dossier: the tasks, and the minutes of its field supervision.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { lbOpen } from '#components/pictures/lightbox'
import { table } from '#components/tables/plain-table'
import { showDay, showShortDay, thisYear } from '#utils/dates'
import { SanluongDossier } from '#sanluong/dossier'
import { nameOf, SanluongNongVu, readLotYear } from './calendar'
import { MINUTES_NAMES, TASK_STATUSES } from './constants'
import type { AcceptedBy } from './core/tasks'
import { answerParts } from './task-view'

const card = (one: AcceptedBy) =>
  html`<div class="card card-body py-2 mb-2">
    <div>
      <b>${showDay(one.ngay)} · ${MINUTES_NAMES[one.loai === 'bonphan' ? 'bonphan' : one.loaiNV]}</b> —
      ${one.createdByName}
    </div>
    <div>${one.noiDung}</div>
    ${
      one.photos?.length
        ? html`<div class="d-flex flex-wrap gap-1 mt-1">
            ${one.photos.slice(0, 6).map(
              (address, at) =>
                html`<button
                  type="button"
                  class="btn p-0"
                  aria-label="Xem ảnh ${at + 1}"
                  @click=${() => lbOpen(address)}
                >
                  <img src=${address} alt="" width="56" height="56" style="object-fit:cover" />
                </button>`,
            )}
          </div>`
        : nothing
    }
  </div>`

/** In January people print the year that has ended. It is the calendar's year, too. */
function otherYear(nam: number) {
  const other = nam === thisYear() ? nam - 1 : thisYear()
  return html`<button
    type="button"
    class="btn btn-link btn-sm"
    @click=${() => {
      void SanluongNongVu.doiNam(other)
      SanluongDossier.openTab('nongvu')
    }}
  >
    Xem năm ${other}
  </button>`
}

/** Fails where the year cannot be read. */
export async function lotYear(lotKey: string) {
  const { nam, tasks, minutes } = await readLotYear(lotKey)
  return html`<div class="k-bar align-items-center mb-2">
      <b>🌱 Nông vụ năm ${nam}</b> ${otherYear(nam)}
      ${button('🖨 In hồ sơ nông vụ năm', () => void SanluongNongVu.inHoSo(lotKey), {
        look: 'btn btn-outline-secondary btn-sm k-push',
      })}
    </div>
    ${
      tasks.length || minutes.length
        ? nothing
        : html`<p>
            Lô này chưa có việc nông vụ ${nam} (chưa sinh kế hoạch, hoặc loại vườn không phải KD/KTCB) và chưa có biên
            bản nào.
          </p>`
    }
    ${
      tasks.length
        ? html`<div class="mb-3">
            ${table({
              columns: [
                { label: 'Công việc', show: (row) => nameOf(row), long: true },
                { label: 'Lần', show: (row) => row.task.lan },
                {
                  label: 'Thời gian',
                  show: (row) => html`${showShortDay(row.task.tu)} – ${showShortDay(row.task.den)}`,
                  phone: 'bare',
                },
                {
                  label: 'Trạng thái',
                  show: (row) =>
                    html`<span class=${TASK_STATUSES[row.status].look}>${TASK_STATUSES[row.status].n}</span>`,
                  phone: 'first',
                },
                { label: 'Chi tiết', show: (row) => answerParts(row), long: true, phone: 'bare' },
              ],
              rows: tasks,
            })}
          </div>`
        : nothing
    }
    ${
      minutes.length
        ? html`<h3 class="h6">📋 Biên bản giám sát hiện trường (${minutes.length})</h3>
            ${minutes.map(card)}`
        : nothing
    }`
}
