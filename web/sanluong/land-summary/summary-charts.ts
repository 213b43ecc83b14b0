// Hectares by a field of the lots; the heading leads to the lots behind it.
import { html } from 'lit-html'
import { button } from '#components/button'
import { chart, type ChartConfig } from '#components/pictures/chart'
import '#components/pictures/chart-fullscreen'
import { narrow } from '#components/page/narrow'
import { CONTRAST_COLOURS } from '#sanluong/core/chart-colours'
import { type LotGroup, groupLots } from '#sanluong/lot-query/core/lot-query'
import { queryLots } from '#sanluong/lot-query/lot-query'
import type { MergedLot } from '#sanluong/lots/core/merged-lots'
import { round, showNumber } from '#utils/numbers'

/**
 * Both kinds of chart share this cap. Groups past the twelfth are dropped, not added up into a
 * remainder, so the slices or bars can sum to less than the area of all lots.
 */
const MAX_BARS = 12

/** The largest by area; lots without a value compete like any other group. */
const largestGroups = (lots: readonly MergedLot[], key: string) =>
  groupLots(lots, key)
    .sort((one, other) => other.ha - one.ha)
    .slice(0, MAX_BARS)

const size = ({ ha, n }: LotGroup) => `${showNumber(ha, 2)} ha · ${n} lô`
/**
 * A label of 22 characters stays whole; one of 23 becomes its first 21 and an ellipsis, so no axis
 * label is longer than 22.
 */
const short = (label: string) => (label.length > 22 ? `${label.slice(0, 21)}…` : label)

/**
 * The button passes on the same `key` that the chart was grouped by, so the heading and the
 * picture speak of one field.
 */
const box = (title: string, key: string, content: unknown) =>
  html`<div class="col-12 col-lg-6">
    <section class="card h-100">
      <div class="card-body">
        <div class="d-flex align-items-center">
          <h3 class="h6 m-0 dd-chart-t">${title}</h3>
          ${button('Chi tiết →', () => queryLots({ f: key, o: 'chua', v: '' }, true), {
            look: 'btn btn-link k-push',
            title: 'Bấm để xem chi tiết',
          })}
        </div>
        ${content}
      </div>
    </section>
  </div>`

export function doughnut(lots: readonly MergedLot[], id: string, key: string, title: string) {
  const groups = largestGroups(lots, key)
  // The legend's place is read from `narrow` when the config is built, so a later change of width
  // shows only after the next build.
  const config = {
    type: 'doughnut',
    data: {
      labels: groups.map(({ label }) => label),
      datasets: [
        {
          data: groups.map(({ ha }) => round(ha, 2)),
          backgroundColor: CONTRAST_COLOURS.slice(0, MAX_BARS),
          borderColor: '#fff',
        },
      ],
    },
    options: {
      cutout: '52%',
      plugins: {
        legend: { position: narrow.matches ? 'bottom' : 'right' },
        tooltip: {
          callbacks: {
            // `dataIndex` counts into `groups` because labels and data are mapped from it one to
            // one; sorting or filtering just one of them would put the wrong figures in the
            // tooltip.
            label: ({ dataIndex }: { dataIndex: number }) => `${groups[dataIndex]!.label}: ${size(groups[dataIndex]!)}`,
          },
        },
      },
    },
  } as ChartConfig
  return box(title, key, chart(config, { id, label: title }))
}

export function bars(lots: readonly MergedLot[], id: string, key: string, title: string) {
  const groups = largestGroups(lots, key)
  // A single colour needs no legend, and starting at zero keeps the bar heights in proportion to
  // the hectares.
  const config = {
    type: 'bar',
    data: {
      labels: groups.map(({ label }) => short(label)),
      datasets: [{ data: groups.map(({ ha }) => round(ha, 2)), backgroundColor: CONTRAST_COLOURS[0] }],
    },
    options: {
      scales: { y: { beginAtZero: true } },
      plugins: {
        legend: { display: false },
        tooltip: { callbacks: { label: ({ dataIndex }: { dataIndex: number }) => size(groups[dataIndex]!) } },
      },
    },
  } as ChartConfig
  return box(title, key, chart(config, { id, label: title }))
}
