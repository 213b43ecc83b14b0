// "Báo cáo sản lượng toàn công ty": what the factories accepted from every unit, beside the plans.
import { html, nothing } from 'lit-html'
import { drawLater } from '#components/tables/behind'
import { chart, type ChartConfig } from '#components/pictures/chart'
import '#components/pictures/chart-fullscreen'
import { choices } from '#components/choices'
import { dateRange, presets } from '#components/fields/date-range'
import { busyButton } from '#components/busy-button'
import { inAddress } from '#components/page/place'
import { failure, redraw, skeleton } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { tiles, type Tile } from '#components/tables/tiles'
import {
  compareYields,
  percentOfPlan,
  totalRow,
  totalRows,
  type CompanyReport,
  type ReportRow,
} from '#sanluong/report/core/company-report'
import { daysBetween, isDay, showMonth, thisMonth } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { round, showNumber, sum } from '#utils/numbers'
import { MauDoi } from '#utils/map/team-colours'
import { drcCard } from './report-drc'
import { exportBaocao, rowFigures } from './report-export'
import { bcDedupHarvest, bcResyncRange } from './report-repair'
import { reportFigures, initBaocao, loadBaocao, reportMonths, periodLabel, reportTab } from './report-state'

const outline = 'btn btn-outline-secondary'

// A link's days are taken by `initBaocao`.
const day = (name: 'from' | 'to') => ({
  of: 'baocao',
  // In month mode this gives an empty text, so the days of a range are handed out just while the
  // tab is set to a range.
  read: () => (reportTab.mode === 'range' ? reportTab[name] : ''),
  take(text: string) {
    // A valid day turns range mode on and fills its own end of the range; the other end keeps its
    // value. Any other text turns month mode on and leaves both ends as they were.
    Object.assign(reportTab, isDay(text) ? { mode: 'range', [name]: text } : { mode: 'month' })
    return loadBaocao()
  },
})
inAddress('tu', day('from'))
inAddress('den', day('to'))
const month = inAddress('thang', {
  of: 'baocao',
  // The current month is written as an empty text, as is any month in range mode. `take` answers a
  // text that is not among `reportMonths()` with the current month, so a link saved without a
  // month follows the calendar.
  read: () => (reportTab.mode === 'month' && reportTab.month !== thisMonth() ? reportTab.month : ''),
  take(text) {
    reportTab.month = reportMonths().includes(text) ? text : thisMonth()
    // The month is remembered in both modes, but figures are loaded for it in month mode alone; in
    // range mode the result is `false` and the range on screen stays.
    return reportTab.mode === 'month' && loadBaocao()
  },
})
// Runs once, when the module is loaded. A month from the address that the report does not offer is
// passed over, and `reportTab.month` keeps the value it already has.
if (reportMonths().includes(month)) reportTab.month = month

// ---- the bar

export function setReportMode(mode: typeof reportTab.mode) {
  // Only the choice in the bar changes here; nothing is loaded. The figures on screen go on
  // describing `reportTab.shown`, so a caller that wants figures of the new mode must also call
  // `loadBaocao`, as `modeButton` does.
  reportTab.mode = mode
  redraw()
}
/**
 * A click on the button that is already pressed ends early, so it causes no second load of the
 * same period.
 */
const modeButton = (mode: typeof reportTab.mode, label: string) =>
  html`<button
    type="button"
    class=${reportTab.mode === mode ? 'btn btn-primary' : outline}
    aria-pressed=${reportTab.mode === mode}
    @click=${() => {
      if (reportTab.mode === mode) return
      setReportMode(mode)
      void loadBaocao()
    }}
  >
    ${label}
  </button>`

/**
 * The controls write straight into `reportTab`. The chosen month is merged into the month list, so
 * the select can show it even when `reportMonths()` lacks it, and the `Set` drops the double. A
 * range with one end missing is redrawn without loading. The purchases box needs no load either,
 * because `table` works out its totals from figures already here. The two repair buttons appear
 * for `garden.manage` alone.
 */
const bar = () =>
  html`<div class="k-bar align-items-end">
    <div class="btn-group" role="group" aria-label="Kỳ báo cáo">
      ${modeButton('month', 'Theo tháng')} ${modeButton('range', 'Khoảng ngày')}
    </div>
    ${
      reportTab.mode === 'month'
        ? selectField(
            'bcThang',
            'Tháng',
            choices(
              [...new Set([...reportMonths(), reportTab.month])].map((month) => ({
                value: month,
                label: showMonth(month),
              })),
              reportTab.month,
            ),
            (value) => {
              reportTab.month = value
              void loadBaocao()
            },
          )
        : dateRange({
            from: reportTab.from,
            to: reportTab.to,
            fromId: 'bcTu',
            toId: 'bcDen',
            presets: [presets.week, presets.month, presets.lastMonth],
            change: (range) => {
              Object.assign(reportTab, range)
              if (range.from && range.to) void loadBaocao()
              else redraw()
            },
          })
    }
    <label class="form-check mb-2">
      <input
        class="form-check-input"
        type="checkbox"
        id="bcThuMua"
        .checked=${reportTab.withPurchases}
        @change=${({ target }: Event) => {
          reportTab.withPurchases = (target as HTMLInputElement).checked
          redraw()
        }}
      />
      Gồm thu mua
    </label>
    <span class="k-push d-flex flex-wrap gap-2">
      ${
        me.may('garden.manage')
          ? html`${busyButton('🧹 Dọn trùng', bcDedupHarvest, { look: outline, busy: 'Đang dọn…' })}
            ${busyButton('🔄 Đồng bộ lại WEX', bcResyncRange, { look: outline, busy: 'Đang đồng bộ…' })}`
          : nothing
      }
      ${busyButton('📥 Xuất Excel', exportBaocao, { look: outline, busy: 'Đang xuất…' })}
    </span>
  </div>`

// ---- key figures

const kg = (value: number) => showNumber(value, 2)
/**
 * The plan stays in tonnes here, while the yields around it are in kilograms.
 */
const tonnes = (plan: number) => `KH TĐ: ${showNumber(plan)} tấn`

/**
 * Reads the period from `reportTab.shown`, not from the bar, because the bar may already stand on
 * another mode or day than the figures. This needs `shown` to be set whenever there are figures to
 * draw; `info`, `table` and `charts` rely on the same.
 */
function cards({ rows, khTapDoan }: CompanyReport) {
  const { mode, from, to } = reportTab.shown!
  const { tongM, lkNam } = totalRow(rows, '')
  // The plan comes in tonnes and the yields in kilograms: a plan of 12 tonnes is compared as
  // 12,000 kg.
  const ofPlan = (value: number) => percentOfPlan(value, khTapDoan * 1000)
  const all: Tile[] = []
  if (mode === 'month') {
    all.push({ label: 'Đơn vị', value: rows.length })
    all.push({ label: 'Tổng Q.Khô tháng (kg)', value: kg(tongM) }, { label: 'LK Năm (kg)', value: kg(lkNam) })
    // Without a plan, or with a plan of 0, the percentage tile is left out; the range branch does
    // the same.
    if (khTapDoan)
      all.push({
        label: '% hoàn thành KH Tập đoàn',
        value: ofPlan(lkNam),
        decimals: 2,
        unit: '%',
        note: tonnes(khTapDoan),
      })
  } else {
    // Both ends belong to the period, hence the added day: 1 to 10 March is 9 + 1 = 10 days, and
    // 900 kg make 90 kg a day. A range of a single day gives 1, so the average below does not
    // divide by zero.
    const days = daysBetween(from, to) + 1
    // Units without figures in the period are left out of this count, but they stay in the table
    // and in the totals. Month mode counts all rows instead.
    const active = rows.filter((row) => row.tongM > 0 || row.mn > 0)
    all.push({ label: 'Đơn vị có số liệu trong kỳ', value: active.length })
    all.push({ label: 'Tổng Q.Khô kỳ (kg)', value: kg(tongM), note: periodLabel(reportTab.shown!) })
    all.push({ label: 'Bình quân/ngày trong kỳ (kg)', value: kg(tongM / days), note: `${days} ngày` })
    if (khTapDoan)
      all.push({
        label: 'Kỳ này / KH Tập đoàn',
        value: ofPlan(tongM),
        decimals: 2,
        unit: '%',
        note: `${tonnes(khTapDoan)} · LK năm: ${showNumber(ofPlan(lkNam), 2)}%`,
      })
  }
  return tiles(all, 'Sản lượng toàn công ty')
}

/**
 * The year after "LK từ" is that of the last day shown, so a range from December into January
 * names the January's year.
 */
function info({ rows }: CompanyReport) {
  const returned = sum(rows.map(({ qtNam }) => qtNam))
  const parts = [
    `${rows.length} đơn vị`,
    periodLabel(reportTab.shown!),
    `LK từ 01/01/${reportTab.shown!.to.slice(0, 4)}`,
  ]
  // The part depends on single units, not on the sum: +300 kg and -300 kg cancel out, yet the line
  // still says that returns were applied. The plus is added by hand because a negative number
  // brings its own sign.
  if (rows.some(({ qtNam }) => qtNam))
    parts.push(`đã áp qui trả (net ${returned >= 0 ? '+' : ''}${showNumber(returned, 0)} kg)`)
  return parts.join(' · ')
}

/**
 * A row without `idphongban` was not matched to a team of the catalogue. At most four names are
 * written out: with six, four names and "…" follow the full count of 6.
 */
function strangers({ rows }: CompanyReport) {
  const names = rows.filter(({ idphongban }) => !idphongban).map(({ ten }) => ten)
  if (!names.length) return nothing
  const first = `${names.slice(0, 4).join(', ')}${names.length > 4 ? '…' : ''}`
  return html`<p class="alert alert-info m-0">
    ℹ️ ${names.length} đơn vị từ WEX chưa khớp tên đội danh mục (${first}) → thiếu diện tích/KH.
  </p>`
}

// ---- the table

const COLUMNS = 15
/**
 * A missing value becomes a dash, while 0 is a real result and gets the red look. The limits
 * include their own value: 100 is green, 70 is yellow. The comparison uses the unrounded value, so
 * 99.996 stays yellow whatever the rounding to two decimals shows.
 */
const plan = (value: number | null | undefined, label: string) => {
  if (value === null || value === undefined) return html`<td class="k-num" data-label=${label}>—</td>`
  const look = value >= 100 ? 'text-success' : value >= 70 ? 'text-warning-emphasis' : 'text-danger'
  return html`<td class="k-num ${look}" data-label=${label}>${showNumber(value, 2)}%</td>`
}
/** What a phone shows of the figures, by their places: the dry rubber of each kind, of the period and of the year. */
const phoneLabels: Record<number, string> = { 2: 'Nước', 4: 'Chén', 6: 'Dây', 8: 'Đông', 9: 'kg khô', 10: 'Lũy kế năm' }
/**
 * Places count from 0 in the list that `rowFigures` gives, here and in `phoneLabels`. A change of
 * order there must be followed in both and in the table's head.
 */
const PERIOD_COLUMN = 9

/**
 * Draws the cells of one row, for units and totals alike: number, name, eleven figures and two
 * percentages, which makes the 15 of `COLUMNS`. The head must keep the same order.
 */
function line(row: ReportRow, number: unknown, name = row.ten) {
  const values = rowFigures(row)
  // On a phone the period's total is the leading figure even when it is empty; other places get
  // `k-off` when they have no phone label or no value. A zero is passed on as null, so it looks
  // the same as a missing figure.
  const figure = (value: number | null | undefined, at: number) =>
    html`<td
      class="k-num ${at === PERIOD_COLUMN ? 'k-lead' : phoneLabels[at] && value ? '' : 'k-off'}"
      data-label=${phoneLabels[at] ?? nothing}
    >
      ${showNumber(value || null, 2)}
    </td>`
  return html`<td class="k-num k-off">${number}</td>
    <td class="k-called">${name}</td>
    ${values.slice(0, 11).map(figure)} ${plan(values[11], '% KH kỳ')} ${plan(values[12], '% KH năm')}`
}

/**
 * `withPurchases` decides which totals come back. The rows for `bought` and `all` need both to be
 * there, and also either units in the table or purchased kilograms, so with no units the "nothing
 * accepted" message can still be followed by purchases.
 */
function table(found: CompanyReport) {
  const { rows } = found
  const { units, bought, all } = totalRows(found, reportTab.withPurchases)
  const period = reportTab.shown!.mode === 'month' ? 'Tháng' : 'Trong kỳ'
  // The same pair of heads serves cup, string and coagulated latex; liquid latex has its own three
  // because of the DRC column.
  const pair = html`<th class="k-num">Tươi</th>
    <th class="k-num">Q.Khô</th>`
  return html`<div class="k-scroll">
    <table class="table table-hover k-table k-stack k-led k-named m-0" id="bcTable">
      <thead>
        <tr>
          <th rowspan="2" class="k-num">STT</th>
          <th rowspan="2">Đơn vị</th>
          <th colspan="3" class="text-center">MỦ NƯỚC</th>
          <th colspan="2" class="text-center">MỦ CHÉN</th>
          <th colspan="2" class="text-center">MỦ DÂY</th>
          <th colspan="2" class="text-center">MỦ ĐÔNG</th>
          <th colspan="2" class="text-center">TỔNG QUY KHÔ</th>
          <th colspan="2" class="text-center">% KẾ HOẠCH</th>
        </tr>
        <tr>
          <th class="k-num">Tươi</th>
          <th class="k-num">DRC (%)</th>
          <th class="k-num">Q.Khô</th>
          ${pair} ${pair} ${pair}
          <th class="k-num">${period}</th>
          <th class="k-num">Lũy kế năm</th>
          <th class="k-num">${period}</th>
          <th class="k-num">Năm</th>
        </tr>
      </thead>
      <tbody>
        ${
          rows.length
            ? html`${rows.map(
                  (row, at) =>
                    html`<tr>
                      ${line(row, at + 1)}
                    </tr>`,
                )}
                <tr class="fw-bold">
                  ${line(units, nothing, `Tổng (${rows.length} đơn vị)`)}
                </tr>`
            : html`<tr>
                <td colspan=${COLUMNS}>Chưa có nghiệm thu WEX trong kỳ. WEX tự đồng bộ 10–17h, hoặc Nhập Excel.</td>
              </tr>`
        }
        ${
          // Latex is bought also while the company's own trees rest.
          bought && all && (rows.length || bought.tongM || bought.lkNam)
            ? html`<tr>
                  ${line(bought, nothing)}
                </tr>
                <tr class="fw-bold">
                  ${line(all, nothing)}
                </tr>`
            : nothing
        }
      </tbody>
    </table>
  </div>`
}

// ---- charts

const shortName = ({ ten }: ReportRow) => ten.replace(/^Đội sản xuất /, '')

/** One bar for each unit, in its team's colour. */
export const unitBarChart = (rows: readonly ReportRow[], label: string, values: number[]): ChartConfig => ({
  type: 'bar',
  data: {
    labels: rows.map(shortName),
    datasets: [
      {
        label,
        data: values,
        borderRadius: 6,
        maxBarThickness: 64,
        backgroundColor: rows.map(({ donVi, ten }) => MauDoi.of(donVi || ten)),
      },
    ],
  },
  options: {
    scales: { y: { beginAtZero: true } },
    plugins: {
      legend: { display: false },
      tooltip: { callbacks: { label: ({ raw }: { raw: unknown }) => `${label}: ${showNumber(raw)}` } },
    },
  } as ChartConfig['options'],
})

const barCard = (title: string, id: string, config: ChartConfig) =>
  html`<section class="col-12 col-lg-6">
    <div class="card h-100">
      <h2 class="card-header h5 m-0">${title}</h2>
      <div class="card-body">${chart(config, { label: title, id })}</div>
    </div>
  </section>`

/**
 * The yield chart is left out when no unit has a yield other than 0. The second chart follows the
 * period shown: the year's running total for a month, the period's own total for a range. `dry`,
 * the title and the values must switch together.
 */
function charts(rows: readonly ReportRow[]) {
  const isMonth = reportTab.shown!.mode === 'month'
  const dry = isMonth ? 'LK Năm (kg)' : 'Q.Khô kỳ (kg)'
  return html`<div class="row g-3">
    ${
      rows.some(({ nangsuat }) => nangsuat)
        ? barCard(
            '🌳 Năng suất theo Đội (kg/ha)',
            'bcNangSuatChart',
            unitBarChart(
              rows,
              'Năng suất (kg/ha)',
              rows.map(({ nangsuat }) => round(nangsuat, 1)),
            ),
          )
        : nothing
    }
    ${barCard(
      isMonth ? '💧 Sản lượng quy khô LK năm theo Đội (kg)' : '💧 Sản lượng quy khô trong kỳ theo Đội (kg)',
      'bcSanLuongChart',
      unitBarChart(
        rows,
        dry,
        rows.map(({ tongM, lkNam }) => round(isMonth ? lkNam : tongM)),
      ),
    )}
  </div>`
}

/**
 * Works from what `compareYields` finds, and says that there is no data when it finds nothing. A
 * CV of exactly 25 still counts as even. When one unit is both highest and lowest, the line for
 * the lowest is dropped, since it would repeat the one above.
 */
export function quickAnalysis(rows: readonly ReportRow[]) {
  const found = compareYields(rows)
  const yieldOf = ({ ten, nangsuat }: ReportRow) => `${ten} (${showNumber(nangsuat, 1)} kg/ha)`
  return html`<section class="card">
    <h2 class="card-header h5 m-0">🧠 Phân tích nhanh</h2>
    <div class="card-body">
      ${
        found
          ? html`<ul class="list-unstyled d-grid gap-2 m-0">
              <li>
                Năng suất TB các đội: <strong>${showNumber(found.mean, 1)} kg/ha</strong> · độ phân tán (CV)
                <strong>${showNumber(found.cv, 0)}%</strong>
                ${found.cv > 25 ? '→ chênh lệch LỚN giữa các đội' : '→ tương đối đồng đều'}.
              </li>
              <li>Cao nhất: ${yieldOf(found.highest)}.</li>
              ${found.lowest === found.highest ? nothing : html`<li>Thấp nhất: ${yieldOf(found.lowest)}.</li>`}
              <li>
                ${
                  found.weak.length
                    ? `⚠️ Đội dưới 70% TB cần chú ý: ${found.weak.map(({ ten }) => ten).join(', ')} — rà phần cạo/ngày cạo, chăm sóc & kỹ thuật cạo.`
                    : '✅ Không có đội nào dưới 70% trung bình.'
                }
              </li>
              <li class="text-secondary">
                Tham chiếu định mức công ty ~1500 kg quy khô/ha/năm (D4, 11 tháng). Năng suất ở đây
                <strong>lũy kế từ mốc chu kỳ</strong> (số tính sẵn), KHÔNG dính qui trả.
              </li>
            </ul>`
          : 'Chưa có dữ liệu.'
      }
    </div>
  </section>`
}

// ---- the tab

const content = (found: CompanyReport) =>
  html`${cards(found)}
    <section class="card">
      <p class="card-header m-0" id="bcInfo" role="status">
        ${info(found)}${reportTab.loading ? ' · Đang cập nhật…' : nothing}
      </p>
      ${drawLater(() => table(found))}
    </section>
    ${strangers(found)}
    ${drawLater(() => [found.rows.length ? charts(found.rows) : nothing, quickAnalysis(found.rows)])}
    ${drawLater(() => drcCard(found.drc))}`

/**
 * Figures already loaded stay visible during a new load and below a failure message; `content`
 * then marks them as being updated. The skeleton appears just for a load with no figures to show
 * yet.
 */
export const view = () => {
  const found = reportFigures()
  const { note, problem, loading } = reportTab
  return html`${bar()} ${note ? html`<p class="m-0" role="status">${note}</p>` : nothing}
  ${problem ? failure('Không tải được báo cáo.', problem, () => void loadBaocao()) : nothing}
  ${found ? content(found) : loading ? html`<div class="card">${skeleton()}</div>` : nothing}`
}

export const open = () => initBaocao()

// Callers of `_bcSetModeUI` get the switch without a load, and `renderBaocaoTable` draws again
// from the figures at hand.
publish({ _bcSetModeUI: setReportMode, renderBaocaoTable: redraw })
