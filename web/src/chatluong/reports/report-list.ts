// The tab of quality reports: how many are in each state, what waits for whom, and all of the period.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dateField } from '#components/date-field'
import { failure, skeleton, type View } from '#components/screens'
import { selectField } from '#components/select-field'
import type { QualityReport, ReportStatus } from '#records/quality-reports'
import { mayCompile } from './approval'
import { _getFactoryFullName } from '#src/chatluong/frame/organisation'
import { showDayTime } from '#utils/dates'
import { publish } from '#utils/modules'
import { openQReportDetail } from './report-detail'
import { openCreateQualityReportModal } from './report-draft-dialog'
import { amendmentBadge, counted, statusBadge, statusLabels } from './report-labels'
import { _qcReports, loadQualityReports, reportList, showPeriod } from './report-store'

/** Further buttons beside "Tạo báo cáo", for compilers and administrators. */
export const reportButtons: View[] = []
/** What stands above the cards. */
export const reportPanels: View[] = []

/**
 * Counts from the loaded list, not from the state chosen in the filter: that choice narrows the
 * table but leaves cards and columns as they are. Waiting daily reports from outside the period
 * are counted too.
 */
const inState = (status: ReportStatus) => _qcReports.filter((report) => report.status === status)

function cards() {
  return html`<section class="k-kpis" aria-label="Báo cáo theo trạng thái">
    ${counted.map((status) => {
      const { text, colour } = statusLabels[status]
      return html`<div class="k-kpi" style="border-left-color:${colour}">${text}<b>${inState(status).length}</b></div>`
    })}
  </section>`
}

/**
 * The heading counts all, the column lists the first five: eight reports give "(8)" above five
 * buttons. As the list puts the newest of the period first and waiting reports from outside it
 * last, those are the first to be cut; the table still shows them.
 */
const MOST_CARDS = 5
/**
 * The caller words the heading, while the colour comes from `statusLabels` as in the cards. A
 * report without a number is named by the first six characters of its id, so "a1b2c3d4" reads
 * DRAFT-a1b2c3.
 */
function _qrKanbanCol(label: string, status: ReportStatus) {
  const reports = inState(status)
  const { colour } = statusLabels[status]
  return html`<div class="col-12 col-md-4">
    <section class="card h-100" style="border-top:4px solid ${colour}">
      <h2 class="h6 m-0 p-2">${label} (${reports.length})</h2>
      <div class="list-group list-group-flush border-0">
        ${reports.slice(0, MOST_CARDS).map(
          (report) =>
            html`<button
              type="button"
              class="list-group-item list-group-item-action"
              @click=${() => openQReportDetail(report.id)}
            >
              <b>${report.certNumber || `DRAFT-${report.id.slice(0, 6)}`}</b> ${amendmentBadge(report)}<br />
              <span class="text-secondary"
                >${showPeriod(report)} · ${report.lotsSnapshot.length} lô · ${report.type}</span
              >
            </button>`,
        )}
        ${reports.length ? nothing : html`<p class="text-secondary px-2">Không có</p>`}
      </div>
    </section>
  </div>`
}

/**
 * In the order of the cells in `line`. The column of buttons has no caption here; `table` adds its
 * empty head, hence the `colspan` of one more than this list.
 */
const heads = ['#', 'Số báo cáo', 'Loại', 'Ngày SX', 'Nhà máy', 'Số lô', 'Trạng thái', 'Người lập', 'Lúc lập']

/**
 * `at` is the row's place among those shown, from 0, so the number in the first cell changes with
 * the filter and does not identify a report.
 */
const line = (report: QualityReport, at: number) =>
  html`<tr>
    <td>${at + 1}</td>
    <td><b>${report.certNumber || '—'}</b></td>
    <td>${report.type}</td>
    <td>${showPeriod(report)}</td>
    <td>${_getFactoryFullName(report.factory) || '—'}</td>
    <td class="k-num">${report.lotsSnapshot.length}</td>
    <td>${statusBadge(report.status)} ${amendmentBadge(report)}</td>
    <td>${report.createdByName || '—'}</td>
    <td>${showDayTime(report.createdAt)}</td>
    <td class="k-end">
      <button type="button" class="btn btn-outline-secondary btn-sm" @click=${() => openQReportDetail(report.id)}>
        📋 Chi tiết
      </button>
    </td>
  </tr>`

function table() {
  // An empty state lets every loaded report through.
  const shown = _qcReports.filter(({ status }) => !reportList.status || status === reportList.status)
  // Rows are keyed by id, so a row's elements stay with their report when the list is reordered.
  // The numeric head is found by its caption "Số lô": whoever renames it in `heads` must do so
  // here too.
  return html`<div class="card k-scroll">
    <table class="table table-hover k-table" id="qualityReportTable">
      <thead>
        <tr>
          ${heads.map((head) => html`<th class=${head === 'Số lô' ? 'k-num' : ''}>${head}</th>`)}
          <th class="k-end"></th>
        </tr>
      </thead>
      <tbody>
        ${repeat(shown, ({ id }) => id, line)}
        ${
          shown.length
            ? nothing
            : html`<tr>
                <td colspan=${heads.length + 1} class="text-secondary">Chưa có báo cáo</td>
              </tr>`
        }
      </tbody>
    </table>
  </div>`
}

function filters() {
  const { type, from, to, status } = reportList
  // The choice is stored first because `loadQualityReports` reads it from `reportList`. A cleared
  // date does not mean an open period: the load fills it again, `from` with the first day of last
  // month and `to` with today. In March, an emptied start becomes 1 February.
  const load = (change: Partial<typeof reportList>) => {
    Object.assign(reportList, change)
    // Not awaited: the load catches its own errors and marks them in `reportList.failed`. After
    // several quick changes only the latest load fills the list.
    void loadQualityReports()
  }
  // No entry for all types, unlike the states: the query asks for exactly one type.
  const types = [
    { value: 'SVR', label: 'SVR' },
    { value: 'LATEX', label: 'Latex' },
  ]
  const states = Object.entries(statusLabels).map(([value, { text }]) => ({ value, label: text }))
  // Type and dates start a new load; the state is only stored, since it filters what is already
  // there. The added buttons are called at each drawing and, like the one for a new report, only
  // for those who may compile.
  return html`<div class="k-bar">
    <div>
      <label class="form-label" for="qrFrom">Ngày sản xuất từ</label>
      ${dateField({ id: 'qrFrom', value: from, change: (day) => load({ from: day }) })}
    </div>
    <div>
      <label class="form-label" for="qrTo">đến</label>
      ${dateField({ id: 'qrTo', value: to, change: (day) => load({ to: day }) })}
    </div>
    ${selectField('qrType', 'Loại', choices(types, type), (value) => load({ type: value as typeof type }))}
    ${selectField(
      'qrStatus',
      'Trạng thái',
      choices(states, status, 'Tất cả'),
      (value) => (reportList.status = value as typeof status),
    )}
    ${
      mayCompile()
        ? html`<span class="k-push d-flex flex-wrap gap-2">
            ${reportButtons.map((button) => button())}
            <button type="button" class="btn btn-primary" @click=${openCreateQualityReportModal}>📝 Tạo báo cáo</button>
          </span>`
        : nothing
    }
  </div>`
}

function renderQualityReportsList() {
  // Comes first because a failed load empties the list, which would otherwise read as a period
  // without reports. The mark is cleared only by a load that succeeds, so this message also stays
  // during a retry.
  if (reportList.failed)
    return failure('Không tải được danh sách báo cáo.', 'Kiểm tra mạng rồi thử lại.', () => void loadQualityReports())
  // The skeleton is for an empty list only; a reload leaves the earlier reports on screen until
  // the new ones arrive.
  if (reportList.loading && !_qcReports.length) return html`<div class="card">${skeleton('Đang tải báo cáo…')}</div>`
  return html`${reportPanels.map((panel) => panel())} ${cards()}
    <div class="row g-2">
      ${_qrKanbanCol('⏳ Chờ TPKN duyệt', 'PENDING_APPROVAL')}
      ${_qrKanbanCol('✓ Đã duyệt (chuẩn bị công bố)', 'APPROVED')} ${_qrKanbanCol('📢 Đã công bố', 'PUBLISHED')}
    </div>
    ${table()}`
}

/**
 * The filters stand outside the list, so the period can still be changed while it loads or after
 * it failed. `minmax(0,1fr)` lets the column become narrower than the wide table in it, which
 * `1fr` alone would not.
 */
export const reportsView = () =>
  html`<div class="d-grid gap-2" style="grid-template-columns:minmax(0,1fr)">
    <section class="card card-body">${filters()}</section>
    ${renderQualityReportsList()}
  </div>`

publish({ loadQualityReports, openQReportDetail })
