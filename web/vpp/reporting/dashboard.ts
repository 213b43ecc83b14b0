// The executives' dashboard: a session's orders by department and product, and how punctually orders are decided.
import { html } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import { choices } from '#components/choices'
import { empty } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import type { SupplySession } from '#records/supplies'
import { me } from '#utils/me'
import { showNumber } from '#utils/numbers'
import { publish } from '#utils/modules'
import { getLDKhoiDepartments } from '#vpp/approval/scope'
import { isInScope } from '#vpp/core/department-scope'
import {
  chartDepartments,
  deadlines,
  type DepartmentSum,
  executiveFigures,
  type ProductCount,
  WAITING_LEVELS,
  withRatios,
} from '#vpp/core/executive-figures'
import { allOrders, readOrders } from '#vpp/orders/steps'

import { codeOfUnit, loadPersonnelData } from '#vpp/people'
import { reading } from '#components/tables/reading'
import { filterSelect } from '#components/fields/select-field'
import { recentSessions } from '#vpp/sessions/sessions'

/**
 * Two separate readings feed this screen: the order figures, narrowed to the departments in the
 * user's scope, and the deadlines of waiting orders. The session filter writes its choice into
 * module state and starts a reload, and the loader picks the choice up from there. The order
 * figures are computed once per load, so the tiles, both charts and the department table agree
 * with one another. Deadlines are started after the order figures and drawn in a block of their
 * own.
 */
let chosen = ''
/**
 * Filled by the first load that finds sessions and then kept as long as the module lives, so a
 * session created later does not join the filter by itself.
 */
let sessions: SupplySession[] = []

const dashboard = reading(
  'Lỗi tải Dashboard',
  async () => {
    // Changing the filter runs this loader again, and the length check spares it a second reading
    // of the sessions. An empty answer is not remembered: the next load asks again.
    if (!sessions.length) sessions = await recentSessions(10)
    // Neither read needs the other, so they run side by side. If one rejects, the whole load
    // rejects and no figures come out of it.
    const [orders, known] = await Promise.all([allOrders(chosen), loadPersonnelData()])
    // Without the departments' names a scope would leave out orders of its own.
    if (!known) throw new Error('Không đọc được danh mục đơn vị.')
    // The scope is asked for only after the personnel data is in. Filtering comes before the
    // figures are made, so departments outside the scope do not enter the totals or the comparison
    // between departments.
    const scope = getLDKhoiDepartments()
    return executiveFigures(
      orders.filter((order) => isInScope(order, scope)),
      me.id,
      codeOfUnit,
    )
  },
  true,
)

/**
 * Orders are asked for by status alone. Neither the chosen session nor the department scope
 * narrows them, so these tiles may count orders that the figures above them leave out.
 */
const punctuality = reading('Lỗi tải thời hạn duyệt', async () =>
  deadlines(await readOrders([['status', 'in', WAITING_LEVELS]])),
)

const loadSLAStatus = punctuality.load
/**
 * Resolves once the order figures are in, with the deadlines merely started. A caller that needs
 * those too must wait for loadSLAStatus itself.
 */
async function loadExecDashboard() {
  await dashboard.load()
  void loadSLAStatus()
}
export const open = loadExecDashboard

/**
 * The three dots come on top of the limit: with a limit of 15, a name of 15 characters stays whole
 * and one of 16 becomes 18 characters long.
 */
const cut = (text: string, most: number) => (text.length > most ? `${text.slice(0, most)}...` : text)

/**
 * The isHigh flag from withRatios decides the row's colour, the badge and the wording together, so
 * the three cannot contradict each other. An empty list gives a notice, not a table with headings
 * alone.
 */
const renderDashDeptTable = (sums: readonly DepartmentSum[]) =>
  sums.length
    ? html`<div class="k-scroll">
        <table class="table table-hover k-table k-stack">
          <thead>
            <tr>
              <th>Đơn vị</th>
              <th class="k-num">Số đơn</th>
              <th class="k-num">Số dòng SP</th>
              <th class="k-num">Số lượng</th>
              <th class="k-num">So với TB</th>
              <th>Đánh giá</th>
            </tr>
          </thead>
          <tbody id="dashDeptTable">
            ${withRatios(sums).map(
              ({ department, orders, products, quantity, ratio, isHigh }) =>
                html`<tr class=${isHigh ? 'table-danger' : ''}>
                  <td class="k-wrap"><strong>${department}</strong></td>
                  <td class="k-num" data-label="Số đơn">${orders}</td>
                  <td class="k-num" data-label="Số dòng SP">${products}</td>
                  <td class="k-num" data-label="Số lượng">${showNumber(quantity)}</td>
                  <td class="k-num" data-label="So với TB">
                    <span class=${isHigh ? 'k-st bad' : 'k-st ok'}>${ratio}%</span>
                  </td>
                  <td class=${isHigh ? 'text-danger' : 'text-success'}>${isHigh ? '⚠️ Cao' : '✓ BT'}</td>
                </tr>`,
            )}
          </tbody>
        </table>
      </div>`
    : empty('Không có dữ liệu')

/**
 * When the bars lie, the quantities run along x and the names along y, so beginAtZero has to move
 * to x with them. A single colour paints all bars; an array gives one colour per bar, in the order
 * of the data.
 */
const bars = (labels: string[], data: number[], colour: string | string[], lying = false): ChartConfig => ({
  type: 'bar',
  data: { labels, datasets: [{ label: 'Số lượng', data, backgroundColor: colour, borderColor: colour }] },
  options: {
    indexAxis: lying ? 'y' : 'x',
    plugins: { legend: { display: false } },
    scales: { [lying ? 'x' : 'y']: { beginAtZero: true } },
  },
})

function renderDeptCompareChart(sums: readonly DepartmentSum[]) {
  // Labels, lengths and colours are all mapped from this one list, which keeps them matched by
  // position. Sorting or filtering only one of them would paint the wrong bar red.
  const shown = chartDepartments(sums)
  const config = bars(
    shown.map(({ department }) => cut(department, 15)),
    shown.map(({ quantity }) => quantity),
    shown.map(({ isHigh }) => (isHigh ? '#dc2626' : '#16a34a')),
  )
  return chart(config, { id: 'deptCompareChart', label: 'Số lượng theo đơn vị' })
}

function renderTopProductsChart(products: readonly ProductCount[]) {
  // Takes the first ten as they come, without sorting. They are the most ordered products only as
  // long as executiveFigures hands them over in falling order of quantity.
  const shown = products.slice(0, 10)
  const config = bars(
    shown.map(({ name }) => cut(name, 20)),
    shown.map(({ quantity }) => quantity),
    '#2563eb',
    true,
  )
  return chart(config, { id: 'topProductsChart', label: 'Sản phẩm được đăng ký nhiều nhất', height: '20rem' })
}

/**
 * The filter stands outside both readings' views, so it is drawn whatever state they are in. A
 * session without a name is listed by its id.
 */
export const view = () =>
  html`<div class="k-bar mb-2">
      ${filterSelect(
        'dashboardSessionFilter',
        'Đợt đăng ký',
        choices(
          sessions.map(({ id, name }) => ({ value: id, label: name || id })),
          chosen,
          '-- Tất cả đợt --',
        ),
        (value) => {
          chosen = value
          void loadExecDashboard()
        },
      )}
    </div>
    ${dashboard.view(
      ({ pending, approved, rejected, quantity, departments, products }) =>
        html`${tiles([
            { label: '⏳ Chờ phê duyệt', value: pending, decimals: 0, id: 'dashPending' },
            { label: '✅ Tôi đã duyệt', value: approved, decimals: 0, id: 'dashApproved' },
            { label: '❌ Tôi đã từ chối', value: rejected, decimals: 0, id: 'dashRejected' },
            { label: '📦 Tổng số lượng', value: quantity, decimals: 0, id: 'dashTotalQty' },
          ])}
          <div class="row g-3 mt-0">
            <section class="col-lg-6">
              <div class="card p-3">
                <h2 class="h6">🏢 So sánh đơn vị</h2>
                ${renderDeptCompareChart(departments)}
              </div>
            </section>
            <section class="col-lg-6">
              <div class="card p-3">
                <h2 class="h6">🏆 Sản phẩm nhiều nhất</h2>
                ${renderTopProductsChart(products)}
              </div>
            </section>
          </div>
          <div class="card my-3">${renderDashDeptTable(departments)}</div>`,
    )}
    <h2 class="h6">⏱ Thời hạn duyệt</h2>
    ${punctuality.view(({ onTime, near, overdue }) =>
      tiles(
        [
          { label: '✅ Đúng hạn', value: onTime.total, decimals: 0, note: onTime.detail, id: 'slaOnTime' },
          { label: '⚠️ Sắp đến hạn', value: near.total, decimals: 0, note: near.detail, id: 'slaNearDeadline' },
          { label: '⛔ Quá hạn', value: overdue.total, decimals: 0, note: overdue.detail, id: 'slaOverdue' },
        ],
        'Thời hạn duyệt',
      ),
    )}`

publish({ loadExecDashboard, loadSLAStatus })
