// The tab of quality reports: how many are in each state, what waits for whom, and all of the period.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { failure, skeleton, type View } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import type { QualityReport, ReportStatus } from '#records/quality-reports'
import { factoryFullName } from '#chatluong/frame/organisation'
import { showDayTime } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { openQReportDetail } from './report-detail'
import { openCreateQualityReportModal } from './report-draft-dialog'
import { amendmentBadge, countedStatuses, statusBadge, statusLabels } from './report-labels'
import { qualityReports, isWaiting, loadQualityReports, reportList, showPeriod } from './report-store'

/** Further buttons beside "Tạo báo cáo", for compilers and administrators. */
export const reportButtons: View[] = []
/** What stands above the cards. */
export const reportPanels: View[] = []

/**
 * `filter` gives a new array each time, so `columnOfState` may sort the result in place without
 * disturbing the order of the shared list.
 */
const inState = (status: ReportStatus) => qualityReports.filter((report) => report.status === status)

function cards() {
  // The counts cover everything loaded for the chosen period and type. The status filter does not
  // change them, as it applies to the table only.
  return html`<section class="k-kpis" aria-label="Báo cáo theo trạng thái">
    ${countedStatuses.map((status) => {
      const { text, colour } = statusLabels[status]
      return html`<div class="k-kpi" style="border-left-color:${colour}">${text}<b>${inState(status).length}</b></div>`
    })}
  </section>`
}

const MOST_CARDS = 5
function columnOfState(label: string, status: ReportStatus) {
  // Daily reports wait in a panel of their own; one that was signed and handed in must not disappear behind them.
  const reports = inState(status).sort((one, other) => +isWaiting(one) - +isWaiting(other))
  const { colour } = statusLabels[status]
  // The heading counts all reports of the state while the list stops at `MOST_CARDS`: with 8 it
  // says 8 and shows five, and the rest are found in the table below. A report without a number
  // goes by "DRAFT-" and the first six characters of its id.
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
 * The first column numbers the rows as they are shown, so a report gets another number when the
 * filter changes. It is no lasting mark of the report.
 */
const columns: PlainColumn<QualityReport>[] = [
  { label: '#', phone: 'none', show: (_report, at) => at + 1 },
  { label: 'Số báo cáo', phone: 'name', show: ({ certNumber }) => html`<b>${certNumber || '—'}</b>` },
  { label: 'Loại', phone: 'bare', show: ({ type }) => type },
  { label: 'Ngày SX', phone: 'bare', show: showPeriod },
  { label: 'Nhà máy', phone: 'bare', show: ({ factory }) => factoryFullName(factory) || '—' },
  { label: 'Số lô', number: true, show: ({ lotsSnapshot }) => lotsSnapshot.length },
  {
    label: 'Trạng thái',
    phone: 'first',
    // The amendment badge stands beside the state because it is not a state itself: the report
    // stays published while it waits for its amendment.
    show: (report) => html`${statusBadge(report.status)} ${amendmentBadge(report)}`,
  },
  { label: 'Người lập', phone: 'none', show: ({ createdByName }) => createdByName || '—' },
  { label: 'Lúc lập', phone: 'none', show: ({ createdAt }) => showDayTime(createdAt) },
  {
    label: '',
    end: true,
    show: ({ id }) => button('📋 Chi tiết', () => openQReportDetail(id), { look: 'btn btn-outline-secondary btn-sm' }),
  },
]
/**
 * Created once, outside `list`. Made anew for each drawing, it would forget how far the table had
 * been unrolled.
 */
const more = unroll()

/**
 * Status is filtered here among the reports already loaded, and an empty status lets all of them
 * through.
 */
const list = () =>
  html`<div class="card" id="qualityReportTable">
    ${table({
      columns,
      rows: qualityReports.filter(({ status }) => !reportList.status || status === reportList.status),
      more,
      rest: 'báo cáo',
      none: 'Chưa có báo cáo',
    })}
  </div>`

function filters() {
  const { type, from, to, status } = reportList
  // For type and period, which decide what is read from the database: the change goes into the
  // shared `reportList` first, because `loadQualityReports` is called without arguments. The
  // status field does without this and only sets its value.
  const load = (change: Partial<typeof reportList>) => {
    Object.assign(reportList, change)
    void loadQualityReports()
  }
  const types = [
    { value: 'SVR', label: 'SVR' },
    { value: 'LATEX', label: 'Latex' },
  ]
  // Built from all labels and not from `countedStatuses`, so replaced reports can be chosen here
  // although they have no card.
  const states = Object.entries(statusLabels).map(([value, { text }]) => ({ value, label: text }))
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
      me.may('quality.compile')
        ? html`<span class="k-push d-flex flex-wrap gap-2">
            ${reportButtons.map((button) => button())}
            <button type="button" class="btn btn-primary" @click=${openCreateQualityReportModal}>📝 Tạo báo cáo</button>
          </span>`
        : nothing
    }
  </div>`
}

function renderQualityReportsList() {
  // A failed reading is shown before anything else, even when older reports are still in memory,
  // so that they are not taken for the current state.
  if (reportList.failed)
    return failure('Không tải được danh sách báo cáo.', 'Kiểm tra mạng rồi thử lại.', () => void loadQualityReports())
  // The placeholder is for a list that is still empty. When a filled list is loaded again, the
  // reports stay visible until the new ones are there.
  if (reportList.loading && !qualityReports.length)
    return html`<div class="card">${skeleton('Đang tải báo cáo…')}</div>`
  return html`${reportPanels.map((panel) => panel())} ${cards()}
    <div class="row g-2">
      ${columnOfState('⏳ Chờ TPKN duyệt', 'PENDING_APPROVAL')}
      ${columnOfState('✓ Đã duyệt (chuẩn bị công bố)', 'APPROVED')} ${columnOfState('📢 Đã công bố', 'PUBLISHED')}
    </div>
    ${list()}`
}

/**
 * The filters stand outside the part that can turn into an error or a placeholder. They stay
 * usable then, and another period can be tried without leaving the tab.
 */
export const reportsView = () =>
  html`<div class="d-grid gap-2" style="grid-template-columns:minmax(0,1fr)">
    <section class="card card-body">${filters()}</section>
    ${renderQualityReportsList()}
  </div>`

publish({ loadQualityReports, openQReportDetail })
