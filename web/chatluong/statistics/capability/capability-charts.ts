// The capability charts: each indicator's Cpk, and of a chosen one its values, its lots and its months.
import { html, nothing } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import { choices } from '#components/choices'
import { redraw } from '#components/screens'
import {
  byMonth,
  capabilityOf,
  CAPABLE_FROM,
  capabilityRating,
  showIndex,
  histogram,
  limitsOfResult,
  lotMeans,
} from '#chatluong/statistics/core/capability'
import { showMonth } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { capabilityValues, capabilityResults, limitsFor, lastRun } from './capability-analysis'

// These colours say what a line is, on paper too.
const [BLUE, RED, GREEN, VIOLET] = ['#2563eb', '#dc2626', '#16a34a', '#7c3aed']

/** Where a value stands among the bars: the first one reaches from -0.5 to 0.5. */
export const verticalLine = (bins: number, color: string, text: string, more: object = {}) => {
  // The label is taken out so that it is merged into the default one and does not replace it. With
  // { label: { position: 'end' } } the text and the colours stay and only the position changes;
  // other keys override the line itself.
  const { label, ...line } = more as { label?: object }
  // The place is counted in bar widths from the left edge of the first bar, while the axis counts
  // from the middle of that bar, hence the half. A place of 0 becomes -0.5, that left edge; a
  // place of 2 becomes 1.5, the border between the second and third bars.
  return {
    type: 'line',
    xMin: bins - 0.5,
    xMax: bins - 0.5,
    adjustScaleRange: false,
    borderColor: color,
    borderWidth: 2,
    label: { display: true, content: text, position: 'start', backgroundColor: color, color: '#fff', ...label },
    ...line,
  }
}

function bar(): ChartConfig {
  // An indicator whose Cpk is not a number gets no bar at all, as a bar of 0 would read as a very
  // bad result.
  const rated = capabilityResults.filter(({ Cpk }) => typeof Cpk === 'number')
  return {
    type: 'bar',
    data: {
      labels: rated.map(({ label }) => label),
      datasets: [
        {
          label: 'Cpk',
          data: rated.map(({ Cpk }) => Cpk),
          backgroundColor: rated.map(({ Cpk }) => capabilityRating(Cpk).color),
        },
      ],
    },
    options: {
      plugins: { legend: { display: false } },
      scales: { y: { beginAtZero: true, ticks: { stepSize: 0.33 } } },
    },
  }
}

const valuesOf = (indicator: string) => capabilityValues[indicator] ?? []
const resultOf = (indicator: string) => capabilityResults.find((one) => one.indicator === indicator)

/**
 * Draws the spread of the values with the limits as red lines. The bars are labelled with their
 * lower edges, and the title takes its figures from the result of the run without working them out
 * again.
 */
function bins(indicator: string): ChartConfig | undefined {
  const values = valuesOf(indicator).map(({ value }) => value)
  const result = resultOf(indicator)
  if (!values.length || !result) return undefined
  const { low, width, counts } = histogram(values)
  const { label, n, mean, sigma, Cpk } = result
  const { LSL, USL } = limitsOfResult(result)
  const marks = Object.entries({ LSL, USL }).flatMap(([name, limit]) => {
    // Turns a limit into bar widths from the left; a missing limit gets -1, which the next line
    // drops. With low 10, width 2 and 5 bars, a limit of 16 gives 3 and is drawn, while 22 gives
    // 6, beyond the last bar, and gets no line.
    const place = limit === null ? -1 : (limit - low) / width
    return place >= 0 && place <= counts.length ? [verticalLine(place, RED, name)] : []
  })
  return {
    type: 'bar',
    data: {
      labels: counts.map((_, at) => showNumber(low + at * width, 3)),
      datasets: [{ label: 'Số mẫu', data: counts, backgroundColor: BLUE }],
    },
    options: {
      plugins: {
        legend: { display: false },
        title: {
          display: true,
          text: `${label} (n=${n}, μ=${showIndex(mean, 3)}, σ=${showIndex(sigma, 3)}, Cpk=${showIndex(Cpk, 2)})`,
        },
        annotation: { annotations: marks },
      } as object,
      scales: { y: { beginAtZero: true, ticks: { precision: 0 } } },
    },
  }
}

/**
 * A level line needs its value once for each label of the axis, so count must equal the number of
 * lots or months drawn; with fewer points it would end early.
 */
const line = (label: string, value: number, count: number, color: string) => ({
  label,
  data: Array.from({ length: count }, () => value),
  borderColor: color,
  borderDash: [6, 4],
  pointRadius: 0,
})

/**
 * The points are lot means, but the centre line and the bounds come from the indicator's result,
 * not from the plotted points. With μ 60 and σ 2 the red lines stand at 66 and 54.
 */
function control(indicator: string): ChartConfig | undefined {
  const values = valuesOf(indicator)
  const result = resultOf(indicator)
  if (!values.length || !result) return undefined
  const means = lotMeans(values)
  const { label, mean, sigma } = result
  // Without a mean or a sigma there is nothing to place the lines by, and the chart shows the lot
  // means alone. Zero is a valid value here, so the test is for undefined.
  const constant =
    mean === undefined || sigma === undefined
      ? []
      : [
          line('CL (μ)', mean, means.length, GREEN),
          line('UCL (+3σ)', mean + 3 * sigma, means.length, RED),
          line('LCL (−3σ)', mean - 3 * sigma, means.length, RED),
        ]
  return {
    type: 'line',
    data: {
      labels: means.map(({ lot }) => lot),
      datasets: [
        {
          label: 'X̄ lô',
          data: means.map((one) => one.mean),
          borderColor: BLUE,
          backgroundColor: BLUE,
          tension: 0.1,
          pointRadius: means.length > 300 ? 1.5 : 3,
        },
        ...constant,
      ],
    },
    options: { plugins: { title: { display: true, text: `${label} — Biểu đồ kiểm soát X̄` } } },
  }
}

function trend(indicator: string): ChartConfig | undefined {
  const values = valuesOf(indicator)
  if (!values.length || !lastRun.of) return undefined
  // Uses the choice of the run, not the fields, so that each month is judged by the grade its
  // values were read for.
  const limits = limitsFor(lastRun.of, indicator)
  const months = byMonth(values)
  // Each month is rated from its own values against the same limits. A month for which no Cpk can
  // be given yields null: it keeps its place and its label, but gets no point, so the points stay
  // in line with the months.
  const points = months.map(
    ([, own]) =>
      capabilityOf(
        own.map(({ value }) => value),
        limits,
      )?.Cpk ?? null,
  )
  return {
    type: 'line',
    data: {
      labels: months.map(([month]) => showMonth(month).replace('Tháng ', '')),
      datasets: [
        {
          label: 'Cpk theo tháng',
          data: points,
          borderColor: VIOLET,
          backgroundColor: 'rgba(124, 58, 237, 0.12)',
          fill: true,
          tension: 0.3,
          pointRadius: 4,
        },
        line(`Ngưỡng ${showNumber(CAPABLE_FROM)}`, CAPABLE_FROM, months.length, GREEN),
      ],
    },
    options: { scales: { y: { beginAtZero: true } } },
  }
}

// ---- on the page

const kinds = [
  { id: 'Hist', title: 'Phân bố kết quả', draw: bins },
  { id: 'Control', title: 'Kiểm soát theo lô', draw: control },
  { id: 'Trend', title: 'Xu hướng theo tháng', draw: trend },
] as const
/**
 * One choice for each chart, so the three can show different indicators. It lives outside the
 * drawing functions and so outlasts a redraw, but a change shows only after redraw is called.
 */
const chosen: Partial<Record<(typeof kinds)[number]['id'], string>> = {}

function ofOne({ id, title, draw }: (typeof kinds)[number]) {
  // Leaves out an indicator only if it has fewer than two values and is marked insufficient too.
  // One with 5 values and the mark is still offered, one with a single value and the mark is not.
  const offered = capabilityResults.filter(({ n, insufficient }) => n >= 2 || !insufficient)
  // A choice that this run does not offer gives way to the first indicator on the list. The choice
  // itself is not erased, so it counts again as soon as a later run offers that indicator.
  const indicator = offered.some((one) => one.indicator === chosen[id]) ? chosen[id]! : (offered[0]?.indicator ?? '')
  // The draw functions give undefined when there are no values or no result; the card then keeps
  // its heading and its select above an empty body.
  const config = draw(indicator)
  return html`<div class="col">
    <div class="card h-100">
      <div class="card-header k-bar align-items-center">
        <label for="cpk${id}Indicator">${title}</label>
        <select
          class="form-select w-auto k-push"
          id="cpk${id}Indicator"
          @change=${({ target }: Event) => {
            chosen[id] = (target as HTMLSelectElement).value
            redraw()
          }}
        >
          ${choices(
            offered.map((one) => ({ value: one.indicator, label: one.label })),
            indicator,
          )}
        </select>
      </div>
      <div class="card-body">${config ? chart(config, { id: `cpk${id}Chart`, label: title }) : nothing}</div>
    </div>
  </div>`
}

/**
 * The outer element stays on the page and is only hidden when there are no results. The charts
 * inside are not built in that case, so they need not handle an empty run as a whole.
 */
export const capabilityCharts = () =>
  html`<div id="cpkChartsArea" ?hidden=${!capabilityResults.length}>
    ${
      capabilityResults.length
        ? html`<div class="row row-cols-1 row-cols-xl-2 g-2">
            <div class="col">
              <div class="card h-100">
                <div class="card-header">Cpk theo chỉ tiêu</div>
                <div class="card-body">${chart(bar(), { id: 'cpkBarChart', label: 'Cpk theo chỉ tiêu' })}</div>
              </div>
            </div>
            ${kinds.map(ofOne)}
          </div>`
        : nothing
    }
  </div>`
