// Two charts of the material balance: sources side by side, and the loss of each tank. A press shows one over the screen.
import type { Chart, Plugin, TooltipItem } from 'chart.js'
import { html } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import { openChartZoom } from '#components/pictures/chart-zoom'
import { showShortDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { balanceSourceName, type BalanceReport } from './balance'
import { bySource, judgeLoss, shortLabel, type Verdict } from './core/by-source'
import { isInWork } from './core/tank-balance'

/** Within the limit, above it, and more product than raw material. */
export const verdictColours: Record<Verdict, string> = { within: '#16a34a', loss: '#dc2626', gain: '#7c3aed' }
const INK = '#0f172a'
/** Pixels from one text to the next above it. */
const LINE_PX = 14

/** "+" for a gain. */
export const lossText = (hh: number) => `${hh < 0 ? '+' : ''}${showNumber(Math.abs(hh), 1)}%`
/**
 * Takes product minus raw material, so a gain is positive already; `lossText` takes a loss and has
 * to turn the sign to show the same "+".
 */
export const signedKg = (kg: number) => `${kg >= 0 ? '+' : ''}${showNumber(kg, 0)}`

/**
 * Chart.js has no `texts` of its own: only the `labels` plugin below reads it, by the same index
 * as `data`, so both lists need the same order and length.
 */
type Series = ChartConfig['data']['datasets'][number] & {
  /** A text beside each point or bar; '' for none. */
  texts?: readonly string[]
}

/** The texts of the series, on a white edge that keeps them legible over lines. */
const labels: Plugin = {
  id: 'cdLabels',
  // Runs after the bars and points are drawn, so the texts lie on top of them. It runs again for
  // each redraw, which is why `taken` begins empty here and is not kept between calls.
  afterDatasetsDraw(drawn: Chart) {
    const pen = drawn.ctx
    // The context is the one the chart itself draws with: without this and the `restore` at the
    // end, font, alignment and colours would leak into its next drawing.
    pen.save()
    pen.font = `600 12px ${getComputedStyle(drawn.canvas).fontFamily}`
    pen.textAlign = 'center'
    pen.textBaseline = 'bottom'
    pen.lineWidth = 3
    pen.strokeStyle = 'rgba(255,255,255,.92)'
    pen.fillStyle = INK
    const taken: { x: number; y: number; half: number }[] = []
    for (const [index, series] of drawn.data.datasets.entries()) {
      // A series switched off in the legend gets no texts, and must not push those of the others
      // upwards either.
      if (!drawn.isDatasetVisible(index)) continue
      const { texts = [] } = series as Series
      for (const [at, { x, y }] of drawn.getDatasetMeta(index).data.entries()) {
        if (!texts[at]) continue
        // The width depends on the font set above, so measuring has to come after it.
        const half = pen.measureText(texts[at]).width / 2
        // Above the texts of its neighbours, not over them.
        const over = (one: (typeof taken)[number]) =>
          Math.abs(one.x - x) < one.half + half && Math.abs(one.y - top) < LINE_PX
        // Declared after `over`, which reads it, but `over` is first called in the loop below,
        // when it has its value.
        let top = y - 4
        // Each hit lifts the text to 14 px above the one it touched. That is no longer closer than
        // `LINE_PX`, so the same text cannot be hit twice and the loop ends. Two points at one x
        // with y 100 and 98: the first text sits at 96, the second would sit at 94, 2 px away, and
        // goes to 82.
        for (let below = taken.find(over); below; below = taken.find(over)) top = below.y - LINE_PX
        taken.push({ x, y: top, half })
        // The edge comes first; drawn after the fill it would cover part of the letters.
        pen.strokeText(texts[at], x, top)
        pen.fillText(texts[at], x, top)
      }
    }
    pen.restore()
  },
}

/** Tonnes where there is little room. */
const figure = (kg: number, large: boolean) => (large ? showNumber(kg, 0) : kg ? `${showNumber(kg / 1000, 1)}t` : '')

/**
 * Labels, bars, texts and `losses` all follow the order of `all`, so one index means one source
 * everywhere, in the tooltip too. Only the large chart has room for the loss beside the product,
 * and a source without product gets none there.
 */
function sources({ rows }: BalanceReport, large: boolean): ChartConfig {
  const all = bySource(rows)
  const losses = all.map(({ hh }) => hh)
  return {
    type: 'bar',
    data: {
      labels: all.map(({ id }) => balanceSourceName(id)),
      datasets: [
        { label: 'Nguyên liệu', data: all.map(({ nl }) => nl), texts: all.map(({ nl }) => figure(nl, large)) },
        {
          label: 'Thành phẩm',
          data: all.map(({ tp }) => tp),
          texts: all.map(({ tp }, at) => figure(tp, large) + (large && tp ? ` · ${lossText(losses[at]!)}` : '')),
        },
      ] as Series[],
    },
    options: {
      layout: { padding: { top: 18 } },
      scales: { y: { beginAtZero: true, ticks: { callback: (kg: unknown) => showNumber(kg, 0) } } },
      plugins: {
        tooltip: {
          callbacks: {
            label: ({ dataset, parsed }: TooltipItem<'bar'>) => `${dataset.label}: ${showNumber(parsed.y, 0)} kg`,
            // Both bars of a source share their `dataIndex`, so the first item is enough to find
            // it.
            footer: ([item]: TooltipItem<'bar'>[]) => {
              const { diff } = all[item!.dataIndex]!
              return `Lệch ${signedKg(diff)} kg · hao hụt ${lossText(losses[item!.dataIndex]!)}`
            },
          },
        },
      },
    },
    plugins: [labels],
  } as ChartConfig
}

function losses({ rows, limit }: BalanceReport, large: boolean): ChartConfig {
  // A tank without product, or still in work, would appear as a huge loss that has not happened.
  // The position in this filtered list is the point's x, and the axis and the tooltip look tanks
  // up by it.
  const tanks = rows.filter((row) => row.tp > 0 && !isInWork(row))
  const colours = tanks.map(({ hh }) => verdictColours[judgeLoss(hh, limit)])
  // Level because both ends have the same y. It is drawn at `limit` and at `-limit`, since too
  // much product is as remarkable as too little.
  const line = (value: number) => ({
    type: 'line',
    yMin: value,
    yMax: value,
    borderColor: '#94a3b8',
    borderDash: [6, 4],
  })
  // Ten tanks give an axis from -0.5 to 9.5, half a step free on either side. Without tanks the
  // upper end would be -0.5 as well, so it is held at 0.5. Ticks that fall between two tanks find
  // none and pass an empty date. Only points outside the limit carry a text.
  return {
    type: 'scatter',
    data: {
      datasets: [
        {
          label: 'Hao hụt từng hồ (%)',
          data: tanks.map(({ hh }, x) => ({ x, y: hh })),
          texts: tanks.map(({ label, hh }) =>
            judgeLoss(hh, limit) === 'within' ? '' : `${shortLabel(label)}${large ? ` ${lossText(hh)}` : ''}`,
          ),
          pointRadius: large ? 6 : 4,
          pointBackgroundColor: colours,
          pointBorderColor: colours,
        },
      ] as Series[],
    },
    options: {
      layout: { padding: { top: 18, right: large ? 64 : 36 } },
      scales: {
        x: {
          min: -0.5,
          max: Math.max(tanks.length - 0.5, 0.5),
          ticks: { callback: (at: unknown) => showShortDay(tanks[Number(at)]?.date ?? '') },
        },
        y: { title: { display: true, text: 'Hao hụt (%)' } },
      },
      plugins: {
        legend: { display: false },
        annotation: { annotations: { most: line(limit), least: line(-limit) } },
        tooltip: {
          callbacks: {
            label: ({ dataIndex }: TooltipItem<'scatter'>) => {
              const { label, nl, tp, hh } = tanks[dataIndex]!
              return `${label}: ${showNumber(nl, 0)} → ${showNumber(tp, 0)} kg · ${lossText(hh)}`
            },
          },
        },
      },
    },
    plugins: [labels],
  } as ChartConfig
}

function card(
  title: string,
  id: string,
  report: BalanceReport,
  make: (report: BalanceReport, large: boolean) => ChartConfig,
) {
  const lying = 'Chạm ✕ để đóng · vuốt ngang nếu biểu đồ còn dài'
  // The large configuration is built at the press, from the report this card was drawn with, so
  // both pictures show the same figures.
  const zoom = () => openChartZoom({ title, config: make(report, true), prefix: 'cdZoom', lying })
  return html`<div class="col-12 col-lg-6">
    <button type="button" class="card w-100 text-start p-3" title="Bấm để phóng to" @click=${zoom}>
      <span class="d-flex justify-content-between w-100 mb-2"
        ><strong>${title}</strong><span aria-hidden="true">⤢</span></span
      >
      <span class="d-block w-100">${chart(make(report, false), { label: title, id, height: '16rem' })}</span>
    </button>
  </div>`
}

/**
 * Both cards stand on the page together, so their ids must differ.
 */
export const balanceCharts = (report: BalanceReport) =>
  html`<div class="row g-3">
    ${card('So sánh các nguồn', 'cdChartSrcCmp', report, sources)}
    ${card('Hao hụt từng hồ', 'cdChartScatter', report, losses)}
  </div>`
