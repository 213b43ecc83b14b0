// The summary of a day's lots: what the standards judge, and the verdict on each.
import { html, nothing } from 'lit-html'
import { show, skeleton } from '#components/screens'
import type { JudgedIndicator } from '#records/laboratory-standards'
import type { TestRow } from '#records/laboratory-sheets'
import { boundsOf, resultDecimals, statistics, type SvrLot, valuesOf } from '#chatluong/verdicts/core/evaluate'
import { lotResults } from '#chatluong/verdicts/core/lot-results'
import { judgedLabels, standardLabels } from '#chatluong/verdicts/core/standards-rules'
import { labLots } from '#chatluong/samples/samples'
import { bookFollows } from '#chatluong/sheets/early-day'
import { svrDay, sampleOfRow as sampleOfDay, SUMMARY, svrView, svrSheetState } from '#chatluong/sheets/svr'
import { unsavedNote } from '#chatluong/sheets/unsaved-note'
import { me } from '#utils/me'
import { activeStandard, getActiveSpecs } from './standards'
import { lotStatus, lacksLimits, neededResults, NO_LIMITS } from './verdict'
import { showRecommendation } from './verdict-recommendation'
import { standardSelect } from './verdict-tables'
import { syncSummaryToTracking } from '#chatluong/sampling/sampling-records'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { showNumber } from '#utils/numbers'

/** In the order of the lines. */
export const summaryLots: SvrLot[] = []

/**
 * Refills summaryLots in place from the sheets of the open day. The array must stay the same
 * object, because it is also published as _summaryLots and read by showGradeRecommendation.
 */
function collect() {
  summaryLots.length = 0
  const { date } = svrDay
  // The sample that the open day gives for the row goes first; the lot register is asked only when
  // there is none.
  const sampleOf = (row: TestRow) => sampleOfDay(row) ?? labLots().ofRow(date, row.lot)
  const found = lotResults({
    rows: (indicator) => svrSheetState[indicator]?.rows ?? [],
    sampleOf,
    // The key is the year of the sample and the lot number: a sampleDate of '2024-12-30' with lot
    // '15' gives '2024/15'. prepDate stands in for an empty sampleDate. Without a sample the
    // register derives the key from the test date.
    keyOf: (row) => {
      const sample = sampleOf(row)
      return sample
        ? `${(sample.sampleDate || sample.prepDate || '').slice(0, 4)}/${row.lot}`
        : labLots().keyOfRow(date, row.lot)
    },
    needed: neededResults,
  })
  // Only an empty grade is filled from the register; one that came with the results is kept. A lot
  // unknown there ends up with an empty string.
  for (const lot of found) lot.grade ||= labLots().get(lot.key ?? '')?.grade ?? ''
  // Sorted as numbers, so lot '9' comes before '10'. A lot that does not start with a digit counts
  // as 0 and comes to the front. The places in this order are what the buttons of the table hand
  // over.
  summaryLots.push(...found.sort((one, other) => (parseInt(one.lot, 10) || 0) - (parseInt(other.lot, 10) || 0)))
}

/**
 * Text shown beside the name of the standard; changing it here changes no verdict.
 */
const rules = {
  TCCS112: '8.1.1 Riêng lẻ | 8.1.2 X̄+3SD | 8.1.3 PRI X̄ margin | 8.1.4 R range',
  TCVN3769: 'A.1.1 Riêng lẻ | A.1.2 X̄+3SD | A.1.3 BH≤0,5% & PRI X̄≥spec+10',
}

// ---- the table

type Figure = 'mean' | 'sd3' | 'upper' | 'max' | 'min'
const titles: Record<Figure, string> = { mean: 'X̄', sd3: '3SD', upper: 'X̄+3SD', max: 'Xmax', min: 'Xmin' }
/** What is shown of each indicator; an exclamation mark: against its limit, in bold. */
const shown: readonly (readonly [JudgedIndicator, readonly string[]])[] = [
  ['CB', ['mean', 'sd3', 'upper!']],
  ['TRO', ['mean', 'sd3', 'upper!']],
  ['BH', ['mean', 'max!']],
  ['NITO', ['mean', 'max!']],
  ['P0', ['min!', 'mean', 'max']],
  ['PRI', ['min!', 'mean', 'max']],
  ['MAU', ['min', 'mean', 'max!']],
  ['ML', ['min!', 'mean', 'max!']],
]

/**
 * Gives one cell for each figure in the entry of shown, so that the row stays in line with the two
 * header rows, which are built from the same entries.
 */
function cells(lot: SvrLot, [key, figures]: (typeof shown)[number]) {
  const found = statistics(valuesOf(lot, key), resultDecimals[key])
  const bounds = boundsOf(getActiveSpecs(lot.grade), key)
  return figures.map((name) => {
    // The mark is no part of the figure's name: 'upper!' reads found.upper and is judged, while
    // 'upper' would only be displayed.
    const figure = name.replace('!', '') as Figure
    // Without statistics each figure still gets a cell with a dash, otherwise the later columns
    // would move to the left.
    if (!found) return html`<td class="k-num k-off">-</td>`
    const value = found[figure]
    // A marked figure is coloured only if the grade has bounds for this indicator; without them it
    // is still bold, but neither green nor red.
    const judgedHere = name.endsWith('!') && bounds
    // Only 'min' is held against the lower bound, the other figures against the upper one. A value
    // equal to its limit passes, and a missing limit becomes infinite and so passes too. With
    // bounds 55 to 65, a min of 58 is kept and a max of 66 is not.
    const kept = figure === 'min' ? value >= (bounds?.min ?? -Infinity) : value <= (bounds?.max ?? Infinity)
    const look = judgedHere ? (kept ? 'k-num param-ok text-success' : 'k-num param-warning text-danger') : 'k-num'
    // A phone shows what is held against a limit.
    return html`<td
      class="${look} ${name.endsWith('!') ? '' : 'k-off'}"
      data-label="${judgedLabels[key]} ${titles[figure]}"
    >
      ${name.endsWith('!') ? html`<b>${showNumber(value, resultDecimals[key])}</b>` : showNumber(value, resultDecimals[key])}
    </td>`
  })
}

/**
 * Here at is the place of the lot in summaryLots, not its number. The button passes it on, so the
 * rows have to be drawn in the order of that list.
 */
function verdict(lot: SvrLot, at: number) {
  const status = lotStatus(lot)
  // A pending lot has one of two reasons: its grade has no limits to judge by, or results are
  // still awaited.
  if (status === 'pending') return html`<span class="text-secondary">${lacksLimits(lot) ? NO_LIMITS : 'Chờ KN'}</span>`
  if (status === 'A') return html`<b class="text-success">${lot.grade} (A)</b>`
  if (status === 'B') return html`<b class="text-warning-emphasis">${lot.grade} (B)</b>`
  // Only 'RH' gets this far, the other three statuses having returned above. A lot with 'B' gets
  // no button here, though showRecommendation would accept it.
  return html`<b class="text-danger">Rớt hạng</b> ${html`<button
      type="button"
      class="btn btn-link p-0"
      title="Xem đề xuất chuyển hạng"
      aria-label="Xem đề xuất chuyển hạng lô ${lot.lot}"
      @click=${() => showGradeRecommendation(at)}
    >
      💡
    </button>`}`
}

/**
 * While the day loads or the book follows, only the skeleton is drawn and summaryLots keeps what
 * it held. Otherwise collect must run before anything below reads the list, so every drawing
 * judges by the current sheets and standard.
 */
function view() {
  if (svrDay.loading || bookFollows('SVR')) return skeleton('Đang tải dữ liệu...')
  collect()
  const standard = activeStandard()
  if (!summaryLots.length)
    return html`<p class="text-secondary">
      ⚠ Chưa có lô SVR nào có kết quả trong các phiếu đang mở. Chọn ngày khác ở ô ngày phía trên.
    </p>`
  // Lots flagged as generated are named in a warning above the table; the warning is left out when
  // there are none.
  const practised = summaryLots.filter(({ generated }) => generated).map(({ lot }) => lot)
  return html`<p id="summaryStandardInfo">
      ${me.isAdmin ? standardSelect('summaryStandardSelect') : html`<b>${standardLabels[standard]}</b>`}
      <span class="text-secondary">${rules[standard]}</span>
    </p>
    ${unsavedNote(svrDay)}
    ${
      practised.length
        ? html`<p class="alert alert-warning">
            Số liệu tập luyện không được tính: lô ${practised.join(', ')}. Nhập số đo thật để có kết quả.
          </p>`
        : nothing
    }
    <div class="card k-scroll">
      <table class="table table-hover k-table k-tight k-stack k-led" id="svrSummaryTable">
        <thead>
          <tr>
            <th rowspan="2">P.KN</th>
            <th rowspan="2">Lô NM</th>
            <th rowspan="2">Hạng</th>
            ${shown.map(([key, figures]) => html`<th colspan=${figures.length} class="text-center">${judgedLabels[key]}</th>`)}
            <th rowspan="2" class="k-end">Kết quả</th>
          </tr>
          <tr>
            ${shown.flatMap(([, figures]) =>
              figures.map((name) => html`<th class="k-num">${titles[name.replace('!', '') as Figure]}</th>`),
            )}
          </tr>
        </thead>
        <tbody>
          ${summaryLots.map(
            (lot, at) =>
              html`<tr>
                <td><b>${lot.lot}</b></td>
                <td data-label="Lô NM">${lot.nm}</td>
                <td>${lot.grade}</td>
                ${shown.map((one) => cells(lot, one))}
                <td class="text-nowrap k-end k-lead">${verdict(lot, at)}</td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>`
}

/**
 * The sync to tracking is held back while the book follows, a state in which view does not collect
 * the lots either.
 */
function renderSVRSummary() {
  show('svrSummary', view)
  if (!bookFollows('SVR')) syncSummaryToTracking()
}
// A change of day redraws the summary only if its tab is the open one; 'openSummary' draws it in
// any case.
onChanged('openDay', () => svrView.tab === SUMMARY && renderSVRSummary())
onChanged('openSummary', renderSVRSummary)

/** By the place of the lot in the list shown. */
function showGradeRecommendation(at: number, _origin = 'summary') {
  // A place outside the current list finds no lot, and nothing opens.
  const lot = summaryLots[at]
  if (lot) showRecommendation(lot)
}

publish({ renderSVRSummary, _summaryLots: summaryLots, showGradeRecommendation })
declare module '#utils/modules' {
  interface Modules {
    _summaryLots: typeof summaryLots
  }
}
