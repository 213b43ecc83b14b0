// The charts of yield tracking: the year so far against its standard, and month by month.
import { html } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import '#components/pictures/chart-fullscreen'
import { showShortDay } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'
import { type YieldSeries, THANG, type Track } from './core/series'

/**
 * Null marks the labels after the last yield and must stay null: as 0 it would pull the running
 * line down to the axis. 12,340 kg gives 12.3.
 */
const tonnes = (kg: number | null) => (kg === null ? null : round(kg / 1000, 1))
const title = (text: string) => ({ display: true, text, font: { size: 13, weight: 600 } })
/**
 * Both charts share this. Without `intersect: false` the pointer would have to hit a point, and
 * daily lines draw none.
 */
const tooltip = {
  mode: 'index',
  intersect: false,
  callbacks: {
    // `parsed.y` is in tonnes already, since all data went through `tonnes`; dividing again would
    // be wrong.
    label: ({ dataset, parsed }: { dataset: { label: string }; parsed: { y: number } }) =>
      `${dataset.label}: ${showNumber(parsed.y, 1)} tấn`,
  },
}

/**
 * The track must come from this same series, because `actual` and `standard` are matched to `nhan`
 * by position.
 */
export function trackCharts({ nhan, donVi, ten }: YieldSeries, { target, actual, standard, byMonth }: Track) {
  const daily = donVi === 'ngày'
  const totals = `${ten} — luỹ kế thực tế so với đường chuẩn (tấn)`
  const months = 'Từng tháng: thực hiện so với chuẩn (tấn)'
  const line = { pointRadius: daily ? 0 : 3, borderWidth: 2 }
  // With a target of 0 the standard is 0 throughout, so its line is left out rather than drawn
  // along the axis.
  const lines = {
    type: 'line',
    data: {
      labels: daily ? nhan.map(showShortDay) : nhan,
      datasets: [
        {
          ...line,
          label: 'Thực tế (luỹ kế, tấn)',
          data: actual.map(tonnes),
          fill: true,
          backgroundColor: 'rgba(27, 127, 73, .15)',
        },
        ...(target
          ? [{ ...line, label: 'Đường chuẩn (luỹ kế, tấn)', data: standard.map(tonnes), borderDash: [6, 4] }]
          : []),
      ],
    },
    options: {
      scales: { x: { ticks: { maxTicksLimit: daily ? 24 : 12 } }, y: { beginAtZero: true } },
      plugins: { title: title(totals), tooltip },
    },
  } as ChartConfig
  // The labels are `THANG` even for a daily series, as `trackOf` has already summed its days into
  // twelve months.
  const bars = {
    type: 'bar',
    data: {
      labels: THANG,
      datasets: [
        { label: 'Thực hiện', data: byMonth.actual.map(tonnes) },
        ...(target ? [{ label: 'Chuẩn', data: byMonth.standard.map(tonnes), backgroundColor: '#94a3b8' }] : []),
      ],
    },
    options: { scales: { y: { beginAtZero: true } }, plugins: { title: title(months), tooltip } },
  } as ChartConfig
  return html`<div class="card p-2">${chart(lines, { id: 'tdC1', label: totals, height: '22rem' })}</div>
    <div class="card p-2">${chart(bars, { id: 'tdC2', label: months, height: '17rem' })}</div>`
}
