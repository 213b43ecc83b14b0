// What was ordered in a session, or in all: each product by how far its orders are, and each department.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { empty, redraw } from '#components/screens'
import { unroll } from '#components/unroll'
import { publish } from '#utils/modules'
import { reading } from '#components/reading'
import { filterSelect } from '#components/select-field'
import { allOrders } from '#vpp/orders/steps'
import { loadSessions, sessionChoices, sessionsRead } from '#vpp/sessions/sessions'
import { byDepartment, byProduct, byStatus, type ProductFigures } from './figures'
import { departmentTable, statusTiles } from './summary'

let chosen = ''
const more = unroll()

const summary = reading('Lỗi tải tổng hợp', async () => {
  const orders = await allOrders(chosen)
  return { counts: byStatus(orders), products: byProduct(orders), departments: byDepartment(orders) }
})

export const loadSummary = summary.load

export function open() {
  chosen = ''
  return Promise.all([loadSummary(), sessionsRead.done || loadSessions()])
}

const productRow = ({ productName, unit, totalQuantity, waiting, ready, issued }: ProductFigures) =>
  html`<tr>
    <td class="k-wrap">${productName}</td>
    <td>${unit}</td>
    <td class="k-num"><strong>${totalQuantity}</strong></td>
    <td class="k-num">${waiting}</td>
    <td class="k-num">${ready}</td>
    <td class="k-num">${issued}</td>
  </tr>`

const productTable = (products: readonly ProductFigures[]) =>
  products.length
    ? html`<div class="k-scroll">
        <table class="table table-hover k-table">
          <thead>
            <tr>
              <th>Sản phẩm</th>
              <th>ĐVT</th>
              <th class="k-num">Tổng SL</th>
              <th class="k-num">Chờ ký duyệt</th>
              <th class="k-num">Chờ xuất kho</th>
              <th class="k-num">Đã xuất</th>
            </tr>
          </thead>
          <tbody>
            ${more(products, 6, productRow, 'sản phẩm')}
          </tbody>
        </table>
      </div>`
    : empty('Chưa có dữ liệu')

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
