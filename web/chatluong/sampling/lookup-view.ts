// Which samples the plan asks for a lot of this size, and by which constants it passes.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import type { InspectionMode } from '#records/laboratory-plan'
import {
  AQL_LEVELS,
  codeLetter,
  fmtK,
  INSPECTION_LEVELS,
  type InspectionLevel,
  type PlanMethod,
  planLine,
} from '#chatluong/sampling/core/acceptability'
import { readAmount } from '#utils/numbers'

/**
 * Turns a lot size, an inspection level and an AQL into a code letter, and the letter into sample
 * numbers and constants. The three entries live in asked, which the inputs write and result reads
 * at each drawing. result finds the letter first; method then draws a table for each way of
 * judging, and line fills it with a row per inspection mode from planLine.
 */
const asked = { size: '', level: 'II' as InspectionLevel, aql: '1.00' }
const QUARTER = { look: 'col-6 col-md-3' }
const modes: readonly (readonly [InspectionMode, string])[] = [
  ['normal', 'Thường'],
  ['tight', 'Ngặt'],
  ['reduced', 'Giảm'],
]

/**
 * Both tables stand on the page together, so the prefix keeps their ids apart: sampN_tight beside
 * sampSigN_tight.
 */
const line = (method: PlanMethod, prefix: 'samp' | 'sampSig', letter: string) =>
  modes.map(([mode, label]) => {
    // The plan may have no n for a letter, AQL and mode; the cell then shows a dash.
    const { n, k } = planLine(method, letter, asked.aql, mode)
    return html`<tr>
      <td>${label}</td>
      <td class="k-num" id="${prefix}N_${mode}">${n ?? '—'}</td>
      <td class="k-num" id="${prefix}K_${mode}">${fmtK(k)}</td>
    </tr>`
  })

const method = (name: PlanMethod, prefix: 'samp' | 'sampSig', title: string, letter: string) =>
  html`<div class="col-12 col-md-6">
    <table class="table k-table">
      <thead>
        <tr>
          <th>${title}</th>
          <th class="k-num">Số mẫu n</th>
          <th class="k-num">Hằng số k</th>
        </tr>
      </thead>
      <tbody>
        ${line(name, prefix, letter)}
      </tbody>
    </table>
  </div>`

function result() {
  // Decimals are cut off, and text that cannot be read counts as 0, which gives no letter. The
  // message then depends on whether anything was typed: the permitted range, or the request to
  // enter a size.
  const letter = codeLetter(Math.trunc(readAmount(asked.size) ?? 0), asked.level) // "12.000" is no lot of 12
  if (!letter)
    return html`<p class="text-secondary mb-0">
      ${asked.size ? 'Cỡ lô từ 2 đến 150.000.' : 'Nhập cỡ lô để xem số mẫu cần lấy.'}
    </p>`
  return html`<div id="sampPlanResult">
    <p>Chữ mã: <b class="fs-4" id="sampCodeLetter">${letter}</b></p>
    <div class="row g-3">
      ${method('s', 'samp', 'Phương pháp "s"', letter)} ${method('sigma', 'sampSig', 'Phương pháp "σ"', letter)}
    </div>
    <p class="form-text mb-0">
      k tính từ số mẫu và AQL (lô đúng mức AQL được nhận 95 lần trong 100); trưởng phòng kiểm nghiệm xác nhận trước khi
      dùng.
    </p>
  </div>`
}

/**
 * An AQL keeps its point as a value, because planLine is asked with it, and gets a comma in the
 * label alone: 1.00 is listed as 1,00.
 */
export const lookupPanel = () =>
  html`<section class="card card-body">
    <div class="row g-2 mb-3">
      <div class="col-12 col-md-3">
        <label class="form-label" for="sampLotSize">Cỡ lô (số bành)</label>
        <input
          class="form-control text-end"
          id="sampLotSize"
          inputmode="numeric"
          autocomplete="off"
          .value=${asked.size}
          @input=${({ target }: Event) => {
            asked.size = (target as HTMLInputElement).value
            redraw()
          }}
        />
      </div>
      ${selectField('sampInspLevel', 'Bậc kiểm tra', choices(INSPECTION_LEVELS, asked.level), (value) => (asked.level = value as InspectionLevel), QUARTER)}
      ${selectField(
        'sampAQL',
        'AQL (%)',
        choices(
          AQL_LEVELS.map((aql) => ({ value: aql, label: aql.replace('.', ',') })),
          asked.aql,
        ),
        (value) => (asked.aql = value),
        QUARTER,
      )}
    </div>
    ${result()}
  </section>`
