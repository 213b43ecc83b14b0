// The charts of the forecast: yield and area by year, yield by team, land and people that the handovers take.
import { doiTenTat } from '#sanluong/core/names'
import { html, nothing } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import '#components/pictures/chart-fullscreen'
import { NAM_CUOI } from '#sanluong/tracking/constants'
import { MauDoi } from '#utils/map/team-colours'
import type { Forecast, YearLoss } from './core/forecast'

/**
 * The title is both drawn in the chart and passed as its label. As plugins comes after the spread,
 * it would replace any plugins given in options.
 */
const drawn = (id: string, title: string, height: number, data: object, options: { scales: object }) =>
  html`<div class="card p-2">
    ${chart(
      {
        type: 'bar',
        data,
        options: { ...options, plugins: { title: { display: true, text: title, font: { size: 13, weight: 600 } } } },
      } as ChartConfig,
      { id, label: title, height: `${height}px` },
    )}
  </div>`

const axis = (text: string, more = {}) => ({ beginAtZero: true, title: { display: true, text }, ...more })
/**
 * The right axis draws no grid over the chart, where its lines would mix with those of the left
 * axis.
 */
const right = { position: 'right', grid: { drawOnChartArea: false } }
/**
 * Spread into a dataset, this overrides the bar type and ties the data to y1, so the scales of
 * that chart must define y1.
 */
const line = { type: 'line', yAxisID: 'y1', order: 0, tension: 0.25 }
const tonnes = (kg: number) => Math.round(kg / 1000)

export function forecastCharts({ rows, hs }: Forecast) {
  const labels = rows.map(({ nam }) => String(nam))
  // Gathered over the whole period, since a team is missing from the rows of years in which it has
  // nothing left to tap; it then counts as 0.
  const teams = [...new Set(rows.flatMap(({ doi }) => [...doi.keys()]))].sort()
  const name = (code: string) => doiTenTat(code) || code
  // The team figures in the rows are by the table alone, so they are multiplied by hs here, while
  // row.kg already includes it: 10,000 kg at a factor of 0.5 shows as 5 tonnes.
  return html`${drawn(
    'dbChart1',
    `Dự báo sản lượng và diện tích khai thác đến ${NAM_CUOI}`,
    320,
    {
      labels,
      datasets: [
        { label: 'Sản lượng (tấn)', data: rows.map(({ kg }) => tonnes(kg)) },
        { ...line, label: 'Diện tích khai thác (ha)', data: rows.map(({ ha }) => Math.round(ha)) },
      ],
    },
    { scales: { y: axis('tấn'), y1: axis('ha', right) } },
  )}
  ${drawn(
    'dbChart2',
    'Sản lượng theo đội (tấn)',
    280,
    {
      labels,
      datasets: teams.map((code) => ({
        label: name(code),
        data: rows.map(({ doi }) => tonnes((doi.get(code)?.kg ?? 0) * hs)),
        backgroundColor: MauDoi.of(name(code)),
      })),
    },
    { scales: { x: { stacked: true }, y: { stacked: true, beginAtZero: true } } },
  )}`
}

export function impactChart(years: readonly YearLoss[]) {
  if (!years.length) return nothing
  // Precision 0 keeps fractions of a person off the right axis.
  return drawn(
    'dbTd1',
    'Mỗi năm mất bao nhiêu đất và ảnh hưởng bao nhiêu công nhân',
    300,
    {
      labels: years.map(({ nam }) => String(nam)),
      datasets: [
        { label: 'Diện tích mất (ha)', data: years.map(({ ha }) => Math.round(ha)), backgroundColor: '#c2410c' },
        { ...line, label: 'Công nhân ảnh hưởng', data: years.map(({ cn }) => cn.size) },
      ],
    },
    { scales: { y: axis('ha'), y1: axis('người', { ...right, ticks: { precision: 0 } }) } },
  )
}
