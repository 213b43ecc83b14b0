// How much was asked for in each of the last six sessions, and which products rose and fell.
import { html } from 'lit-html'
import { chart } from '#components/pictures/chart'
import { publish } from '#utils/modules'
import { type Change, trendsOf } from '#vpp/core/forecast'
import { reading } from '#components/tables/reading'
import { allOrders } from '#vpp/orders/steps'
import { recentSessions } from '#vpp/sessions/sessions'

/**
 * Collects the orders of six recent sessions, lets trendsOf work out the totals and the changes
 * per product, and draws them as a line chart above two lists. The order of the sessions matters
 * throughout: it decides how the line runs and what counts as a rise or a fall.
 */
const trends = reading('Lỗi tải xu hướng', async () => {
  // Turned round because the chart runs from left to right in this order. Without it the line
  // would be drawn backwards. Promise.all keeps the order, however the reads finish.
  const sessions = (await recentSessions(6)).reverse()
  return trendsOf(
    await Promise.all(
      sessions.map(async ({ id, name }) => ({
        name: name || id,
        orders: await allOrders(id),
      })),
    ),
  )
})
const loadTrends = trends.load
export const open = loadTrends

/**
 * Names longer than 12 characters are cut and given three dots, so one of 13 becomes 15 long.
 * Labels and points are mapped from the same totals and stay matched by position.
 */
const renderTrendsChart = (totals: readonly { name: string; quantity: number }[]) =>
  chart(
    {
      type: 'line',
      data: {
        labels: totals.map(({ name }) => (name.length > 12 ? `${name.slice(0, 12)}...` : name)),
        datasets: [
          {
            label: 'Số lượng',
            data: totals.map(({ quantity }) => quantity),
            fill: true,
            tension: 0.3,
            backgroundColor: '#2563eb33',
            borderColor: '#2563eb',
          },
        ],
      },
      options: { plugins: { legend: { display: false } }, scales: { y: { beginAtZero: true } } },
    },
    { id: 'trendsChart', label: 'Tổng số lượng của từng đợt đăng ký' },
  )

/**
 * Serves both the rising and the falling products, so the sign of each change, not the list it
 * stands in, picks the colour. A plus is added by hand, while a negative number brings its own
 * minus: 5 shows as +5 and -5 as it is.
 */
const list = (id: string, heading: string, changes: Change[], none: string) =>
  html`<section class="col-md-6">
    <div class="card p-3 h-100">
      <h2 class="h6">${heading}</h2>
      <ul class="list-unstyled m-0" id=${id}>
        ${
          changes.length
            ? changes.map(
                ({ name, change }) =>
                  html`<li class="d-flex gap-2 py-1 border-bottom">
                    <span class="flex-fill">${name}</span>
                    <strong class=${change > 0 ? 'text-success' : 'text-danger'}
                      >${change > 0 ? `+${change}` : change}</strong
                    >
                  </li>`,
              )
            : html`<li class="text-secondary">${none}</li>`
        }
      </ul>
    </div>
  </section>`

export const view = () =>
  trends.view(
    ({ totals, rising, falling }) =>
      html`<div class="card p-3 mb-3">
          <h2 class="h6">📈 Tổng số lượng qua các đợt</h2>
          ${renderTrendsChart(totals)}
        </div>
        <div class="row g-3">
          ${list('trendingUpList', '🔼 Tăng nhiều nhất', rising, 'Không có sản phẩm tăng')}
          ${list('trendingDownList', '🔽 Giảm nhiều nhất', falling, 'Không có sản phẩm giảm')}
        </div>`,
  )

publish({ loadTrends })
