// Records as a table: one can be opened, several selected.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { narrow } from '#components/page/narrow'
import { unroll } from '#components/tables/unroll'
import { getPersonName } from '#iso/names'
import { openDocDetail, openRecordDetail } from '#iso/operations'
import { docOf } from '#iso/page'
import { recordStatusBadge } from '#iso/records/badge'
import { fillerOf } from '#iso/records/core/filter'
import type { IsoRecord } from '#records/iso-records'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { selectedRecordIds, toggleAllRecords, toggleRecordSelection } from './selection'

const more = unroll()

const checked = (event: Event) => (event.target as HTMLInputElement).checked

function underDocument({ documentId, attachmentCode, attachmentName }: IsoRecord) {
  // The parent may be missing, as a record can outlive its document or have none; a dash takes its
  // place. The button carries data-apart so that a click on it opens the document and not the
  // record as well.
  const parent = docOf(documentId)
  return html`${
    parent
      ? html`<button
          type="button"
          class="btn btn-link px-0 py-md-0"
          data-apart
          @click=${() => openDocDetail(parent.id)}
        >
          ${parent.docCode}
        </button>`
      : html`<span class="text-secondary">—</span>`
  }${
    attachmentCode
      ? html`<small class="d-block text-secondary"
          >Mẫu ${attachmentCode}${attachmentName ? ` — ${attachmentName}` : ''}</small
        >`
      : nothing
  }`
}

/**
 * One record as a row that can be clicked as a whole. Where showDay gives nothing for the expiry
 * date, a dash is shown.
 */
function row(record: IsoRecord) {
  const { id, recordCode, title, mode, fileUrl, isConfidential } = record
  // Handed to the tick box through live(), which compares with the box as it is in the page. A
  // plain binding compares with the value drawn last and would miss that a click has changed the
  // box since.
  const selected = selectedRecordIds.has(id)
  // Clicks bubble up to the row. Those from inside an element marked data-apart, such as the cell
  // of the tick box, are left alone, or selecting a record would open it too. The button 'Xem' has
  // no handler of its own and relies on this one: marking it apart would make it dead.
  const open = (event: Event) => {
    if (!(event.target as Element).closest('[data-apart]')) void openRecordDetail(id)
  }
  // The selected row is coloured only on a wide screen. `nothing` removes the class attribute
  // altogether.
  return html`<tr
    class=${selected && !narrow.matches ? 'table-success' : nothing}
    style="cursor:pointer"
    @click=${open}
  >
    <td class="k-tickbox" data-label="" data-apart>
      <input
        type="checkbox"
        class="form-check-input"
        aria-label="Chọn ${recordCode}"
        .checked=${live(selected)}
        @change=${(event: Event) => toggleRecordSelection(id, checked(event))}
      />
    </td>
    <td class="k-wrap k-called" data-label="">
      <div>
        ${mode === 'online' ? '📐 ' : fileUrl ? '📎 ' : ''}<b>${recordCode}</b>
        ${
          isConfidential
            ? html`<span class="badge bg-info-subtle text-info-emphasis" title="Hồ sơ mật">🔒 Mật</span>`
            : nothing
        }
        <small class="d-block text-secondary">${title}</small>
      </div>
    </td>
    <td class="k-lead" data-label="">${recordStatusBadge(record)}</td>
    <td class="k-wrap k-whole" data-label=""><div>${underDocument(record)}</div></td>
    <td data-label="">
      <div>
        ${getPersonName(fillerOf(record))}<small class="d-block text-secondary">${showDay(record.createdAt)}</small>
      </div>
    </td>
    <td data-label="Hết hạn lưu">${showDay(record.expiryDate) || '—'}</td>
    <td class="text-end" data-label="">
      <button type="button" class="btn btn-link">Xem</button>
    </td>
  </tr>`
}

export function recordsTable(records: readonly IsoRecord[]) {
  // every() is true for an empty list, hence the check of the length: without it the box in the
  // heading would be ticked above a table with no rows. With 3 records of which 2 are selected it
  // stays unticked, and a click then selects the third.
  const all = records.length > 0 && records.every(({ id }) => selectedRecordIds.has(id))
  return html`<div class="k-scroll">
    <table class="table table-hover k-table k-stack k-led k-named tbl">
      <thead>
        <tr>
          <th>
            <input
              type="checkbox"
              class="form-check-input"
              title="Chọn tất cả"
              aria-label="Chọn tất cả"
              .checked=${live(all)}
              @change=${(event: Event) => toggleAllRecords(checked(event))}
            />
          </th>
          <th>Hồ sơ</th>
          <th>Trạng thái</th>
          <th>Theo tài liệu / mẫu</th>
          <th>Người lập</th>
          <th>Hết hạn lưu</th>
          <th></th>
        </tr>
      </thead>
      <tbody>
        ${more(records, 7, row, 'hồ sơ')}
      </tbody>
    </table>
  </div>`
}

// Unlike the names elsewhere that only ask for a redraw, this one returns the template, which the
// caller has to render.
publish({ _renderRecordsTable: recordsTable })
