// The daily DRC of every delivering unit, and what the page reads from it.
import { html, nothing } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import { empty, redraw } from '#components/screens'
import { teamOrder, type DrcDays } from '#sanluong/report/core/company-report'
import { drcSeries, judgeDrc, type DrcSeries, type UnitDrc } from '#sanluong/report/core/drc-trend'
import { teamName } from '#sanluong/core/names'
import { teamOfUnit } from '#sanluong/core/unit-team'
import { DOIS } from '#sanluong/page'
import { showDay, showShortDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { MauDoi } from '#utils/map/team-colours'
import { compareText } from '#utils/text'

/** Place of a delivering unit in the report. */
const _bcOrderIdx = (unit: string) => teamOrder(teamOfUnit(unit, DOIS))

/** So many low values are named one by one. */
const MOST_LOW = 5

/**
 * Series, units and colours are matched by position: `series[at]` must belong to `units[at]`, and
 * each value to the day at the same index. Colours go by the unit and not by the label, which is
 * only the name shown.
 */
function config(series: readonly DrcSeries[], units: readonly string[], days: readonly string[]): ChartConfig {
  return {
    type: 'line',
    data: {
      labels: days.map(showShortDay),
      datasets: series.map(({ label, values }, at) => ({
        label,
        data: values,
        borderColor: MauDoi.of(units[at]),
        backgroundColor: MauDoi.of(units[at]),
        tension: 0.3,
        pointRadius: 4,
        pointHoverRadius: 6,
        borderWidth: 2,
        fill: false,
        spanGaps: true,
      })),
    },
    options: {
      interaction: { mode: 'index', intersect: false },
      scales: {
        x: { ticks: { maxRotation: 45 } },
        y: { beginAtZero: false, ticks: { callback: (value: unknown) => `${showNumber(value)}%` } },
      },
      plugins: {
        tooltip: {
          // A day on which a unit has no field latex is null in its series. `spanGaps` draws the
          // line across it, and this filter keeps the unit out of that day's tooltip, where it
          // would otherwise be listed with a figure it doesn't have.
          filter: ({ raw }: { raw: unknown }) => raw !== null,
          callbacks: {
            // The axis carries the short form of the day, so the full one is looked up by index.
            // The list has no first item when the filter has dropped them all.
            title: ([item]: { dataIndex: number }[]) => (item ? `Ngày ${showDay(days[item.dataIndex])}` : ''),
            label: ({ dataset, raw }: { dataset: { label?: string }; raw: unknown }) =>
              `${dataset.label}: ${showNumber(raw, 2)}%`,
          },
        },
      },
    } as ChartConfig['options'],
  }
}

const percent = (value: number, decimals = 2) => `${showNumber(value, decimals)}%`
const names = (units: readonly UnitDrc[]) => units.map(({ label }) => label).join(', ')

/**
 * Best and weakest are chosen by average, and the Max and Min beside them belong to those same
 * units. If A averages 30 with a maximum of 31 and B averages 28 with a maximum of 35, the line
 * names A with 31. A single unit is both best and weakest.
 */
function bcDrcAnalysis(series: readonly DrcSeries[], days: readonly string[]) {
  const found = judgeDrc(series, days)
  if (!found) return nothing
  const { best, weakest, steadiest, mostVolatile, rising, falling, low } = found
  // Counts unit and day together: one unit low on three days makes three. Five are still named,
  // six become a number. The 25 in both texts repeats `LOW_DRC` in drc-trend.ts, so the two have
  // to change together.
  const lowDays =
    low.length > MOST_LOW
      ? `Có ${low.length} lần DRC dưới 25% — cần kiểm tra quy trình khai thác`
      : `DRC thấp (<25%): ${low.map(({ label, drc, day }) => `${label}: ${percent(drc, 1)} (${day})`).join('; ')}`
  // The average is the mean of the units' averages, whatever their amounts or number of days: 30
  // over ten days and 26 over one day give 28. The length of the period counts only days that have
  // field latex.
  return html`<div id="bcDrcAnalysis">
    <h3 class="h6">📋 Đánh giá DRC</h3>
    <ul class="list-unstyled d-grid gap-2 m-0">
      <li>
        📊 DRC trung bình: <strong class="text-info">${percent(found.average)}</strong> | Kỳ phân tích:
        <strong class="text-info">${days.length} ngày</strong>
      </li>
      <li>
        🏆 DRC cao nhất: <strong class="text-success">${best.label}</strong> (TB: ${percent(best.avg)}, Max:
        ${percent(best.max, 1)})
      </li>
      <li>
        📉 DRC thấp nhất: <strong class="text-warning-emphasis">${weakest.label}</strong> (TB: ${percent(weakest.avg)},
        Min: ${percent(weakest.min, 1)})
      </li>
      <li>
        ⚖️ Ổn định nhất: <strong class="text-success">${steadiest.label}</strong> (σ=${showNumber(steadiest.sd, 2)}) |
        Biến động nhất: <strong class="text-warning-emphasis">${mostVolatile.label}</strong>
        (σ=${showNumber(mostVolatile.sd, 2)})
      </li>
      ${rising.length ? html`<li>📈 Xu hướng tăng: <strong class="text-success">${names(rising)}</strong></li>` : nothing}
      ${falling.length ? html`<li>📉 Xu hướng giảm: <strong class="text-danger">${names(falling)}</strong></li>` : nothing}
      ${low.length ? html`<li class="text-danger">⚠️ ${lowDays}</li>` : nothing}
    </ul>
  </div>`
}

export function drcCard(drc: DrcDays) {
  // Only days on which some unit has field latex are keys here, so the axis leaves out the others.
  // The keys start with the year, and sorting them as text puts them in order of time.
  const days = Object.keys(drc).sort()
  // A unit returns on many days, hence the set. Units with the same place, such as those without a
  // team, go by name.
  const units = [...new Set(days.flatMap((day) => Object.keys(drc[day]!)))].sort(
    (a, b) => _bcOrderIdx(a) - _bcOrderIdx(b) || compareText(a, b),
  )
  // The raw unit name finds the sums in `drc`; `teamName` only gives the label. Mapping over
  // `units` keeps the order that `config` relies on.
  const series = units.map((unit) => drcSeries(drc, days, unit, teamName(unit)))
  return html`<section class="card">
    <h2 class="card-header h5 m-0">🧪 DRC mủ nước theo ngày (%)</h2>
    ${
      series.length
        ? html`<div class="card-body row g-3">
            <div class="col-12 col-xl-8">
              ${chart(config(series, units, days), {
                label: 'DRC mủ nước của từng đơn vị theo ngày',
                id: 'bcDrcChart',
                height: '24rem',
              })}
            </div>
            <div class="col-12 col-xl-4">${bcDrcAnalysis(series, days)}</div>
          </div>`
        : empty('Chưa có mủ nước nghiệm thu trong kỳ.', nothing, '🧪')
    }
  </section>`
}

publish({ bcRenderDrcChart: redraw, _bcOrderIdx })
