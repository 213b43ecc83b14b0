// What was ordered in a session, or in all: each product by how far its orders are, and each department.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { table } from '#components/tables/plain-table'
import { redraw } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { breathe } from '#utils/page/slices'
import { reading } from '#components/tables/reading'
import { filterSelect } from '#components/fields/select-field'
import { allOrders } from '#vpp/orders/steps'
import { codeOfUnit, loadPersonnelData } from '#vpp/people'
import { loadSessions, sessionChoices, sessionsRead } from '#vpp/sessions/sessions'
import { byDepartment, byProduct, byStatus, type ProductFigures } from './figures'
import { departmentTable, statusTiles } from './summary'

/**
 * Sums up the orders of the chosen session by status, product and department. The filter stores
 * its choice here and the loader reads it when it runs, so the choice must be set before a load is
 * started. All three summaries are made from the same list of orders, and the tiles and the
 * department table are drawn by functions shared with the first report screen.
 */
let chosen = ''
const more = unroll()

const summary = reading('Lỗi tải tổng hợp', async () => {
  // The personnel result is not used directly, but it is waited for so that the data is in before
  // codeOfUnit is called for the departments.
  const [orders] = await Promise.all([allOrders(chosen), loadPersonnelData()])
  await breathe()
  return { counts: byStatus(orders), products: byProduct(orders), departments: byDepartment(orders, codeOfUnit) }
})

const loadSummary = summary.load

/**
 * Each opening starts without a chosen session. The reset comes first because loadSummary reads
 * the choice at once. Sessions are fetched only if they have not been read yet; otherwise
 * Promise.all simply takes the finished flag as a settled value.
 */
export function open() {
  chosen = ''
  return Promise.all([loadSummary(), sessionsRead.done || loadSessions()])
}

/**
 * The last three columns add up to the total, because byProduct takes waiting as the remainder: of
 * 10 pieces with 3 ready and 5 issued, 2 are waiting.
 */
const productTable = (products: readonly ProductFigures[]) =>
  table({
    columns: [
      { label: 'Sản phẩm', show: ({ productName }) => productName, breaks: true },
      { label: 'ĐVT', show: ({ unit }) => unit },
      {
        label: 'Tổng SL',
        show: ({ totalQuantity }) => html`<strong>${showNumber(totalQuantity)}</strong>`,
        number: true,
      },
      { label: 'Chờ ký duyệt', show: ({ waiting }) => waiting, number: true },
      { label: 'Chờ xuất kho', show: ({ ready }) => ready, number: true },
      { label: 'Đã xuất', show: ({ issued }) => issued, number: true },
    ],
    rows: products,
    none: 'Chưa có dữ liệu',
    more,
    rest: 'sản phẩm',
    stack: true,
  })

export const view = () =>
  html`<div class="k-bar mb-2">
      ${filterSelect(
        'summarySessionFilter',
        'Đợt đăng ký',
        choices(sessionChoices(), chosen, '-- Tất cả đợt --'),
        (value) => {
          chosen = value
          // The figures of another session are not shown under this one's name.
          summary.data = undefined
          redraw()
          void loadSummary()
        },
      )}
    </div>
    ${summary.view(
      ({ counts, products, departments }) =>
        html`${statusTiles(counts)}
          <h2 class="h6 mt-3">📦 Theo sản phẩm</h2>
          <div class="card mb-3">${productTable(products)}</div>
          <h2 class="h6">🏢 Theo đơn vị</h2>
          <div class="card mb-5">${departmentTable(departments)}</div>`,
    )}`

publish({ loadSummary })
