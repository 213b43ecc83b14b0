// The register of nonconformities with its filters, and the corrective actions in progress.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { getDoerName, getPersonName } from '#iso/names'
import { allNCRs, failed, loaded } from '#iso/page'
import { subscribeNCRs } from '#iso/mirrors'
import type { Nonconformity } from '#records/iso-audits'
import { showDay, today } from '#utils/dates'
import { me } from '#utils/me'
import { isNcrOverdue, chosenNcrs, deadlineOf, isLaboratory, type NcrFilter, openNcrs, statusOf } from './core/register'
import { labChip, NCR_STATUS_LABELS, severityChip, stageText } from './labels'
import { openNCRModal } from './ncr-dialog'

/**
 * Kept at module level so that the choice outlives a redraw. It is changed in place, and the list
 * starts with the entries that are not closed.
 */
const _ncrFilter: NcrFilter = { q: '', st: 'open_all', mine: false }

/**
 * Real statuses stand between three values that no entry stores: open_all, the empty one for
 * everything, and overdue. Whatever is picked goes unchanged into the filter's st, so chosenNcrs
 * has to understand each value offered here.
 */
const STATUSES = [
  { value: 'open_all', label: 'Chưa đóng' },
  { value: '', label: 'Tất cả' },
  ...Object.entries(NCR_STATUS_LABELS).map(([value, label]) => ({ value, label })),
  { value: 'overdue', label: 'Quá hạn' },
]

/** In place of rows that are not known; nothing once they are. */
function unknown() {
  // Failure is asked first, so a register that could not be read offers another try even when some
  // rows are already held.
  if (failed.has('ncrs'))
    return failure('Không tải được sổ sự không phù hợp.', 'Kiểm tra mạng rồi thử lại.', subscribeNCRs)
  // Undefined tells the callers to go on and draw. Rows that are already there are enough for
  // that, even before the list is marked as loaded; an empty list counts as truly empty only after
  // that mark.
  return loaded.has('ncrs') || allNCRs.length ? undefined : skeleton()
}

/**
 * Shared by both lists, for the case that the register itself is empty and not merely filtered
 * down to nothing.
 */
const none = 'Chưa ghi nhận sự không phù hợp nào'

export function renderNCRsList() {
  // Takes only the part of the filter that changed, merges it into the shared object and redraws;
  // the rows are then chosen afresh from that object, so no control has to touch the table itself.
  const change = (value: Partial<NcrFilter>) => {
    Object.assign(_ncrFilter, value)
    redraw()
  }
  return html`<div class="k-bar align-items-center">
      <input
        class="form-control dt-search w-auto flex-fill"
        style="max-width:26rem"
        type="search"
        placeholder="🔍 Tìm mã, mô tả, điều khoản… (gõ không dấu được)"
        aria-label="Tìm sự không phù hợp"
        @input=${({ target }: Event) => change({ q: (target as HTMLInputElement).value })}
      />
      ${filterSelect('', 'Trạng thái', choices(STATUSES, _ncrFilter.st), (value) => change({ st: value }))}
      <label class="form-check m-0"
        ><input
          class="form-check-input"
          type="checkbox"
          .checked=${_ncrFilter.mine}
          @change=${({ target }: Event) => change({ mine: (target as HTMLInputElement).checked })}
        />
        Tôi phụ trách</label
      >
      ${
        me.writes
          ? button('+ Ghi nhận sự không phù hợp', () => openNCRModal(), { look: 'btn btn-primary k-push' })
          : nothing
      }
    </div>
    ${_renderNcrRows()}`
}

/**
 * Waiting or failure replaces the count as well as the table, so that no "0" is shown for a
 * register that is not known yet.
 */
function _renderNcrRows() {
  const wait = unknown()
  if (wait) return html`<div class="card">${wait}</div>`
  // Read once and handed to both the filter and the rows, so that one drawing judges lateness by a
  // single day.
  const day = today()
  // Only the first count in the line below follows the filter; the open ones and the total are
  // taken from the whole register. With no match, the text depends on whether the register has
  // entries at all: either the filter hides them or nothing was recorded.
  const shown = chosenNcrs(allNCRs, _ncrFilter, { day, uid: me.id, nameOf: getPersonName })
  return html`<p class="text-secondary mb-0">
      Hiển thị ${shown.length} · đang mở ${openNcrs(allNCRs).length} / tổng ${allNCRs.length}
    </p>
    <div class="card">
      ${
        shown.length
          ? html`<div class="k-scroll">
              <table class="table table-hover k-table k-stack tbl">
                <thead>
                  <tr>
                    <th>Mã</th>
                    <th>Mức độ</th>
                    <th>Sự không phù hợp</th>
                    <th>Người phụ trách</th>
                    <th>Hạn</th>
                    <th>Bước</th>
                  </tr>
                </thead>
                <tbody>
                  ${repeat(
                    shown,
                    ({ id }) => id,
                    (ncr) => row(ncr, day),
                  )}
                </tbody>
              </table>
            </div>`
          : allNCRs.length
            ? empty(
                'Không có sự không phù hợp nào khớp bộ lọc',
                `Đổi trạng thái lọc hoặc xoá ô tìm để xem ${allNCRs.length} phiếu.`,
              )
            : empty(
                none,
                'Chưa nhập ≠ không có. Phát hiện trong đánh giá nội bộ, khiếu nại khách hàng, sản phẩm không phù hợp… đều phải ghi thành phiếu (ISO 9001 §10.2).',
              )
      }
    </div>`
}

/**
 * The click is handled on the whole row. The button around the code has no handler of its own: its
 * click bubbles up to the row, which also lets the keyboard open the entry. A closed entry names
 * its person through getPersonName, one still open through getDoerName.
 */
function row(ncr: Nonconformity, day: string) {
  // Only the first line of the description serves as the title, and the cell cuts that to 110
  // characters; a missing description gives an empty title.
  const [title = ''] = (ncr.description ?? '').split('\n')
  return html`<tr style="cursor:pointer" @click=${() => openNCRModal(ncr.id)}>
    <td class="text-nowrap">
      <button type="button" class="btn btn-link p-0 fw-bold">${ncr.ncrCode || '—'}</button>
      ${isLaboratory(ncr) ? labChip : nothing}
    </td>
    <td>${severityChip(ncr)}</td>
    <td class="k-wrap" data-label="">
      <span
        >${title.slice(0, 110)}${
          ncr.clause ? html`<small class="d-block text-secondary">Điều khoản ${ncr.clause}</small>` : nothing
        }</span
      >
    </td>
    <td>
      ${(statusOf(ncr) === 'closed' ? getPersonName : getDoerName)(ncr.assigneeUid) || html`<span class="k-st warn">Chưa giao</span>`}
    </td>
    <td class="text-nowrap">
      ${showDay(deadlineOf(ncr)) || '—'}
      ${isNcrOverdue(ncr, day) ? html`<span class="k-st bad">quá hạn</span>` : nothing}
    </td>
    <td class="text-nowrap">${stageText(statusOf(ncr))}</td>
  </tr>`
}

// ---- corrective actions

/** What is known of whether it has worked. */
function effect({ effectiveness, verifyDueDate }: Nonconformity, day: string) {
  // A conclusion wins over any date: once one is stored, the day set for the check no longer
  // matters.
  if (effectiveness === 'effective') return '✅ Có hiệu lực'
  if (effectiveness === 'not_effective') return '❌ Chưa hiệu lực'
  // Covers a missing day and an empty one, which must be sorted out before the comparison below.
  if (!verifyDueDate) return 'Chưa hẹn kiểm lại'
  // Days are compared as text, which works because they are written year first. The day itself is
  // still in time: a check set for 2025-03-10 is late from 2025-03-11.
  if (verifyDueDate >= day) return `Hẹn kiểm ${showDay(verifyDueDate)}`
  return html`<span
    >⏰ Quá hạn kiểm lại<small class="d-block text-secondary">hẹn ${showDay(verifyDueDate)}</small></span
  >`
}

export function renderCAList() {
  const wait = unknown()
  if (wait) return html`<div class="card">${wait}</div>`
  const day = today()
  // Only the two middle stages belong here: being corrected, and waiting for the check. Statuses
  // go through statusOf, as in the register, and not straight from the entry.
  const shown = allNCRs.filter((ncr) => ['corrective_action', 'verifying'].includes(statusOf(ncr)))
  // An empty table can mean two things, so the text tells them apart: entries exist but none is at
  // this stage, or nothing was ever recorded, which must not read as everything being corrected.
  if (!shown.length)
    return html`<div class="card">
      ${empty(
        'Không có hành động khắc phục đang thực hiện',
        allNCRs.length
          ? 'Các phiếu hiện có đều chưa tới bước khắc phục hoặc đã đóng.'
          : html`<span
              ><span class="text-warning-emphasis">${none}</span> — nên chưa có gì để khắc phục, không phải đã khắc phục
              xong.</span
            >`,
      )}
    </div>`
  // Looks at dueDate alone, the date its column shows. An entry without one is never late, and one
  // due today is not late until tomorrow.
  const late = ({ dueDate }: Nonconformity) => !!dueDate && dueDate < day
  // Rows are keyed by id, so that an entry keeps its own row elements when others join or leave
  // the list. Here only the last button opens the dialog, not the row.
  return html`<div class="card">
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack tbl">
        <thead>
          <tr>
            <th>Sự không phù hợp</th>
            <th>Hành động khắc phục</th>
            <th>Người làm</th>
            <th>Hạn</th>
            <th>Trạng thái</th>
            <th>Xác nhận hiệu lực</th>
            <th><span class="visually-hidden">Xem</span></th>
          </tr>
        </thead>
        <tbody>
          ${repeat(
            shown,
            ({ id }) => id,
            (ncr) =>
              html`<tr>
                <td class="k-wrap" data-label="">${(ncr.description ?? '').slice(0, 50)}</td>
                <td class="k-wrap">${(ncr.correctiveAction ?? '').slice(0, 100) || '—'}</td>
                <td>${getDoerName(ncr.assigneeUid)}</td>
                <td class="text-nowrap">
                  ${showDay(ncr.dueDate)} ${late(ncr) ? html`<b class="text-danger">⚠️ QUÁ HẠN</b>` : nothing}
                </td>
                <td class="text-nowrap">${statusOf(ncr) === 'verifying' ? '🔍 Xác minh' : '🛠️ Đang xử lý'}</td>
                <td>${effect(ncr, day)}</td>
                <td data-label="">
                  <button
                    type="button"
                    class="btn btn-link"
                    aria-label="Xem ${ncr.ncrCode}"
                    @click=${() => openNCRModal(ncr.id)}
                  >
                    👁️
                  </button>
                </td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>
  </div>`
}
