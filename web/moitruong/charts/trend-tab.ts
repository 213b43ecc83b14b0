// A period summed up for each station: means, extremes and changes of all parameters, and a bar chart of the main ones.
import '#components/pictures/chart-fullscreen'
import type { ChartOptions, Plugin } from 'chart.js'
import { html, nothing } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import { busyButton } from '#components/busy-button'
import { empty, failure } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { type Stats, stats, valuesOf } from '#moitruong/core/analytics'
import { flattenInTurns, type Judge, PARAMS, type Reading } from '#moitruong/core/limits'
import { loadReadings, page, stName } from '#moitruong/page'
import { PARAM_KEYS, type ParamKey } from '#records/environment'
import { round, showNumber } from '#utils/numbers'
import { periodFields, periodOf, periodWords } from './period'

/**
 * One parameter of one station; `exceed` counts the readings judged `bad`.
 */
interface Row {
  p: ParamKey
  sum: Stats
  exceed: number
}
const state = {
  loading: false,
  problem: '',
  words: '',
  stations: [] as { tag: string; rows: Row[] }[],
  /** By what they were judged; undefined before the first reading. */
  judge: undefined as Judge | undefined,
}

/**
 * A parameter for which `stats` yields nothing gets no row, so tiles and bars need not deal with
 * missing sums. The rows keep the order of `PARAM_KEYS`.
 */
function rowsOf(readings: readonly Reading[]): Row[] {
  const { evalParam } = page.judge
  return PARAM_KEYS.flatMap((p) => {
    const values = valuesOf(readings, p)
    const sum = stats(values, p)
    return sum ? [{ p, sum, exceed: values.filter((v) => evalParam(p, v) === 'bad').length }] : []
  })
}

const read = readerOf(state)
/**
 * Nothing is awaited after the readings have been grouped, so the rows and the `judge` returned
 * with them come from the same `page.judge`. Stations without readings are left out, and the rest
 * are sorted by tag, which keeps their order the same from one load to the next.
 */
export const loadTrend = () =>
  read(async () => {
    const period = periodOf('trend')
    const byTag = await flattenInTurns(await loadReadings(period.from, period.to, period.tag))
    const stations = [...byTag]
      .filter(([, list]) => list.length)
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([tag, list]) => ({ tag, rows: rowsOf(list) }))
    return { stations, words: periodWords(period), judge: page.judge }
  })

/**
 * Before the first reading `state.judge` is undefined and differs from the page's, so the first
 * visit loads too. Later visits load only after the judge was replaced, and not while a load is
 * running.
 */
export const open = () => {
  if (!state.loading && state.judge !== page.judge) return loadTrend()
}

/** Changes below this share count as none. */
const FLAT_PERCENT = 3
/**
 * The share itself counts as a change: 2.9 gives ▬, 3 gives ▲ and -3 gives ▼.
 */
export const arrowOf = (chg: number) => (Math.abs(chg) < FLAT_PERCENT ? '▬' : chg > 0 ? '▲' : '▼')

function tile({ p, sum, exceed }: Row) {
  const { label, unit, color } = PARAMS[p]
  // The limit in force now. Without an upper limit this is null and the maximum is never marked
  // red; a maximum equal to the limit is not marked either.
  const max = page.judge.THRESHOLDS[p]?.max ?? null
  const isOver = max !== null && sum.max > max
  return html`<div class="k-kpi" style="border-left-color:${color}">
    ${label}${unit && ` (${unit})`}<b
      >${showNumber(sum.mean, 2)} <small>${arrowOf(sum.chg)} ${showNumber(Math.abs(sum.chg), 1)}%</small></b
    >Min ${showNumber(sum.min, 2)} · Max&nbsp;<span class=${isOver ? 'text-danger fw-bold' : ''}
      >${showNumber(sum.max, 2)}</span
    >${exceed ? html`<span class="text-danger"> · vượt ${exceed} lần</span>` : nothing}
  </div>`
}

/**
 * Which parameters get bars. Their order in the chart is that of the rows, not of this list.
 */
const BARS: readonly ParamKey[] = ['COD', 'pH', 'TSS', 'NH4', 'Temp']
/**
 * Small values such as a pH need their decimals: 7.25 is written with up to two, 48.6 with none.
 */
export const barText = (value: number) => showNumber(value, value < 10 ? 2 : 0)

/** Each bar's value above it. */
const values: Plugin = {
  id: 'barValues',
  // Runs once the bars are drawn, so the numbers lie on top of them.
  afterDatasetsDraw(chart) {
    const pen = chart.ctx
    // Font, alignment and colour are put back at the end; otherwise they would carry over into
    // whatever is drawn next on this canvas.
    pen.save()
    pen.font = 'bold 11px system-ui, sans-serif'
    pen.textAlign = 'center'
    pen.fillStyle = '#33413a'
    chart.data.datasets.forEach(({ data }, index) => {
      // A series switched off in the legend still has its data, and its numbers would hang in the
      // air without bars.
      if (!chart.isDatasetVisible(index)) return
      // Bars and data share one index; the text stands 4 pixels above the bar's top.
      chart.getDatasetMeta(index).data.forEach(({ x, y }, at) => pen.fillText(barText(data[at] as number), x, y - 4))
    })
    pen.restore()
  },
}

/**
 * Draws two bars for each shown parameter, mean and maximum. A station with none of the main
 * parameters gets no chart at all.
 */
function drawTrendBar(id: string, name: string, rows: readonly Row[]) {
  const shown = rows.filter(({ p }) => BARS.includes(p))
  if (!shown.length) return nothing
  // `clear` is two hexadecimal digits put behind the colour as its opacity: `dd` is about 87%,
  // `55` about 33%. This needs colours written as # and six digits.
  const series = (label: string, of: 'mean' | 'max', clear: string) => ({
    label,
    data: shown.map(({ sum }) => round(sum[of], 2)),
    backgroundColor: shown.map(({ p }) => `${PARAMS[p].color}${clear}`),
    borderColor: shown.map(({ p }) => PARAMS[p].color),
  })
  // The padding at the top leaves room for the number above the tallest bar. The plugin is listed
  // here, so it belongs to this chart and is not registered for others.
  const config = {
    type: 'bar',
    data: {
      labels: shown.map(({ p }) => PARAMS[p].label),
      datasets: [series('Trung bình', 'mean', 'dd'), series('Max', 'max', '55')],
    },
    options: {
      layout: { padding: { top: 16 } },
      plugins: { legend: { position: 'top' }, tooltip: { enabled: true } },
      scales: { y: { beginAtZero: true } },
    } as ChartOptions,
    plugins: [values],
  } as ChartConfig
  return chart(config, { id, label: `Trung bình và lớn nhất: ${name}`, height: '260px' })
}

/**
 * The order of the checks matters: loading hides older results and problems, a problem hides older
 * results, and a missing judge means that nothing was read yet, which differs from a reading that
 * found no stations.
 */
function body() {
  const { stations, loading, problem, words, judge } = state
  if (loading) return empty('Đang phân tích…', nothing, '⏳')
  if (problem) return failure(`Lỗi: ${problem}`, '', () => void loadTrend())
  if (!judge) return nothing
  if (!stations.length) return empty('Không có dữ liệu.', nothing, '🌱')
  return stations.map(
    ({ tag, rows }, at) =>
      html`<section class="card">
        <div class="card-header k-bar align-items-center">
          <h2 class="h6 m-0">🏭 ${stName(tag)}</h2>
          <span class="k-push text-secondary">${words}</span>
        </div>
        <div class="card-body d-grid gap-3">
          <div class="k-kpis k-four">${rows.map(tile)}</div>
          ${drawTrendBar(`trendBar${at}`, stName(tag), rows)}
        </div>
      </section>`,
  )
}

export const view = () => [
  html`<div class="k-bar">
    ${periodFields('trend')} ${busyButton('📉 Phân tích', loadTrend, { busy: 'Đang phân tích…' })}
  </div>`,
  body(),
]
