// `SanluongBdChart`: what changed between two inventories, by production team. The figures stand on the bars, so that a
// printed or shared picture has them.
import type { Chart, ChartOptions, Plugin } from 'chart.js'
import { html, nothing, render } from 'lit-html'
import { chart, type ChartConfig, loadCharts } from '#components/pictures/chart'
import '#components/pictures/chart-fullscreen'
import { forget } from '#components/page/drawing'
import { empty, redraw, show } from '#components/screens'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'
import { CAY, type Comparison, type ListedLot, type TeamTotal, teamTotals } from './core/overview-rows'

/** The earlier period, and the later one. */
const [C_A, C_B] = ['#94a3b8', '#16a34a']

interface Labels {
  dec?: number
  /**
   * Changes both the place and the colour of the figures: white in the middle of a segment, or
   * dark to the right of a bar.
   */
  stacked?: boolean
  /** Smallest value that is written. */
  min?: number
}

/** Pixels from which a segment has room for its figure. */
const FIGURE_PX = 26

const bdNhan: Plugin = {
  id: 'bdNhan',
  // Chart.js hands over the options found under the plugin's id, so the key in `plugins` below
  // must stay equal to `id`. The hook runs after the bars are drawn, which puts the figures on top
  // of them.
  afterDatasetsDraw(drawn: Chart, _, { dec = 0, stacked, min = 0 }: Labels) {
    const pen = drawn.ctx
    // Paired with restore below, so that the font, alignment and colour set here do not leak into
    // what Chart.js draws next.
    pen.save()
    pen.font = `600 10px ${getComputedStyle(drawn.canvas).fontFamily}`
    pen.textBaseline = 'middle'
    pen.textAlign = stacked ? 'center' : 'left'
    pen.fillStyle = stacked ? '#fff' : '#334155'
    for (const [index, { data }] of drawn.data.datasets.entries()) {
      // A series switched off in the legend keeps its data, and its figures would otherwise stay
      // behind without bars.
      if (!drawn.isDatasetVisible(index)) continue
      for (const [at, bar] of drawn.getDatasetMeta(index).data.entries()) {
        const value = Number(data[at])
        // Leaves out zero and whatever is not a number, as well as values below the minimum.
        if (!value || Math.abs(value) < min) continue
        const { x, y, base } = bar as unknown as { x: number; y: number; base: number }
        // Bars lie on their side, so the width of a segment is the distance from base to x. From
        // 100 to 120 is 20 pixels, too narrow; from 100 to 140 the figure is centred at 120.
        if (stacked && Math.abs(x - base) < FIGURE_PX) continue
        pen.fillText(showNumber(value, dec), stacked ? (x + base) / 2 : x + 4, y)
      }
    }
    pen.restore()
  },
}

interface Look extends Labels {
  unit: string
}

/**
 * Without stacking, 56 pixels stay free on the right for the figure behind the longest bar.
 * autoSkip is off so that no team loses its name on the axis.
 */
function options(title: string, { dec = 0, stacked = false, min, unit }: Look): ChartOptions<'bar'> {
  return {
    indexAxis: 'y',
    layout: { padding: { right: stacked ? 8 : 56 } },
    scales: {
      x: { beginAtZero: true, stacked, ticks: { callback: (value) => showNumber(value, 0) } },
      y: { stacked, ticks: { autoSkip: false } },
    },
    plugins: {
      title: { display: true, text: title, font: { size: 13, weight: 600 } },
      legend: { position: 'bottom', labels: { boxWidth: 11 } },
      tooltip: {
        callbacks: { label: ({ dataset, parsed }) => `${dataset.label}: ${showNumber(parsed.x, dec)}${unit}` },
      },
      bdNhan: { dec, stacked, min },
    } as NonNullable<ChartOptions<'bar'>['plugins']>,
  }
}

interface Series {
  label: string
  colour: string
  data: number[]
}

/**
 * The data of a series is matched with the teams by position, so each array must follow the order
 * of `teams`. The common beginning of the team names is cut to save room on the axis.
 */
function card(teams: readonly TeamTotal[], title: string, series: readonly Series[], look: Look) {
  const config = {
    type: 'bar',
    data: {
      labels: teams.map(({ ten }) => ten.replace(/^Đội sản xuất /, '')),
      datasets: series.map(({ label, colour, data }) => ({
        label,
        data,
        backgroundColor: colour,
        borderColor: colour,
      })),
    },
    options: options(title, look),
    plugins: [bdNhan],
  } as ChartConfig
  // The height grows with the teams so that the bars keep their thickness: 10 teams give 390
  // pixels, while 3 would give 180 and are raised to 200.
  const height = `${Math.max(200, 30 * teams.length + 90)}px`
  return html`<div class="card p-2" style=${look.stacked ? 'grid-column:1/-1' : nothing}>
    ${chart(config, { label: title, height })}
  </div>`
}

export interface ChartNames {
  doiName?: (code: string) => string
}
type Periods = Pick<Comparison, 'A' | 'B' | 'tu' | 'den'>
type Lots = ReadonlyMap<string, Pick<ListedLot, 'doi'>>

/**
 * Set once for the life of the page and not reset after a failure, so the library is not asked for
 * again; the message tells the user to reload.
 */
let asked = false
let missing = false
function askForLibrary() {
  if (asked) return
  asked = true
  loadCharts().catch(() => {
    missing = true
    redraw()
  })
}

/** The charts in a view. */
export function changeCharts({ A, B, tu, den }: Periods, lots: Lots, { doiName }: ChartNames = {}) {
  // Called on every drawing; the flag makes sure that the request goes out once. A failure
  // redraws, and the next pass shows the message instead of the charts.
  askForLibrary()
  if (missing) return empty('Chưa tải được thư viện biểu đồ — tải lại trang.')
  const teams = teamTotals(A, B, lots, doiName)
  if (!teams.length) return empty('Không có số liệu để vẽ.')
  const [earlier, later] = [`Kỳ ${showDay(tu)}`, `Kỳ ${showDay(den)}`]
  // Builds the earlier and the later series from the same teams in the same order. Rounding here
  // keeps the plotted value equal to the written one: two decimals for hectares, none for trees.
  const pair = (a: 'dtA' | 'cayA', b: 'dtB' | 'cayB', decimals: number): Series[] => [
    { label: earlier, colour: C_A, data: teams.map((team) => round(team[a], decimals)) },
    { label: later, colour: C_B, data: teams.map((team) => round(team[b], decimals)) },
  ]
  // One team with a count in either period is enough for the tree charts. With none, only the area
  // is drawn and a sentence says why.
  const counted = teams.some(({ cayA, cayB }) => cayA || cayB)
  // One series per tree group, stacked into a single bar for each team; the key of the group is
  // also the field of the team's total.
  const groups = CAY.map(({ k, n, c }) => ({ label: n, colour: c, data: teams.map((team) => team[k]) }))
  const trees = { dec: 0, unit: ' cây' }
  return html`<div class="d-grid" style="gap:12px;grid-template-columns:repeat(auto-fit,minmax(0,520px))">
      ${card(teams, 'Diện tích theo đội (ha)', pair('dtA', 'dtB', 2), { dec: 2, unit: ' ha' })}
      ${
        counted
          ? [
              card(teams, 'Cây kiểm kê theo đội', pair('cayA', 'cayB', 0), trees),
              card(teams, `Cơ cấu cây — ${later}`, groups, { ...trees, stacked: true, min: 1 }),
            ]
          : nothing
      }
    </div>
    ${
      counted
        ? nothing
        : html`<p class="text-secondary mt-2 mb-0">
            Hai kỳ này chưa kỳ nào có số đếm cây nên chỉ vẽ được biểu đồ diện tích.
          </p>`
    }`
}

/**
 * The element that holds the charts now. There is one such place at a time: render clears the
 * former one before it takes another.
 */
let box = ''

const SanluongBdChart = {
  render(boxId: string, periods: Periods, lots: Lots, names?: ChartNames) {
    SanluongBdChart.destroy()
    box = boxId
    show(boxId, () => changeCharts(periods, lots, names))
  },
  destroy() {
    const element = document.getElementById(box)
    // Unregisters the view as well as emptying the element, since a view left registered could be
    // drawn again.
    forget(box)
    // Emptied through lit-html and not by hand, because lit-html remembers in the container what
    // it has drawn and a later render there relies on it.
    if (element) render(nothing, element)
    box = ''
  },
}

publish({ SanluongBdChart })
