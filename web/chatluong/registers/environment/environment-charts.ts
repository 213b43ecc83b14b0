// A sheet as a trend: one chart for each quantity, with the limits and the readings outside them, and a summary.
import { html, nothing } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import type { EnvSheet } from '#records/laboratory-registers'
import {
  effectiveRange,
  showReading,
  isAbove,
  isBelow,
  type JudgedReading,
  judgedReadings,
  areaLimits,
  type Quantity,
  quantities,
  slotOf,
  summaries,
  type Summary,
} from '#chatluong/registers/environment/core/environment-rules'
import { showShortDay } from '#utils/dates'
import { readNumber } from '#utils/numbers'
import { periodOf } from './environment-head'

// On charts these colours stand for the quantity and for what is out of limits.
const RED = '#dc2626'
/**
 * Indexed by the key of a quantity, so a new quantity needs an entry here. The ids serve twice:
 * trends gives them to the charts it draws, and canvases lists them in the order of quantities,
 * the same order in which printCharts takes its images.
 */
const looks = {
  nhietDo: { id: 'mtBieuDoNhiet', name: 'Nhiệt độ (°C)', colour: '#2563eb' },
  doAm: { id: 'mtBieuDoAm', name: 'Độ ẩm (%RH)', colour: '#ea580c' },
}

/** "14/06 sáng" */
const labelOf = ({ d }: JudgedReading) => [showShortDay(d.ngay), slotOf(d)].filter(Boolean).join(' ')

/**
 * Plots the corrected values (key, not read) against the effective limits of the sheet's own ts,
 * so a later change to the area does not move the lines of an old chart.
 */
function trend({ ts }: EnvSheet, readings: readonly JudgedReading[], { key, min, max }: Quantity): ChartConfig {
  const { name, colour } = looks[key]
  const limits = areaLimits(ts)
  // A null bound means there is no limit on that side; limit then draws no line for it.
  const [lower, upper] = [limits[min], limits[max]]
  // Stays index for index with readings and so with the labels. A missing value remains null, and
  // spanGaps carries the line across it.
  const values = readings.map(({ d }) => readNumber(d[key]))
  // A missing value never counts as out. With limits of 18 and 27, a value of 27.4 gets a red
  // point of radius 5, while 24 keeps the colour of its quantity and radius 3.
  const out = values.map((value) => value !== null && (isBelow(value, lower) || isAbove(value, upper)))
  // Gives a list and not a dataset, so that spreading it adds one line or none. The bound is
  // repeated for each reading to make a level line: 27 over three readings becomes [27, 27, 27].
  const limit = (text: string, bound: number | null) =>
    bound === null
      ? []
      : [
          {
            label: `${text} ${showReading(bound)}`,
            data: values.map(() => bound),
            borderColor: RED,
            borderWidth: 1.5,
            borderDash: [6, 4],
            pointRadius: 0,
            fill: false,
            tension: 0,
          },
        ]
  // The point sizes and colours are arrays parallel to values, which is how Chart.js styles single
  // points.
  return {
    type: 'line',
    data: {
      labels: readings.map(labelOf),
      datasets: [
        {
          label: name,
          data: values,
          borderColor: colour,
          borderWidth: 2,
          tension: 0.15,
          spanGaps: true,
          pointRadius: out.map((one) => (one ? 5 : 3)),
          pointBackgroundColor: out.map((one) => (one ? RED : colour)),
          pointBorderColor: out.map((one) => (one ? RED : colour)),
        },
        ...limit('Giới hạn trên', upper),
        ...limit('Giới hạn dưới', lower),
      ],
    },
    options: {
      maintainAspectRatio: false,
      interaction: { mode: 'index', intersect: false },
      plugins: {
        legend: { labels: { boxWidth: 14, font: { size: 13 } } },
        title: { display: true, text: name, font: { size: 14, weight: 'bold' } },
      },
      scales: {
        x: { ticks: { font: { size: 11 }, minRotation: 60, maxRotation: 90, autoSkipPadding: 6 } },
        y: { ticks: { font: { size: 12 } } },
      },
    },
  }
}

/**
 * The distance to the nearest limit is told only when no reading was outside and there is a margin
 * to tell; null leaves it out.
 */
function summaryBlock({ name, unit, count, mean, low, high, outside, margin }: Summary) {
  const value = (number: number) => `${showReading(number)} ${unit}`
  return html`<div class="col">
    <div><b>${name}</b> — ${count} lần ghi</div>
    <div>Trung bình <b>${value(mean)}</b> · thấp nhất ${value(low)} · cao nhất ${value(high)}</div>
    <div>
      ${
        outside
          ? html`<b class="text-danger">${outside} lần ngoài giới hạn</b>`
          : html`<b class="text-success">không lần nào vượt</b>`
      }${!outside && margin !== null ? html` · còn cách giới hạn gần nhất <b>${value(margin)}</b>` : nothing}
    </div>
  </div>`
}

/** The ids of their canvases. */
export const canvases = quantities.map(({ key }) => looks[key].id)

/**
 * Judges the readings, sums them up and builds the chart settings once, when it is called. What is
 * recorded afterwards needs a new call.
 */
export function trends(sheet: EnvSheet) {
  const readings = judgedReadings(sheet)
  const blocks = summaries(sheet.dongDo, areaLimits(sheet.ts))
  const charts = quantities.map((one) => ({ look: looks[one.key], config: trend(sheet, readings, one) }))
  return {
    title: `Xu hướng — ${sheet.maPhieu}`,
    // Drawing again reuses the settings built above, so each redraw hands chart the same config
    // objects. Without summaries a sentence fills their place, but the charts are still drawn.
    body: () =>
      html`<p class="text-secondary">
          ${sheet.ts.tenKhuVuc} · ${periodOf(sheet)} · giới hạn hiệu dụng ${effectiveRange(sheet.ts)}
        </p>
        <div class="row row-cols-1 row-cols-md-2 g-3 mb-3">
          ${
            blocks.length
              ? blocks.map(summaryBlock)
              : html`<div class="col">Không có số liệu trong khoảng đã chọn.</div>`
          }
        </div>
        ${charts.map(
          ({ look, config }) =>
            html`<div class="mb-3">${chart(config, { id: look.id, label: look.name, height: '220px' })}</div>`,
        )}`,
  }
}
