// Which stored test values were changed, by whom and why.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { failure, redraw, skeleton } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import { TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import type { TestChange } from '#records/laboratory-audit'
import { shownChanges, exportAuditLogCSV, initAuditLogTab, loadAuditLog, changeLog, MOST_LOGGED } from './trash-log'
import { fieldLabel, kindOfEntry, timeOfEntry, valueText } from '#chatluong/sheets/core/edits'
import { definitionOf, indicatorsOf } from '#chatluong/terms/core/indicators'
import { showDay, showDayTime } from '#utils/dates'

/**
 * These three narrow what has already been read. The two days are left out because `loadAuditLog`
 * applies them while reading, so `day` has to start a new reading.
 */
type Chosen = 'collection' | 'indicator' | 'search'
/**
 * Makes the handler for one field of `changeLog`. It only redraws, since `list` filters the loaded
 * entries anew through `shownChanges` at each drawing; no query is sent.
 */
const choose =
  (field: Chosen) =>
  ({ target }: Event) => {
    changeLog[field] = (target as HTMLInputElement | HTMLSelectElement).value
    // The indicators on offer depend on the kind. One chosen under SVR may be absent from the
    // latex list and would go on filtering without being shown there, so a new kind starts again
    // with '' for all.
    if (field === 'collection') changeLog.indicator = ''
    redraw()
  }
/**
 * One end of the span of days. The value must be stored before the reading starts, because
 * `loadAuditLog` takes both days from `changeLog` and not from an argument.
 */
const day = (id: string, label: string, field: 'from' | 'to') =>
  html`<div>
    <label class="form-label" for=${id}>${label}</label>
    ${dateField({
      id,
      value: changeLog[field],
      change(value) {
        changeLog[field] = value
        void loadAuditLog()
      },
    })}
  </div>`

/** Those of the chosen kind. */
const indicators = () =>
  (['SVR', 'LATEX'] as const)
    .filter((kind) => !changeLog.collection || changeLog.collection === (kind === 'SVR' ? TESTS_SVR : TESTS_LATEX))
    .flatMap((kind) => indicatorsOf(kind).map((value) => ({ value, label: definitionOf(kind, value)!.label })))

/**
 * The search box is bound through `live`, which compares with what the input holds at the moment
 * and not with the value last drawn. A redraw during typing thus leaves the box in step with
 * `changeLog.search`.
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
          changeLog.collection,
          'Tất cả',
        )}
      </select>
    </div>
    <div>
      <label class="form-label" for="auditFilterIndicator">Chỉ tiêu</label>
      <select class="form-select" id="auditFilterIndicator" @change=${choose('indicator')}>
        ${choices(indicators(), changeLog.indicator, 'Tất cả')}
      </select>
    </div>
    <div>
      <label class="form-label" for="auditFilterSearch">Tìm</label>
      <input
        class="form-control"
        type="search"
        id="auditFilterSearch"
        placeholder="Lô, người sửa, lý do"
        .value=${live(changeLog.search)}
        @input=${choose('search')}
      />
    </div>
    <span class="k-push d-flex gap-2">
      <button type="button" class="btn btn-outline-secondary" @click=${loadAuditLog}>↻ Tải lại</button>
      <button type="button" class="btn btn-outline-secondary" @click=${exportAuditLogCSV}>📤 Xuất CSV</button>
    </span>`

/**
 * Each `show` gets the whole entry, so a cell may draw on several fields: the person falls back
 * from name to email to a dash.
 */
const columns: PlainColumn<TestChange>[] = [
  { label: 'Thời gian', phone: 'bare', show: (entry) => showDayTime(timeOfEntry(entry)) },
  { label: 'Người sửa', phone: 'bare', show: ({ userName, userEmail }) => userName || userEmail || '—' },
  { label: 'Loại', phone: 'bare', show: kindOfEntry },
  { label: 'Chỉ tiêu', phone: 'bare', show: ({ indicator }) => indicator },
  { label: 'Ngày TN', phone: 'none', show: ({ testDate }) => showDay(testDate) },
  { label: 'Lô', show: ({ lot }) => lot },
  { label: 'Mẫu#', number: true, show: ({ sampleNo }) => sampleNo },
  {
    label: 'Trường',
    phone: 'name',
    // The label depends on the indicator as well as on the field; the field's name as stored stays
    // readable in the tooltip.
    show: ({ indicator, field }) => html`<span title=${field}>${fieldLabel(indicator, field)}</span>`,
  },
  { label: 'Cũ', number: true, show: ({ oldValue }) => html`<s class="text-danger">${valueText(oldValue)}</s>` },
  {
    label: 'Mới',
    number: true,
    phone: 'first',
    show: ({ newValue }) => html`<b class="text-success">${valueText(newValue)}</b>`,
  },
  { label: 'Lý do', long: true, phone: 'bare', show: ({ reason }) => reason },
]
/**
 * Made once and handed to the table at every drawing. Made inside `list`, it would be a new one
 * each time.
 */
const more = unroll()

/**
 * The order of the checks matters. A failed first reading leaves `entries` undefined, so the
 * problem must be looked at before the skeleton, or the failure would never be seen. An empty
 * array passes both checks and reaches the table, which then says that there is nothing.
 */
function list() {
  if (changeLog.problem) return failure(`Lỗi tải: ${changeLog.problem}`, '', () => void loadAuditLog())
  if (!changeLog.entries) return skeleton('Đang tải...')
  // Filtered once for both the rows and the footer, so that the total is the number of entries the
  // filters leave, not the number read.
  const shown = shownChanges()
  return html`${table({
      columns,
      rows: shown,
      more,
      rest: 'bản ghi',
      height: '65vh',
      none: 'Không có bản ghi nào',
      bodyId: 'auditLogTbody',
    })}
    <div class="card-footer bg-white" id="auditCountInfo">
      Tổng: ${shown.length} bản ghi (load tối đa ${MOST_LOGGED} gần nhất)${changeLog.loading ? ' · Đang tải...' : ''}
    </div>`
}

/**
 * The filters stand outside `list`, so the days and the reload button stay within reach during a
 * failure or the first reading.
 */
export const view = () =>
  html`<div class="card">
    <div class="card-header k-bar">${filters()}</div>
    ${list()}
  </div>`
/**
 * Drawing reads nothing by itself: until this has run, or the person reloads, `list` shows the
 * skeleton.
 */
export const open = initAuditLogTab
