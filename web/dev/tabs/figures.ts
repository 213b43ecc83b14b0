import { html } from 'lit-html'
import { button } from '#components/button'
import { chart, type ChartConfig } from '#components/pictures/chart'
import '#components/pictures/chart-fullscreen'
import { openChartZoom } from '#components/pictures/chart-zoom'
import { redraw } from '#components/screens'
import { tiles } from '#components/tables/tiles'

let year = 2025
const months = Array.from({ length: 12 }, (_, at) => `T${at + 1}`)
const bars = (): ChartConfig => ({
  type: 'bar',
  data: {
    labels: months,
    datasets: [
      { label: 'Thực hiện', data: months.map((_, at) => Math.round(90 + 80 * Math.sin((at + year) / 3))) },
      {
        type: 'line',
        label: 'Kế hoạch',
        data: months.map((_, at) => 60 + at * 9),
        borderColor: '#c77700',
        borderDash: [7, 4],
      },
    ],
  },
})
const pie: ChartConfig = {
  type: 'doughnut',
  data: { labels: ['Mủ nước', 'Mủ chén', 'Mủ đông', 'Mủ dây'], datasets: [{ data: [61.5, 22.1, 12, 4.4] }] },
}
const turn = () => {
  year = year === 2025 ? 2024 : 2025
  redraw()
}

export const view = () =>
  html`${tiles(
      [
        { label: '🛢️ Mủ nước nhận', value: 31568, unit: 'kg', rise: 4.2, note: 'so với hôm qua' },
        { label: '⚖️ Quy khô', value: 9862.4, decimals: 1, unit: 'kg', rise: -3.1, note: 'so với hôm qua' },
        { label: '🚚 Chuyến xe', value: 11, unit: '/ 16', note: 'Còn 5 chuyến đang trên đường', onClick: turn },
        { label: '🧪 DRC bình quân', value: null, unit: '%', note: 'Chưa có mẫu' },
      ],
      'Số liệu trong ngày',
    )}
    <div class="row g-3">
      <div class="col-lg-8">
        <section class="card">
          <div class="card-header k-bar align-items-center">
            <h2 class="h5 m-0">Mủ quy khô theo tháng, ${year} (kg/ha)</h2>
            <div class="k-push d-flex gap-2">
              ${button('Năm khác', turn, { look: 'btn btn-sm btn-outline-secondary' })}
              ${button('⛶ Toàn màn hình', () => openChartZoom({ title: 'Mủ quy khô theo tháng', config: bars() }), {
                look: 'btn btn-sm btn-outline-secondary',
              })}
            </div>
          </div>
          <div class="card-body">${chart(bars(), { label: 'Mủ quy khô theo tháng' })}</div>
        </section>
      </div>
      <div class="col-lg-4">
        <section class="card">
          <h2 class="card-header h5 m-0">Theo loại mủ (%)</h2>
          <div class="card-body">${chart(pie, { label: 'Theo loại mủ' })}</div>
        </section>
      </div>
    </div>`
