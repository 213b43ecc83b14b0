// The person's own orders as figures.
import { html } from 'lit-html'
import { empty } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import type { SupplyOrder } from '#records/supplies'
import { dayOf, showDay, today } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { executiveFigures, type ProductCount } from '#vpp/core/executive-figures'
import { statusBadge } from '#vpp/orders/my-orders'
import { newestFirst, readOrders } from '#vpp/orders/steps'

import { reading } from '#components/tables/reading'

/**
 * Reads the person's own orders once and draws every figure on the screen from that single list:
 * the tiles, the five top products and the ten latest orders. The sort for the latest orders
 * rearranges the list in place, and it comes last, after the other figures have been taken.
 * Loading goes through loadMyStats, which first checks that the person is known.
 */
const stats = reading('Lỗi tải thống kê', async () => {
  const orders = await readOrders([['requesterId', '==', me.id]])
  // The year is the first four characters of today's date, and an order belongs to it when its own
  // day starts with them: "2031" matches "2031-04-02". This holds only while both dates are
  // written year first.
  const year = today().slice(0, 4)
  // Only the quantity and the products are used. The counts of a person's own decisions are not
  // taken, so no person is named here.
  const { quantity, products } = executiveFigures(orders, '')
  return {
    total: orders.length,
    quantity,
    waiting: orders.filter(({ status }) => status?.includes('Chờ')).length,
    thisYear: orders.filter(({ createdAt }) => dayOf(createdAt).startsWith(year)).length,
    top: products.slice(0, 5),
    latest: orders.sort(newestFirst).slice(0, 10),
  }
})
/**
 * Without an id the query would have nobody to ask for, so nothing is read and the reading stays
 * as it was.
 */
async function loadMyStats() {
  if (me.id) await stats.load()
}
export const open = loadMyStats

/**
 * Matched to the rows by position. The list holds up to five products, so the fourth and fifth
 * find no medal and get the box.
 */
const medals = ['🥇', '🥈', '🥉']
/**
 * Position 0 is falsy, which is how the first row alone gets the highlighted background.
 */
const topRow = ({ name, quantity }: ProductCount, at: number) =>
  html`<li class="d-flex gap-2 p-1 border-bottom ${at ? '' : 'bg-warning-subtle fw-semibold'}">
    <span aria-hidden="true">${medals[at] ?? '📦'}</span><span class="flex-fill">${name}</span
    ><strong>${quantity}</strong>
  </li>`

/**
 * Counts the order's lines, not its pieces: two lines of 10 pieces each show as 2. An order
 * without items shows 0, and one without a session name falls back to the session's id.
 */
const orderRow = ({ sessionName, sessionId, createdAt, items, status }: SupplyOrder) =>
  html`<tr>
    <td class="text-wrap">${sessionName || sessionId || 'N/A'}</td>
    <td>${showDay(createdAt) || 'N/A'}</td>
    <td class="k-num">${items?.length ?? 0}</td>
    <td>${statusBadge(status)}</td>
  </tr>`

/**
 * The top products and the order history each have their own empty notice, because a person may
 * have orders that hold no products.
 */
export const view = () =>
  stats.view(
    ({ total, quantity, waiting, thisYear, top, latest }) =>
      html`${tiles([
          { label: '📋 Tổng số đơn', value: total, decimals: 0, id: 'myTotalOrders' },
          { label: '📦 Tổng số lượng', value: quantity, decimals: 0, id: 'myTotalItems' },
          { label: '⏳ Đang chờ', value: waiting, decimals: 0, id: 'myPendingOrders' },
          { label: '📅 Năm nay', value: thisYear, decimals: 0, id: 'myThisYear' },
        ])}
        <div class="row g-3 mt-0">
          <section class="col-lg-4">
            <div class="card p-3">
              <h2 class="h6">⭐ Đặt nhiều nhất</h2>
              <ul class="list-unstyled m-0" id="myTopProducts">
                ${top.length ? top.map(topRow) : html`<li class="text-secondary">Chưa có dữ liệu</li>`}
              </ul>
            </div>
          </section>
          <section class="col-lg-8">
            <div class="card">
              ${
                latest.length
                  ? html`<div class="k-scroll">
                      <table class="table table-hover k-table">
                        <thead>
                          <tr>
                            <th>Đợt đăng ký</th>
                            <th>Ngày tạo</th>
                            <th class="k-num">Số SP</th>
                            <th>Trạng thái</th>
                          </tr>
                        </thead>
                        <tbody id="myOrderHistory">
                          ${latest.map(orderRow)}
                        </tbody>
                      </table>
                    </div>`
                  : empty('Chưa có đơn nào')
              }
            </div>
          </section>
        </div>`,
  )

publish({ loadMyStats })
