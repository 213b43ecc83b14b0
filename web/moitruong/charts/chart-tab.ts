// The readings of a period, minute by minute, as lines.
import '#components/pictures/chart-fullscreen'
import type { ChartOptions } from 'chart.js'
import { html } from 'lit-html'
import { drawLater } from '#components/tables/behind'
import { chart, type ChartConfig } from '#components/pictures/chart'
import { busyButton } from '#components/busy-button'
import { goToTab } from '#components/page/frame'
import { phoneScreen } from '#components/page/phone'
import { empty, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { readerOf } from '#components/tables/reading'
import { flattenInTurns, PARAMS } from '#moitruong/core/limits'
import { chartSeries, rebuildCategoryAxis } from '#moitruong/core/series'
import { chosenStation, loadReadings, page, stName } from '#moitruong/page'
import { PARAM_KEYS, type ParamKey } from '#records/environment'
import { periodFields, periodOf, periodWords, setPeriod } from './period'

/** Points of a line: a phone has no room for more, and needs four times as long to draw them. */
const POINTS_ON_PHONES = 200

/**
 * The first three parameters start out chosen. A plain set tells nobody of a change, so whoever
 * changes it has to redraw.
 */
const ticked = new Set<ParamKey>(PARAM_KEYS.slice(0, 3))
/**
 * Filled through `readerOf`; nothing in this module assigns to it directly. `judge` is what the
 * drawn chart was judged by, which `open` compares with the page's present one.
 */
const state = { loading: false, problem: '', config: null as ChartConfig | null, words: '', judge: page.judge }
const read = readerOf(state)

export const isDrawn = () => !!state.config

/**
 * Reads the chosen period and turns it into a chart configuration. Without a ticked parameter it
 * stops before anything is read, and a chart already drawn stays.
 */
export async function loadChart() {
  if (!ticked.size) return showToast('Chọn ít nhất 1 chỉ tiêu', 'error')
  const isNewest = await read(async () => {
    const period = periodOf('chart')
    // A copy, because boxes can be ticked or cleared while the readings are on their way.
    const wanted = new Set(ticked)
    const byTag = await flattenInTurns(await loadReadings(period.from, period.to, period.tag))
    // Taken once, after the waiting, so that the lines and the judge noted in the state belong
    // together.
    const { judge } = page
    // Stations may be there with empty lists, so the lists are looked into. Without any reading
    // the chart is cleared, and `open` will try again next time.
    if (![...byTag.values()].some((list) => list.length)) return { config: null }
    const series = chartSeries(byTag, wanted, judge, stName, phoneScreen.matches ? POINTS_ON_PHONES : undefined)
    return { config: drawing(series), words: periodWords(period), judge }
  })
  // Stops without a message, so an outdated reading neither reports its failure nor its lack of
  // data.
  if (!isNewest) return
  if (state.problem) showToast(`Lỗi: ${state.problem}`, 'error')
  else if (!state.config) showToast('Không có dữ liệu trong khoảng đã chọn', 'error')
}

/**
 * All lines share one axis of labels, and `values` holds one list for each series in the same
 * order. A series with a `limit` becomes a thin dashed line, the others are measured lines that
 * bridge gaps. Up to 300 labels the measured lines are slightly curved, from 301 on they are
 * straight.
 */
function drawing(series: ReturnType<typeof chartSeries>): ChartConfig {
  const { labels, values } = rebuildCategoryAxis(series)
  const small = { font: { size: 12 } }
  // Between the minutes of a day nobody sees a curve, and it takes as long as the rest of the drawing.
  const tension = labels.length > 300 ? 0 : 0.15
  return {
    type: 'line',
    data: {
      labels,
      datasets: series.map(({ label, color, limit, dash }, at) => ({
        label,
        data: values[at]!,
        borderColor: color,
        backgroundColor: color,
        pointRadius: 0,
        fill: false,
        ...(limit === undefined
          ? { borderWidth: 1.6, borderDash: dash, tension, spanGaps: true }
          : { borderWidth: 1.2, borderDash: [6, 5] }),
      })),
    },
    options: {
      interaction: { mode: 'index', intersect: false },
      plugins: { legend: { position: 'top', labels: { boxWidth: 12, font: { size: 13 } } } },
      scales: {
        // Thousands of minutes, all written alike.
        x: {
          type: 'category',
          ticks: { ...small, maxTicksLimit: 10, maxRotation: 0, sampleSize: 10 },
          grid: { display: false },
        },
        y: { beginAtZero: false, ticks: small },
      },
    } as ChartOptions,
  } as ChartConfig
}

/** The chart of one station and parameter: for alerts. */
export async function alChart(tag: string, p: ParamKey, from: string, to: string) {
  // A tag that is not among the stations leaves the earlier choice standing.
  if (page.STATIONS.some((one) => one.tag === tag)) chosenStation.chart = tag
  setPeriod('chart', { from, to })
  // Emptied in place and filled with the one parameter, since the boxes and `loadChart` read this
  // same set.
  ticked.clear()
  ticked.add(p)
  // Asked before the change of tab, as the answer may be another one afterwards. `open` loads when
  // nothing is drawn; a chart of an earlier choice would otherwise stay, so it is loaded anew
  // here.
  const wasDrawn = isDrawn()
  await goToTab('chart')
  if (wasDrawn) await loadChart()
}

/**
 * Coming back to the tab keeps the drawn chart. The judge is compared by identity: a new object on
 * the page means new limits, and the chart is read again.
 */
export const open = () => {
  if (!isDrawn() || state.judge !== page.judge) return loadChart()
}

/** Boxes that look pressed while their parameter is chosen. */
const ensureChartParams = () =>
  html`<fieldset>
    <legend class="form-label fs-6">Chỉ tiêu hiển thị</legend>
    <div class="d-flex flex-wrap gap-2">
      ${PARAM_KEYS.map(
        (p) =>
          html`<label class=${ticked.has(p) ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}>
            <input
              type="checkbox"
              class="form-check-input me-1"
              name="chartParam"
              value=${p}
              .checked=${ticked.has(p)}
              @change=${({ target }: Event) => {
                if ((target as HTMLInputElement).checked) ticked.add(p)
                else ticked.delete(p)
                redraw()
              }}
            />${PARAMS[p].label}
          </label>`,
      )}
    </div>
  </fieldset>`

/**
 * A chart in the state comes first, even during loading, so the skeleton appears just when there
 * is nothing to show.
 */
const chartView = () =>
  html`${ensureChartParams()}
    <section class="card">
      ${
        state.config
          ? html`<div class="card-header"><h2 class="h6 m-0">${state.words}</h2></div>
              <div class="card-body">
                ${chart(state.config, { id: 'envChart', label: `Số liệu quan trắc ${state.words}`, height: '26rem' })}
              </div>`
          : state.loading
            ? skeleton('Đang vẽ…')
            : empty('Chưa có biểu đồ.', 'Chọn khoảng ngày, trạm và chỉ tiêu rồi bấm Vẽ biểu đồ.', '📈')
      }
    </section>`

export const view = () =>
  html`<div class="k-bar">${periodFields('chart')} ${busyButton('📈 Vẽ biểu đồ', loadChart, { busy: 'Đang vẽ…' })}</div>
    ${drawLater(chartView)}`
