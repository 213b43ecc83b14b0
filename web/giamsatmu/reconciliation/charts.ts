// The three charts of the reconciliation: both figures by day, their difference with its limits, the kinds of latex.
import { html } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import { showShortDay } from '#utils/dates'
import { round } from '#utils/numbers'
import { type Control, type DayEntry, isOutOfControl } from './core/days'

const RED = '#dc2626'
/**
 * A piece of a scale's options: spread beside beginAtZero, or used as the whole scale.
 */
const title = (text: string) => ({ title: { display: true, text } })
const whole = (value: number) => Math.round(value)

/**
 * With mode index and without intersect, pointing anywhere near a day shows both figures of that
 * day.
 */
const amounts = (days: readonly DayEntry[], labels: string[]) => ({
  type: 'line',
  data: {
    labels,
    datasets: [
      { label: 'Dự kiến (phiếu cân)', data: days.map(({ expected }) => whole(expected)), borderDash: [7, 5] },
      { label: 'Qui trả (nghiệm thu)', data: days.map(({ returned }) => whole(returned)) },
    ],
  },
  options: {
    interaction: { mode: 'index', intersect: false },
    scales: { y: { beginAtZero: true, ...title('kg quy khô') } },
  },
})

/**
 * The 2σ lines lie around the mean, the company's limits around zero. With a mean of 2, σ 3 and a
 * tolerance of 10 they are at 8 and −4, and at ±10: a day at 9 is red though the company would
 * allow it.
 */
function differences(days: readonly DayEntry[], labels: string[], control: Control) {
  // A line chart wants one value per label, so a level line repeats its value for each day.
  const flat = (value: number) => days.map(() => value)
  const { mean, sd, tolerance } = control
  // Judged on the unrounded difference, while the chart draws one decimal: with the limit at 8, a
  // day at 8.04 is drawn on the line and is still red. A day without a difference is never red; it
  // becomes null and leaves a gap in the line.
  const out = days.map(({ difference }) => isOutOfControl(difference, control))
  const none = { pointRadius: 0, borderWidth: 2 }
  // Used for both company limits. The lower one has an empty label, which the legend's filter
  // drops, so the pair is listed once.
  const limit = { ...none, borderColor: RED, borderDash: [2, 4] }
  return {
    type: 'line',
    data: {
      labels,
      datasets: [
        {
          label: '% chênh lệch',
          data: days.map(({ difference }) => (difference === undefined ? null : round(difference, 1))),
          pointRadius: out.map((red) => (red ? 6 : 3)),
          pointBackgroundColor: out.map((red) => (red ? RED : '#1b7f49')),
          spanGaps: false,
        },
        { label: 'Trung bình kỳ', data: flat(round(mean, 1)), ...none },
        { label: '+2σ', data: flat(round(mean + 2 * sd, 1)), ...none, borderColor: '#d97706', borderDash: [7, 5] },
        { label: '−2σ', data: flat(round(mean - 2 * sd, 1)), ...none, borderColor: '#d97706', borderDash: [7, 5] },
        { label: `Ngưỡng Công ty ±${String(tolerance).replace('.', ',')}%`, data: flat(tolerance), ...limit },
        { label: '', data: flat(-tolerance), ...limit },
      ],
    },
    options: {
      scales: { y: title('% (qui trả so dự kiến)') },
      plugins: { legend: { labels: { filter: ({ text }: { text: string }) => !!text } } },
    },
  }
}

/**
 * Both axes must be stacked to get one bar per day, with the four kinds on top of each other.
 */
const kinds = (days: readonly DayEntry[], labels: string[]) => ({
  type: 'bar',
  data: {
    labels,
    datasets: [
      { label: 'Mủ nước', data: days.map(({ latex }) => whole(latex)) },
      { label: 'Mủ chén', data: days.map(({ cupLump }) => whole(cupLump)) },
      { label: 'Mủ đông', data: days.map(({ coagulum }) => whole(coagulum)) },
      { label: 'Mủ dây', data: days.map(({ scrap }) => whole(scrap)) },
    ],
  },
  options: { scales: { x: { stacked: true }, y: { stacked: true, beginAtZero: true, ...title('kg quy khô') } } },
})

/**
 * The labels are made once for all three charts, so a position means the same day in each. They
 * follow the order of days as given; nothing is sorted here.
 */
export function dcVeBieuDo(days: readonly DayEntry[], control: Control) {
  const labels = days.map(({ ngay }) => showShortDay(ngay))
  // The configs are plain objects whose type widens to string, hence unknown and the cast: the
  // compiler won't notice a misspelt option.
  const box = (wrap: string, id: string, label: string, config: unknown) =>
    html`<section class="card card-body mt-3" id=${wrap}>
      <h3 class="h6">${label}</h3>
      ${chart(config as ChartConfig, { label, id })}
    </section>`
  return html`${box('dcChartWrap', 'dcChart1', 'Dự kiến và qui trả theo ngày', amounts(days, labels))}
  ${box('dcChartWrap2', 'dcChart2', 'Chênh lệch theo ngày', differences(days, labels, control))}
  ${box('dcChartWrap3', 'dcChart3', 'Qui trả theo loại mủ', kinds(days, labels))}`
}
