// Which stored test values were changed, by whom and why.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/date-field'
import { failure, redraw, skeleton } from '#components/screens'
import { capped } from '#components/unroll'
import { TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import type { TestChange } from '#records/laboratory-audit'
import {
  _filterAuditForExport,
  exportAuditLogCSV,
  initAuditLogTab,
  loadAuditLog,
  log,
  NEWEST,
} from '#src/chatluong/trash/trash-log'
import { fieldLabel, kindOfEntry, timeOfEntry, valueText } from '#src/chatluong/sheets/core/edits'
import { definitionOf, indicatorsOf } from '#src/chatluong/terms/core/indicators'
import { showDay, showDayTime } from '#utils/dates'

/**
 * The fields of `log` that are set from a control as plain text; the two days go through `day`
 * instead.
 */
type Chosen = 'collection' | 'indicator' | 'search'
/**
 * Makes the handler for one field. It writes to the shared `log` and only redraws: nothing is
 * loaded again, because `table` filters the entries at every draw.
 */
const choose =
  (field: Chosen) =>
  ({ target }: Event) => {
    log[field] = (target as HTMLInputElement | HTMLSelectElement).value
    // The indicators on offer depend on the kind. Without this reset, one of SVR could stay chosen
    // after a switch to Latex, and the table would be filtered by something that the list no
    // longer shows.
    if (field === 'collection') log.indicator = ''
    redraw()
  }
/**
 * Unlike the other filters, a changed day loads the entries again. The value has to be in `log`
 * before the call, since `loadAuditLog` is handed nothing here.
 */
const day = (id: string, label: string, field: 'from' | 'to') =>
  html`<div>
    <label class="form-label" for=${id}>${label}</label>
    ${dateField({
      id,
      value: log[field],
      change(value) {
        log[field] = value
        void loadAuditLog()
      },
    })}
  </div>`

/** Those of the chosen kind. */
const indicators = () =>
  (['SVR', 'LATEX'] as const)
    .filter((kind) => !log.collection || log.collection === (kind === 'SVR' ? TESTS_SVR : TESTS_LATEX))
    .flatMap((kind) => indicatorsOf(kind).map((value) => ({ value, label: definitionOf(kind, value)!.label })))

/**
 * The search field is bound with `live`, which compares with what the field really holds and not
 * with what was drawn last, so a text changed in `log` reaches the field even after typing.
 */
const filters = () =>
  html`${day('auditFilterFrom', 'Ngày TN từ', 'from')} ${day('auditFilterTo', 'đến', 'to')}
    <div>
      <label class="form-label" for="auditFilterCollection">Loại</label>
      <select class="form-select" id="auditFilterCollection" @change=${choose('collection')}>
        ${choices(
          [
            { value: TESTS_SVR, label: 'SVR' },
            { value: TESTS_LATEX, label: 'Latex' },
          ],
          log.collection,
          'Tất cả',
        )}
      </select>
    </div>
    <div>
      <label class="form-label" for="auditFilterIndicator">Chỉ tiêu</label>
      <select class="form-select" id="auditFilterIndicator" @change=${choose('indicator')}>
        ${choices(indicators(), log.indicator, 'Tất cả')}
      </select>
    </div>
    <div>
      <label class="form-label" for="auditFilterSearch">Tìm</label>
      <input
        class="form-control"
        type="search"
        id="auditFilterSearch"
        placeholder="Lô, người sửa, lý do"
        .value=${live(log.search)}
        @input=${choose('search')}
      />
    </div>
    <span class="k-push d-flex gap-2">
      <button type="button" class="btn btn-outline-secondary" @click=${loadAuditLog}>↻ Tải lại</button>
      <button type="button" class="btn btn-outline-secondary" @click=${exportAuditLogCSV}>📤 Xuất CSV</button>
    </span>`

/**
 * Must equal the headings in `table` and the cells in `line`. The row with a message spans this
 * many, and `capped` is given the same number.
 */
const columns = 11
const message = (text: string, look = 'text-secondary') =>
  html`<tr>
    <td colspan=${columns} class="k-wrap py-4 text-center ${look}">${text}</td>
  </tr>`

/**
 * Who made the change is shown by name, else by email, else as a dash; an empty name counts as
 * none. The column for the field shows a readable label and keeps the stored field name as its
 * tooltip.
 */
function line(entry: TestChange) {
  const { userName, userEmail, indicator, testDate, lot, sampleNo, field, oldValue, newValue, reason } = entry
  return html`<tr>
    <td>${showDayTime(timeOfEntry(entry))}</td>
    <td>${userName || userEmail || '—'}</td>
    <td>${kindOfEntry(entry)}</td>
    <td>${indicator}</td>
    <td>${showDay(testDate)}</td>
    <td>${lot}</td>
    <td class="k-num">${sampleNo}</td>
    <td title=${field}>${fieldLabel(indicator, field)}</td>
    <td class="k-num"><s class="text-danger">${valueText(oldValue)}</s></td>
    <td class="k-num"><b class="text-success">${valueText(newValue)}</b></td>
    <td class="k-wrap">${reason}</td>
  </tr>`
}

/**
 * The order of the checks matters. A problem comes first, so it shows even if entries of an
 * earlier load are still there. Without entries the skeleton stands. An empty list is not the same
 * as none: it passes, and the table says that there are no records. While a reload runs over
 * existing entries, the table stays and only its footer tells of the loading.
 */
function table() {
  if (log.problem) return failure(`Lỗi tải: ${log.problem}`, '', () => void loadAuditLog())
  if (!log.entries) return skeleton('Đang tải...')
  // Filtered anew at every draw, by `log` as it then stands. The total in the footer is therefore
  // that of the filtered entries, not of all that were loaded; the 2000 beside it is fixed text.
  const shown = _filterAuditForExport()
  return html`<div class="k-scroll" style="max-height:65vh">
      <table class="table table-hover k-table">
        <thead>
          <tr>
            <th>Thời gian</th>
            <th>Người sửa</th>
            <th>Loại</th>
            <th>Chỉ tiêu</th>
            <th>Ngày TN</th>
            <th>Lô</th>
            <th class="k-num">Mẫu#</th>
            <th>Trường</th>
            <th class="k-num">Cũ</th>
            <th class="k-num">Mới</th>
            <th>Lý do</th>
          </tr>
        </thead>
        <tbody id="auditLogTbody">
          ${shown.length ? capped(shown, NEWEST, columns, line) : message('Không có bản ghi nào')}
        </tbody>
      </table>
    </div>
    <div class="card-footer bg-white" id="auditCountInfo">
      Tổng: ${shown.length} bản ghi (load tối đa 2000 gần nhất)${log.loading ? ' · Đang tải...' : ''}
    </div>`
}

export const view = () =>
  html`<div class="card">
    <div class="card-header k-bar">${filters()}</div>
    ${table()}
  </div>`
export const open = initAuditLogTab
