// How long orders stay at each stage on average.
import { html, nothing } from 'lit-html'
import { chart } from '#components/pictures/chart'
import { empty } from '#components/screens'
import { publish } from '#utils/modules'
import { handlingTimes, type HandlingTimes } from '#vpp/core/forecast'
import { reading } from '#components/tables/reading'
import { allOrders } from '#vpp/orders/steps'

/**
 * Turns all orders into handling times per stage and shows them as up to two charts, one for each
 * group that handlingTimes returns. Each group maps a stage to a count and a total time, from
 * which the average is worked out only when drawing.
 */
const times = reading('Lỗi tải hiệu suất', async () => handlingTimes(await allOrders()))
const loadPerformance = times.load
export const open = loadPerformance

/**
 * Average hours are rounded to whole ones: 7 hours over 2 orders give 3.5, shown as 4. A stage
 * with a count of 0 is drawn as 0, since dividing would give NaN. Labels and values come from the
 * same object, so their order agrees.
 */
const renderPerfTrendChart = (stats: HandlingTimes, id = 'perfTrendChart') =>
  chart(
    {
      type: 'bar',
      data: {
        labels: Object.keys(stats),
        datasets: [
          {
            label: 'Thời gian TB (giờ)',
            data: Object.values(stats).map(({ count, totalTime }) => (count ? Math.round(totalTime / count) : 0)),
            backgroundColor: ['#2563eb', '#7c3aed', '#f59e0b'],
          },
        ],
      },
      options: {
        plugins: { legend: { display: false } },
        scales: { y: { beginAtZero: true, title: { display: true, text: 'Giờ' } } },
      },
    },
    { id, label: 'Thời gian xử lý trung bình, giờ' },
  )

/**
 * A group without stages takes up no room at all. When no id is passed, undefined reaches
 * renderPerfTrendChart and its default applies, so a second card on the same page needs an id of
 * its own.
 */
const card = (heading: string, stats: HandlingTimes, id?: string) =>
  Object.keys(stats).length
    ? html`<section class="col-lg-6">
        <div class="card p-3">
          <h2 class="h6">${heading}</h2>
          ${renderPerfTrendChart(stats, id)}
          <p class="text-secondary m-0">
            ${Object.entries(stats)
              .map(([stage, { count }]) => `${stage}: ${count} đơn`)
              .join(' · ')}
          </p>
        </div>
      </section>`
    : nothing

/**
 * The notice appears only if both groups are empty; with one filled, card leaves out the other.
 */
export const view = () =>
  times.view(({ letter, approval }) =>
    Object.keys(letter).length + Object.keys(approval).length
      ? html`<div class="row g-3">
          ${card('⏱ Từ gửi đơn đến nhận hàng', letter)}
          ${card('⏱ Duyệt trong ứng dụng (đơn cũ)', approval, 'perfApprovalChart')}
        </div>`
      : empty('Chưa có dữ liệu'),
  )

publish({ loadPerformance })
