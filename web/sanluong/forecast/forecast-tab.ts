// "Dự báo & Tác động": the yield of the coming years, and what the handovers take of land, latex and work.
import { doiTenTat } from '#sanluong/core/names'
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { partInAddress } from '#components/page/place'
import { empty, redraw, skeleton } from '#components/screens'
import { viewSwitch } from '#components/tables/view-switch'
import { SanluongQuyHoach } from '#sanluong/planning/planning'
import { NAM_CUOI, NAM_DAU } from '#sanluong/tracking/constants'
import { isYearComing } from '#sanluong/tracking/tracking'
import { whenPanelsRead } from '#sanluong/when-read'
import { thisYear } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import type { Anchor, Forecast, PlanningLoss } from './core/forecast'
import { forecastCharts, impactChart } from './forecast-charts'
import { type ForecastView, planningLinks, readYears, SanluongDuBao, forecastChoice } from './forecast'
import { percentOf } from './forecast-export'

/**
 * The keys serve the address as well as the switch above the tab, so a view added here appears in
 * both.
 */
const VIEWS: [ForecastView, string][] = [
  ['dubao', '📉 Dự báo sản lượng'],
  ['tacdong', '⚡ Tác động của quy hoạch'],
]

// Runs once, when the module is loaded. A view found in the address wins; otherwise the current
// choice stays.
forecastChoice.view =
  partInAddress({
    of: 'dubao',
    keys: VIEWS.map(([key]) => key),
    // A function, so that the view is looked up at the time of the call and not fixed at load.
    read: () => forecastChoice.view,
    open: (key) => SanluongDuBao.setView(key),
  }) ?? forecastChoice.view

const whole = (value: number) => showNumber(value, 0)
/**
 * Gives text for the screen, unlike the function of the same name in the charts, which gives a
 * number to plot.
 */
const tonnes = (kg: number) => showNumber(kg / 1000, 0)
const one = (percent: number) => `${showNumber(percent, 1)}%`

/**
 * Chooses between three messages: anchored, still loading, and not anchored. The order matters,
 * because an anchor that is already known must show even while another year is still being read.
 */
function confidence({ co, nam, thuc, pct, uoc, nguon }: Anchor) {
  // With 1000 kg harvested and a full year of 4000 kg, this reads 1 tonne, 25% and 4 tonnes. Only
  // the shape of the curve is left to the table, and the wording tells whether that is the real
  // curve or the norm.
  if (co)
    return html`<div class="alert alert-success mb-0">
      <b>✅ Đã neo vào sản lượng THẬT — không phải số định mức.</b> Năm ${nam} nghiệm thu Wex được ${tonnes(thuc)} tấn
      (${one(pct)} mốc cả năm) ⇒ mốc ${tonnes(uoc)} tấn — nguồn: ${nguon}. Dự báo lấy đó làm mốc, các năm sau theo hình
      dạng đường cong năng suất${SanluongDuBao.coDuongThuc() ? ' thực tế (nhập từ file Kỹ thuật)' : ' định mức'}. Đường
      cong chỉ quyết định HÌNH DẠNG; mức tuyệt đối do số thật quyết định.
    </div>`
  // While this year or the one before is still on its way, the warning and the manual factor would
  // be premature.
  if (isYearComing(thisYear()) || isYearComing(thisYear() - 1))
    return html`<div class="alert alert-info mb-0" role="status">Đang tải số nghiệm thu của năm để neo dự báo…</div>`
  // The manual factor is offered only here, since forecastOf ignores it once there is an anchor.
  // After a change the field is set again from the stored factor: if setHeSo leaves that value as
  // it was, lit-html sees no difference in the binding and would leave the typed text standing.
  return html`<div class="alert alert-warning mb-0">
      <b
        >⚠ Chưa neo được vào sản lượng thật — đang tính theo đường cong định mức, con số tấn tuyệt đối có thể cao hơn
        thực tế đáng kể.</b
      >
      Mở tab 📈 Theo dõi tiến độ một lần để app lấy số nghiệm thu Wex, rồi quay lại — dự báo sẽ tự neo vào số thật. Vẫn
      tin được ngay bây giờ: diện tích khai thác từng năm và mức giảm tương đối giữa các năm.
    </div>
    <div class="k-bar align-items-center">
      <label for="dbHeSo">Hệ số hiệu chỉnh sản lượng:</label>
      <input
        class="form-control w-auto text-end"
        id="dbHeSo"
        type="number"
        step="0.001"
        min="0.01"
        max="99"
        .value=${String(forecastChoice.heSo)}
        @change=${({ target }: Event) => {
          const field = target as HTMLInputElement
          SanluongDuBao.setHeSo(field.value)
          field.value = String(forecastChoice.heSo)
        }}
      />
      <span class="text-secondary">Chỉ dùng khi chưa neo được vào số thật</span>
    </div>`
}

/**
 * A plain value, or a value with the CSS classes for its cell.
 */
type Cell = string | number | readonly [value: string | number, look: string]
/**
 * The first column names the row and the others are figures aligned as numbers. Rows and the total
 * go through the same cells function, so they must follow the order of heads and have no more
 * cells than it.
 */
const table = (heads: readonly string[], rows: readonly (readonly Cell[])[], total?: readonly Cell[]) => {
  const cells = (row: readonly Cell[]) =>
    row.map((cell, at) => {
      // Strings and numbers are never of type object, so this test singles out the pairs.
      const [value, look] = typeof cell === 'object' ? cell : [cell, '']
      // The first cell gets no data-label at all, as nothing removes the attribute.
      return html`<td class="${at ? 'k-num' : 'fw-bold'} ${look}" data-label=${at ? heads[at]! : nothing}>${value}</td>`
    })
  return html`<div class="card">
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack">
        <thead>
          <tr>
            ${heads.map((head, at) => html`<th class=${at ? 'k-num' : ''}>${head}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${rows.map(
            (row) =>
              html`<tr>
                ${cells(row)}
              </tr>`,
          )}
          ${
            total
              ? html`<tr class="fw-bold">
                  ${cells(total)}
                </tr>`
              : nothing
          }
        </tbody>
      </table>
    </div>
  </div>`
}

/**
 * Both limits belong to the better class: 90 is still green and 50 still amber.
 */
const level = (percent: number) =>
  percent >= 90 ? 'text-success' : percent >= 50 ? 'text-warning-emphasis' : 'text-danger'

function forecast(found: Forecast) {
  const { rows, goc, neo } = found
  // There is one row for each year from NAM_DAU to NAM_CUOI in ascending order, so the last one is
  // the end of the period.
  const last = rows.at(-1)!
  // The percentages compare with goc, which is the first row itself and so carries the same
  // factor. The factor cancels out: 40,000 and 20,000 kg at 0.5 become 20,000 and 10,000 kg, and
  // the ratio stays 50%. That is why the closing sentence holds without an anchor too.
  return html`${confidence(neo)} ${forecastCharts(found)}
    ${table(
      ['Năm', 'DT khai thác (ha)', `% so ${NAM_DAU}`, 'Sản lượng (tấn)', `% so ${NAM_DAU}`, 'NS b/q (kg/ha)'],
      rows.map(({ nam, ha, kg, ns }) => [
        nam,
        showNumber(ha, 2),
        one(percentOf(ha, goc.ha)),
        [tonnes(kg), 'fw-bold'],
        [one(percentOf(kg, goc.kg)), level(percentOf(kg, goc.kg))],
        whole(ns),
      ]),
    )}
    <p class="alert alert-danger mb-0">
      📉 Từ ${NAM_DAU} đến ${NAM_CUOI}: diện tích khai thác ${whole(goc.ha)} → ${whole(last.ha)} ha
      (${one(percentOf(last.ha, goc.ha))}), sản lượng ${tonnes(goc.kg)} → ${tonnes(last.kg)} tấn
      (${one(percentOf(last.kg, goc.kg))}). Mức giảm tương đối này không đổi theo hệ số hiệu chỉnh.
    </p>`
}

function impact() {
  const { nam, doi, coPc } = SanluongDuBao.tacDong()
  // A dash instead of 0, because an empty set may also mean that the panels have not been read.
  const people = (workers: Set<string>) => workers.size || '—'
  // Serves both tables, whose headings therefore need the same six columns in this order.
  const row = (first: string | number, { lo, ha, kg, cay, cn }: PlanningLoss): Cell[] => [
    first,
    lo.size,
    [showNumber(ha, 2), 'text-danger'],
    tonnes(kg),
    whole(cay),
    people(cn),
  ]
  // Area and yield can be added across the years because each link is handed over in one year
  // only.
  const total = (of: 'ha' | 'kg' | 'cay') => sum(nam.map((year) => year[of]))
  // People cannot be added like that: with worker a in 2028 and workers a and b in 2029, the sum
  // would be 3, but the union gives 2.
  const everybody = new Set(nam.flatMap(({ cn }) => [...cn]))
  // Areas and yields come from the links, so the tables are shown even without panels; only
  // workers and trees depend on those.
  return html`${
      coPc
        ? nothing
        : html`<p class="alert alert-warning mb-0">
            ⚠ Chưa nạp dữ liệu phần cạo nên cột "Công nhân" đang trống. Mở tab Phần cạo một lần rồi quay lại.
          </p>`
    }
    ${
      nam.length
        ? html`${impactChart(nam)}
          ${table(
            ['Năm bàn giao', 'Số lô', 'Diện tích (ha)', 'Sản lượng mất (tấn/năm)', 'Số cây cạo', 'Công nhân ảnh hưởng'],
            nam.map((year) => row(year.nam, year)),
            [
              'CỘNG',
              sum(nam.map(({ lo }) => lo.size)),
              showNumber(total('ha'), 2),
              tonnes(total('kg')),
              whole(total('cay')),
              people(everybody),
            ],
          )}`
        : empty('Lộ trình không có phần đất nào đã định năm bàn giao.', nothing, '📐')
    }
    <p class="form-text m-0">
      Sản lượng mất = sản lượng lô đó lẽ ra cho ở năm liền trước khi bàn giao, theo đường cong định mức × hệ số hiệu
      chỉnh. Công nhân đếm theo người có phần cạo trên các lô bị thu hồi; một người nhận phần ở nhiều lô chỉ tính một
      lần trong mỗi năm, nên cộng các năm lại sẽ nhỏ hơn tổng từng năm.
    </p>
    ${
      doi.length
        ? html`<h2 class="h6 m-0 mt-2">👥 Tác động theo đội sản xuất</h2>
            ${table(
              ['Đội', 'Số lô mất', 'Diện tích (ha)', 'Sản lượng mất (tấn/năm)', 'Số cây cạo', 'Công nhân'],
              doi.map((team) => row(doiTenTat(team.doi) || team.doi, team)),
            )}`
        : nothing
    }`
}

function body() {
  // No links can mean two things: planning is still being loaded, which shows a placeholder, or it
  // is loaded and empty, which tells the user where to enter it.
  if (!planningLinks().length)
    return !SanluongQuyHoach.isLoaded()
      ? html`<div class="card">${skeleton()}</div>`
      : empty('Chưa có dữ liệu quy hoạch. Vào tab 📐 Quy hoạch SDĐ nhập lộ trình trước.', nothing, '📐')
  return forecastChoice.view === 'tacdong' ? impact() : forecast(SanluongDuBao.duBao())
}

/**
 * The two reads run beside the opening and are not waited for. Each redraws the tab when it is
 * done: the panels bring workers and trees, the years bring the harvest for the anchor.
 */
export function open() {
  whenPanelsRead(redraw)
  // A failed read is swallowed, so the tab stays usable with what it has and no unhandled
  // rejection arises.
  readYears().then(redraw, () => {})
  return SanluongDuBao.open()
}

/**
 * The choice is read anew on each call, so a redraw after setView is enough to change the body.
 */
export const view = () =>
  html`<div class="k-bar mb-2">
      ${viewSwitch('Phần dự báo', VIEWS, forecastChoice.view, (key) => SanluongDuBao.setView(key))}
      <span class="k-push"
        >${busyButton('📊 Xuất Excel', () => SanluongDuBao.exportXlsx(), { look: 'btn btn-outline-secondary' })}</span
      >
    </div>
    <div id="dbBody" class="d-grid gap-2">${body()}</div>`
