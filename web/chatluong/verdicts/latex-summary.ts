// The summary of a day's latex: the results of each lot against the limits of its grade, and the verdict.
import { html } from 'lit-html'
import type { LatexSpec } from '#records/laboratory-standards'
import { hasValue } from '#chatluong/terms/core/indicators'
import {
  latexLacks,
  type LatexLot,
  latexLots,
  type LatexValue,
  type LatexVerdict,
  latexVerdict,
} from '#chatluong/sheets/core/latex'
import { latexDay, latexView, latexSheetState, samplesOfDay } from '#chatluong/sheets/sheet-latex'
import { unsavedNote } from '#chatluong/sheets/unsaved-note'
import { getLatexSpecs } from './standards'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'

/**
 * `value` names the result to read from a lot and `limit` the field of the grade's specs it is
 * held against. A column without `limit`, such as VFA, is shown as a plain figure and takes no
 * part in the colouring.
 */
interface Column {
  value: LatexValue
  label: string
  decimals: number
  limit?: keyof LatexSpec
}
/**
 * The order here is the order of both the headings and the cells. The row for an empty table spans
 * a fixed 10 columns: these seven plus lot, grade and verdict, so adding or removing an entry
 * means changing that number too.
 */
const columns: readonly Column[] = [
  { value: 'tsc', label: 'TSC', decimals: 3, limit: 'tscMin' },
  { value: 'drc', label: 'DRC', decimals: 3, limit: 'drcMin' },
  { value: 'nh3', label: 'NH₃', decimals: 3, limit: 'alkalinityMin' },
  { value: 'vfa', label: 'VFA', decimals: 3 },
  { value: 'koh', label: 'KOH', decimals: 3, limit: 'kohMax' },
  { value: 'mst', label: 'MST', decimals: 0, limit: 'mstMin' },
  { value: 'viscosity', label: 'Độ nhớt', decimals: 1 },
]

function cell(lot: LatexLot, { value, label, decimals, limit }: Column) {
  const found = lot[value]
  // Only `undefined` counts as not measured. A result of 0 goes on and is compared like any other
  // number.
  if (found === undefined) return html`<td class="k-num k-off">-</td>`
  const text = showNumber(found, decimals)
  // Stays undefined for a column without `limit`, and also when the grade sets no number. Both
  // leave through the next line uncoloured; bold there tells that the indicator has a limit in
  // principle.
  const bound = limit && getLatexSpecs(lot.grade)[limit]
  if (!hasValue(bound)) return html`<td class="k-num" data-label=${label}>${limit ? html`<b>${text}</b>` : text}</td>`
  // KOH is the one upper limit, the others are lower ones. A result equal to its limit is kept:
  // with `mstMin` at 650, 650 passes and 649 does not. The number itself is compared, not the text
  // rounded for display.
  const kept = limit === 'kohMax' ? found <= bound! : found >= bound!
  return html`<td class=${kept ? 'k-num param-ok text-success' : 'k-num param-warning text-danger'} data-label=${label}>
    <b>${text}</b>
  </td>`
}

/**
 * Leaving out `pending` makes the type demand a text for each final verdict, while the pending one
 * is built per lot because it names what is lacking.
 */
const verdicts: Record<Exclude<LatexVerdict, 'pending'>, unknown> = {
  passed: html`<b class="text-success">ĐẠT</b>`,
  failed: html`<b class="text-danger">KHÔNG ĐẠT</b>`,
}

/**
 * The same specs go to the verdict and to the list of what is lacking, so the two can't speak of
 * different limits.
 */
function verdict(lot: LatexLot) {
  const specs = getLatexSpecs(lot.grade)
  const found = latexVerdict(lot, specs)
  if (found !== 'pending') return verdicts[found]
  return html`<span class="text-secondary"
    >Chờ KN <small class="d-block">(thiếu ${latexLacks(lot, specs)})</small></span
  >`
}

/** Lots with their results, marked by the limits of their grade. `none` stands in the place of the rows. */
export const latexTable = (lots: readonly LatexLot[], none: unknown = '') =>
  html`<div class="card k-scroll">
    <table class="table table-hover k-table k-stack k-led">
      <thead>
        <tr>
          <th>Lô</th>
          <th>Loại</th>
          ${columns.map(({ label }) => html`<th class="k-num">${label}</th>`)}
          <th>Kết Quả</th>
        </tr>
      </thead>
      <tbody>
        ${
          lots.length
            ? lots.map(
                (lot) =>
                  html`<tr>
                    <td><b>${lot.lot}</b></td>
                    <td>${lot.grade}</td>
                    ${columns.map((column) => cell(lot, column))}
                    <td class="k-lead">${verdict(lot)}</td>
                  </tr>`,
              )
            : html`<tr>
                <td colspan="10" class="k-wrap py-4 text-center">${none}</td>
              </tr>`
        }
      </tbody>
    </table>
  </div>`

export function renderLatexSummary() {
  const samples = new Set(samplesOfDay().map(({ batchPKN }) => batchPKN))
  // The keys of the sheet state are the indicators; `latexLots` wants them beside the rows to
  // gather one lot from several sheets.
  const sheets = Object.entries(latexSheetState).map(([indicator, { rows }]) => ({ indicator, rows }))
  // A sheet may also carry lots of other days, so only those with a sample on the chosen day stay.
  const lots = [...latexLots(sheets).values()]
    .filter(({ lot }) => samples.has(lot))
    .sort((one, other) => (one.lot < other.lot ? -1 : 1))
  // These lots keep their rows in the table; the warning above it names them.
  const practised = lots.filter(({ generated }) => generated).map(({ lot }) => lot)
  const kind = latexView.by === 'sampleDate' ? 'ngày sản xuất' : 'ngày soạn mẫu'
  return html`${unsavedNote(latexDay)}${
    practised.length
      ? html`<p class="alert alert-warning">Số liệu tập luyện không được tính: lô ${practised.join(', ')}.</p>`
      : ''
  }
  ${latexTable(
    lots,
    `⚠ Không có lô latex nào có ${kind} ${showDay(latexView.date)}. Đổi ngày hoặc loại ngày ở ô lọc phía trên.`,
  )}`
}
