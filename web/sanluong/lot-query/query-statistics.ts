// The lots that were found, counted by the values of a field.
import { html, nothing } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import '#components/pictures/chart-fullscreen'
import { CONTRAST_COLOURS } from '#sanluong/core/chart-colours'
import type { MergedLot } from '#sanluong/lots/core/merged-lots'
import type { SchemaField } from '#sanluong/lots/lot-schema'
import { round, showNumber } from '#utils/numbers'
import { MauDoi } from '#utils/map/team-colours'
import { schemaField, type LotGroup, groupingField, groupLots } from './core/lot-query'
import { lotsNow, queryTab } from './lot-query'

/**
 * Only the chart is cut to this many groups; the table beside it gets them all.
 */
const MAX_BARS = 18

/** Nothing when no field groups the lots. */
export function statistics(found: readonly MergedLot[]) {
  // Judged by all lots, not by the found ones, so a narrow result does not change what is grouped.
  // On undefined the tab falls back to the list.
  const field = groupingField(lotsNow(), queryTab.criteria)
  if (!field) return undefined
  const groups = groupLots(found, field.k)
  return html`${note(field)}
    <div class="row g-0">
      <div class="col-12 col-lg-6">${table(field, groups)}</div>
      <div class="col-12 col-lg-6 p-3">${bars(field, groups.slice(0, MAX_BARS))}</div>
    </div>`
}

function note(field: SchemaField) {
  // There is a first criterion at all times: `delCrit` keeps the last one and `reset` puts in a
  // new one.
  const first = schemaField(queryTab.criteria[0]!.f)
  // Compared by identity, so both must be the same schema object and not copies. When they are,
  // the statistics follow the first criterion and need no explanation.
  if (first === field) return nothing
  return html`<p class="text-secondary m-0 p-3 pb-0">
    ${
      first
        ? html`<b>${first.n}</b> gần như lô nào cũng một giá trị riêng nên không gom nhóm được — vẫn dùng để lọc. `
        : 'Chưa chọn tiêu chí gom nhóm — '
    }Đang
    thống kê theo ${field.n}. Muốn xem từng lô thì bấm 📋 Danh sách lô.
  </p>`
}

/**
 * A whole of 0, as when no lot has an area, gives 0% instead of the NaN of 0 / 0. With 11.5 of
 * 17.5 ha the share is about 65.7 %.
 */
const share = (part: number, whole: number) => (whole ? `${showNumber((part / whole) * 100, 1)}%` : '0%')

function table({ n: name }: SchemaField, groups: readonly LotGroup[]) {
  // The totals are summed from the same groups as the rows, so the shares refer to the found lots
  // and not to the whole garden.
  const lots = groups.reduce((sum, { n }) => sum + n, 0)
  const hectares = groups.reduce((sum, { ha }) => sum + ha, 0)
  return html`<div class="k-scroll">
    <table class="table k-table">
      <thead>
        <tr>
          <th>${name}</th>
          <th class="k-num">Số lô</th>
          <th class="k-num">%</th>
          <th class="k-num">Diện tích (ha)</th>
          <th class="k-num">%</th>
        </tr>
      </thead>
      <tbody>
        ${groups.map(
          ({ label, n, ha }) =>
            html`<tr>
              <td><b>${label}</b></td>
              <td class="k-num">${showNumber(n, 0)}</td>
              <td class="k-num">${share(n, lots)}</td>
              <td class="k-num">${showNumber(ha, 2)}</td>
              <td class="k-num">${share(ha, hectares)}</td>
            </tr>`,
        )}
      </tbody>
      <tfoot>
        <tr>
          <td>Tổng</td>
          <td class="k-num">${showNumber(lots, 0)}</td>
          <td class="k-num">100%</td>
          <td class="k-num">${showNumber(hectares, 2)}</td>
          <td class="k-num">100%</td>
        </tr>
      </tfoot>
    </table>
  </div>`
}

/**
 * At most 34 characters come out: a label of 34 stays whole, one of 35 becomes its first 33 and
 * the ellipsis.
 */
const short = (label: string) => (label.length > 34 ? `${label.slice(0, 33)}…` : label)

function bars({ k, n: name }: SchemaField, groups: readonly LotGroup[]) {
  const title = `Diện tích theo ${name} (ha)`
  // Bars take the colours of the teams only when teams are what is counted. Where that gives none,
  // the colour goes by the bar's position.
  const teamColour = k === 'idphongban' ? MauDoi : undefined
  const config = {
    type: 'bar',
    data: {
      labels: groups.map(({ label }) => short(label)),
      datasets: [
        {
          data: groups.map(({ ha }) => round(ha, 2)),
          backgroundColor: groups.map(({ label }, at) => teamColour?.of(label) ?? CONTRAST_COLOURS[at % MAX_BARS]),
        },
      ],
    },
    options: {
      indexAxis: 'y',
      scales: { x: { beginAtZero: true }, y: { ticks: { autoSkip: false } } },
      plugins: {
        title: { display: true, text: title },
        legend: { display: false },
        tooltip: {
          callbacks: {
            label: ({ dataIndex }: { dataIndex: number }) => {
              // The chart holds only rounded areas and shortened labels, so the number of lots is
              // looked up in `groups`. Bars and groups must therefore keep the same order.
              const { ha, n } = groups[dataIndex]!
              return `${showNumber(ha, 2)} ha · ${n} lô`
            },
          },
        },
      },
    },
  } as ChartConfig
  // 26 px for each bar and 60 for the rest, but no less than 220: 6 groups would need 216 and get
  // 220, 18 get 528.
  return chart(config, { id: 'tcChart', label: title, height: `${Math.max(220, 26 * groups.length + 60)}px` })
}
