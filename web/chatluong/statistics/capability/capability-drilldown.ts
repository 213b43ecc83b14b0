// Why an indicator is not capable: every value with its sample, the groups that pull it down, and where the limits lie.
import { html, nothing } from 'lit-html'
import { chart, type ChartConfig, chartOn } from '#components/pictures/chart'
import { openDialog } from '#components/dialog'
import { capped } from '#components/tables/unroll'
import {
  type CapabilityResult,
  CAPABLE_FROM,
  type CapabilityValue,
  distanceTo,
  type DrillValue,
  limitHistogram,
  type SpecLimits,
  limitsOfResult,
  type ValueGroup,
  valueGroups,
} from '#chatluong/statistics/core/capability'
import { factoryFullName } from '#chatluong/frame/organisation'
import { latexSampleOf, labLots } from '#chatluong/samples/samples'
import { sourceName } from '#chatluong/samples/sources'
import { getActiveSpecs } from '#chatluong/verdicts/standards'
import { showDay, showMonth } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { capabilityValues, capabilityResults, lastRun } from './capability-analysis'
import { verticalLine } from './capability-charts'

/** So many lines are drawn; the groups count all. */
const MAX_SHOWN = 500

/**
 * Adds to a value what its sample says and how far it lies from the limits. The samples are read
 * when the dialog opens, not when the run was made, so a later change to a sample shows here while
 * the value stays that of the run.
 */
function joined(value: CapabilityValue, limits: SpecLimits): DrillValue {
  // SVR lots are looked up by their full key. For latex this stays undefined, which leaves the
  // suffix empty and the source as a dash.
  const svr = lastRun.of?.type === 'SVR' ? labLots().get(value.key) : undefined
  const sample = svr ?? latexSampleOf(value.lot)
  // A missing sample does not drop the value; it gets a dash or an empty text. The dashes for
  // grade and source are tested for in the table and in the grouping, so they have to change
  // together.
  return {
    ...value,
    ...distanceTo(limits, value.value),
    batchNM: `${sample?.batchNM ?? ''}${svr?.materialSuffix ?? ''}`,
    sampleGrade: sample?.grade || '—',
    sampleDate: sample?.sampleDate ?? '',
    factoryName: sample?.factory ? factoryFullName(sample.factory) : '',
    sourceName: svr?.materialSource ? sourceName(svr.materialSource) : '—',
  }
}

/** The worst first. */
const room = ({ violation, distance }: DrillValue) => (violation ? -distance : distance)

function line(value: DrillValue, at: number, sigma: number) {
  const { lot, batchNM, sampleGrade, sampleNo, distance, side, violation, sampleDate, date } = value
  // Near means less than one sigma from the limit. Violation is asked first below, since a value
  // just outside is close to the limit too. With sigma 2, a value 1.5 inside is yellow, one 3
  // inside is green, and one 0.5 outside is red.
  const near = distance < sigma
  const look = violation ? 'text-danger' : near ? 'text-warning-emphasis' : 'text-success'
  // A dash means that no grade is known and is not flagged. A grade other than that of the run can
  // turn up when the sample was changed after the analysis.
  const otherGrade = sampleGrade !== '—' && sampleGrade !== lastRun.of?.grade
  return html`<tr class=${violation ? 'table-danger' : near ? 'table-warning' : ''}>
    <td class="k-num">${at + 1}</td>
    <td><b>${lot}</b></td>
    <td>${batchNM}</td>
    <td>${otherGrade ? html`<b class="text-danger">${sampleGrade} ⚠</b>` : sampleGrade}</td>
    <td class="k-num">${sampleNo || '—'}</td>
    <td class="k-num ${violation ? 'text-danger' : ''}">${showNumber(value.value, 3)}</td>
    <td class="k-num ${look}">${showNumber(distance, 3)}</td>
    <td>${side}</td>
    <td>${showDay(sampleDate || date) || '—'}</td>
    <td>${value.factoryName}${value.sourceName === '—' ? '' : ` / ${value.sourceName}`}</td>
  </tr>`
}

/**
 * Expects the values with the worst first, because only the top of a long list is drawn: the rows
 * left out are then those with the most room to the limits.
 */
const values = (all: readonly DrillValue[], sigma: number) =>
  html`<div class="k-scroll border" style="max-height:45vh">
    <table class="table k-table">
      <thead>
        <tr>
          <th class="k-num">#</th>
          <th>Lô P.KN</th>
          <th>Lô NM</th>
          <th>Hạng</th>
          <th class="k-num">Mẫu</th>
          <th class="k-num">Giá trị</th>
          <th class="k-num">Cách giới hạn</th>
          <th>Phía</th>
          <th>Ngày SX</th>
          <th>Nhà máy / nguồn</th>
        </tr>
      </thead>
      <tbody>
        ${capped(all, MAX_SHOWN, 10, (value, at) => line(value, at, sigma), 'giá trị')}
      </tbody>
    </table>
  </div>`

/**
 * The heading of the first column is the last word of the caption, so 'Theo lô' gives 'lô'. The
 * split is at plain spaces only; the no-break space in the factory caption keeps its two words
 * together.
 */
function groupTable(caption: string, groups: readonly ValueGroup[]) {
  if (!groups.length) return nothing
  // Below 1 is red, from 1 up to CAPABLE_FROM is amber, and CAPABLE_FROM itself already counts as
  // green. A group with a null cpk never gets here; it shows a dash without colour.
  const look = (cpk: number) =>
    cpk < 1 ? 'text-danger' : cpk < CAPABLE_FROM ? 'text-warning-emphasis' : 'text-success'
  return html`<div class="col">
    <b>${caption}:</b>
    <div class="k-scroll border" style="max-height:16rem">
      <table class="table k-table">
        <thead>
          <tr>
            <th>${caption.split(' ').at(-1)}</th>
            <th class="k-num">n</th>
            <th class="k-num">X̄</th>
            <th class="k-num">σ</th>
            <th class="k-num">CPK local</th>
          </tr>
        </thead>
        <tbody>
          ${groups.map(
            ({ key, n, mean, sigma, cpk }) =>
              html`<tr>
                <td>${key}</td>
                <td class="k-num">${n}</td>
                <td class="k-num">${showNumber(mean, 3)}</td>
                <td class="k-num">${showNumber(sigma, 3)}</td>
                <td class="k-num ${cpk === null ? '' : look(cpk)}">${cpk === null ? '—' : showNumber(cpk, 2)}</td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>
  </div>`
}

const [RED, AMBER, GREEN, BLUE, VIOLET] = ['#dc2626', '#f59e0b', '#16a34a', '#2563eb', '#7c3aed']

/**
 * Takes all the values, not just the rows drawn in the table, so the bars and the count of values
 * agree.
 */
function histogramOf(
  all: readonly DrillValue[],
  limits: SpecLimits,
  target: number | undefined,
  { mean }: CapabilityResult,
): ChartConfig {
  const { low, width, counts } = limitHistogram(
    all.map(({ value }) => value),
    limits,
  )
  const { LSL, USL } = limits
  // Bars are named and judged by their middle: with low 10 and width 2 the first centre is 11 and
  // the second 13.
  const centres = counts.map((_, at) => low + (at + 0.5) * width)
  const colour = (centre: number) => {
    // The centre is judged as if it were a measured value, so a bar that a limit runs through
    // still has one colour, that of the side its middle lies on.
    const { distance, violation } = distanceTo(limits, centre)
    // Amber marks a bar whose centre is less than one bar width from the limit. With only a USL of
    // 20 and a width of 2, centre 17 is green, 19 is amber and 21 is red.
    return violation ? RED : distance < width ? AMBER : GREEN
  }
  // Gives a list of one line or none, so that spreading it below leaves out a limit, target or
  // mean that is not there. With low 10 and width 2 a value of 14 becomes place 2, which
  // verticalLine sets between the second and third bars.
  const mark = (value: number | null | undefined, color: string, text: (value: number) => string, more?: object) =>
    typeof value === 'number' ? [verticalLine((value - low) / width, color, text(value), more)] : []
  // Target and mean are dashed to tell them from the limits, which are solid.
  const dashed = { borderDash: [6, 4] }
  return {
    type: 'bar',
    data: {
      labels: centres.map((centre) => showNumber(centre, width < 0.01 ? 3 : 2)), // dirt differs in the third
      datasets: [
        {
          label: 'Tần suất',
          data: counts,
          backgroundColor: centres.map(colour),
          borderColor: '#6b7280',
          borderWidth: 1,
        },
      ],
    },
    options: {
      plugins: {
        legend: { display: false },
        annotation: {
          clip: false,
          annotations: [
            ...mark(LSL, RED, (value) => `LSL=${showNumber(value)}`),
            ...mark(USL, RED, (value) => `USL=${showNumber(value)}`, { label: { position: 'end' } }),
            ...mark(target, BLUE, (value) => `Target=${showNumber(value)}`, {
              ...dashed,
              label: { position: 'center' },
            }),
            ...mark(mean, VIOLET, (value) => `X̄=${showNumber(value, 2)}`, {
              ...dashed,
              label: { position: 'center', yAdjust: 20 },
            }),
          ],
        },
      } as object,
      scales: {
        x: { title: { display: true, text: 'Giá trị' } },
        y: { beginAtZero: true, title: { display: true, text: 'Số mẫu' }, ticks: { precision: 0 } },
      },
    },
  }
}

/** The one place of the page that has it under a name. */
const drawn = ({ target }: Event) => publish({ _cpkDrillHistInstance: chartOn(target as HTMLCanvasElement) })

export function openCpkDrillDown(indicator: string) {
  const result = capabilityResults.find((one) => one.indicator === indicator)
  // An indicator without a result, or a call before the first run, opens nothing.
  if (!result || !lastRun.of) return
  // The limits are taken from the result, not looked up again by grade, so the distances fit the
  // Cpk shown above them.
  const limits = limitsOfResult(result)
  const inOrder = (capabilityValues[indicator] ?? []).map((value) => joined(value, limits))
  // Sorts a copy, because sort reorders the array it is called on and the groups are built from
  // inOrder. Violations count as negative room: 3 outside, 0.5 outside and 2 inside become -3,
  // -0.5 and 2, in that order.
  const all = [...inOrder].sort((one, other) => room(one) - room(other))
  const { grade, from, to } = lastRun.of
  // Only ML has a target line; for other indicators, or a grade without a target, it is undefined
  // and mark draws nothing.
  const target = indicator === 'ML' ? (getActiveSpecs(grade).mooneyTarget ?? undefined) : undefined
  // Without a sigma the near band has no width, so values inside the limits are not shown as near.
  const sigma = result.sigma ?? 0
  const outside = all.filter(({ violation }) => violation).length
  // Numbers begin again each year.
  const oneYear = new Set(all.map(({ key }) => key.slice(0, 4))).size < 2
  // Each entry pairs a caption with the function that names a value's group. Lots go by their
  // short number only while all keys begin with the same year; otherwise the full key keeps two
  // lots with the same number from being merged into one row. An unknown source becomes an empty
  // key, as an unknown factory already is.
  const groups: [string, (value: DrillValue) => string][] = [
    ['Theo lô', ({ lot, key }) => (oneYear ? lot : key)],
    ['Theo tháng', ({ date }) => showMonth(date.slice(0, 7)).replace('Tháng ', '')],
    ['Theo nhà\u00A0máy', ({ factoryName }) => factoryName],
    ['Theo nguồn', (one) => (one.sourceName === '—' ? '' : one.sourceName)],
  ]
  // Tables and bars are worked out once, before the dialog opens, and the body only puts them in
  // place. Drawing it again repeats no calculation, and the dialog keeps its values even if
  // another analysis is run meanwhile.
  const tables = groups.map(([caption, keyOf]) => groupTable(caption, valueGroups(inOrder, keyOf, limits)))
  const bars = histogramOf(all, limits, target, result)
  openDialog({
    title: `🔍 ${result.label} — ${grade}, ${showDay(from)} đến ${showDay(to)}`,
    size: 'xl',
    leaveOutside: true,
    body: () =>
      html`<p>
          ${result.n} giá trị, <b class=${outside ? 'text-danger' : ''}>${outside} ngoài giới hạn</b>; Cpk
          <b>${showNumber(result.Cpk, 2)}</b>, μ ${showNumber(result.mean, 3)}, σ ${showNumber(sigma, 3)}
        </p>
        <div @chart-drawn=${drawn}>
          ${chart(bars, {
            id: 'cpkDrillHistChart',
            label: `Phân bố ${result.label} so với giới hạn`,
          })}
        </div>
        <div class="row row-cols-1 row-cols-lg-2 g-3 my-1">${tables}</div>
        ${values(all, sigma)}`,
  })
}

publish({ openCpkDrillDown })
