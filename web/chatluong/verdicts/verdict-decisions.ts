// The screen on which administrators tick how each indicator is judged, with allowable widths and uncertainties.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { busyButton } from '#components/busy-button'
import { showConfirm } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import {
  type AllowableRange,
  type DecisionRow,
  type Standard,
  UNCERTAINTY_FIELDS,
  type Uncertainty,
} from '#records/laboratory-standards'
import {
  describeRules,
  judgedIndicators,
  judgedLabels,
  rangeFields,
  rangeGrades,
  ruleIds,
  ruleTexts,
  standardLabels,
} from '#chatluong/verdicts/core/standards-rules'
import {
  allowableWidths,
  defaultDecisions,
  getAllowableRange,
  getDecisionRules,
  saveDecisions,
  saveUncertainty,
  uncertaintyNow,
} from './decision-rules'
import { mayBeJudgedAnew } from './judged-anew'
import { activeStandard } from './standards'

/**
 * `range` has two shapes: a single set of parameters under TCVN3769, and one set per grade under
 * the other standard. `standard` tells which one applies, so the casts below depend on it.
 */
interface Draft {
  standard: Standard
  rules: DecisionRow[]
  range: Record<string, AllowableRange> | AllowableRange
}
/**
 * Kept outside the views so that edits outlive a redraw. Checkboxes and width fields write
 * straight into it.
 */
let draft: Draft | undefined
/**
 * Holds only the uncertainty fields somebody has touched. Null is a field that was emptied, which
 * is not the same as a missing key.
 */
let typed: Partial<Record<string, number | null>> = {}

/**
 * Without the copy, ticking a box would change the rules in force before anybody saved them.
 */
const copy = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value

/** What is stored, under the standard in force. */
export function openDecisions() {
  const standard = activeStandard()
  draft = {
    standard,
    rules: copy([...getDecisionRules(standard)]),
    range: copy(standard === 'TCVN3769' ? getAllowableRange('') : allowableWidths()),
  }
  // Building the draft anew also forgets the uncertainties typed so far.
  typed = {}
}
const now = () => {
  // Views and handlers reach the draft through here. If the standard in force has changed since,
  // the draft belongs to other rules and is replaced by the stored ones, with its unsaved edits.
  if (draft?.standard !== activeStandard()) openDecisions()
  return draft!
}

/**
 * Tidies the draft, asks whether lots may be judged anew by it, stores it and then reads the
 * stored rules back into the fields.
 */
async function save() {
  const { standard, rules, range } = now()
  // Filtering the standard's own list puts the ids in its order, whatever the order of ticking,
  // and drops ids that the standard doesn't have. Ticking the second rule and then the first
  // stores first, second.
  const ticked = rules.map((row) => ({ ...row, rules: ruleIds[standard].filter((id) => row.rules.includes(id)) }))
  // Empty parameters of TCVN3769 become 0.5 and 10, the same numbers the fields show; a typed 0 is
  // kept. Under the other standard each grade gets all the fields, with null for an empty one.
  const clean =
    standard === 'TCVN3769'
      ? {
          bhFixedMax: (range as AllowableRange).bhFixedMax ?? 0.5,
          priMeanMargin: (range as AllowableRange).priMeanMargin ?? 10,
        }
      : Object.fromEntries(
          rangeGrades.map((grade) => {
            const own = (range as Record<string, AllowableRange>)[grade] ?? {}
            return [grade, Object.fromEntries(rangeFields.map((field) => [field, own[field] ?? null]))]
          }),
        )
  // Hides the two shapes from the check that follows: under TCVN3769 each grade gets the same
  // parameters.
  const rangeOf = (grade: string): AllowableRange =>
    standard === 'TCVN3769' ? (clean as AllowableRange) : ((clean as Record<string, AllowableRange>)[grade] ?? {})
  // Without consent nothing is stored and the draft keeps its edits.
  if (!(await mayBeJudgedAnew(standard, { rules: ticked, rangeOf }))) return
  // What is stored fills the fields anew: nobody types into them meanwhile.
  await withProgress('Đang lưu…', () => saveDecisions(standard, ticked, clean))
  openDecisions()
}

async function reset() {
  const { standard } = now()
  const label = standardLabels[standard]
  if (!(await showConfirm(`Khôi phục quy tắc ra quyết định về mặc định ${label}?`))) return
  // Only the draft is replaced. The stored rules stay in force until they are saved, as the
  // message says.
  draft = { standard, ...defaultDecisions(standard) }
  showToast(`Đã khôi phục mặc định ${label}! Bấm Lưu để áp dụng.`, 'success')
  redraw()
}

/**
 * A missing number is shown as an empty box, while 0 stays 0.
 */
const field = (label: string, value: number | null | undefined, change: (value: number | null) => void) =>
  html`<div style="width:5.5rem">${numberField({ label, value: value ?? '', change })}</div>`

const widthLabels = {
  NITO: 'Nitơ (%)',
  BH: 'Bay hơi (%)',
  P0: 'P₀',
  PRI: 'PRI',
  MAU: 'Màu',
  priMeanMargin: 'PRI X̄ margin (8.1.3)',
}

function ranges() {
  const { standard, range } = now()
  if (standard === 'TCVN3769') {
    // This is the draft's own object, so the handlers below change the draft. The 0.5 and 10 stand
    // only in the fields until something is typed; `save` fills in the same numbers.
    const own = range as AllowableRange
    return html`<h3 class="h6 mt-3">Tham số A.1.3 - BH giới hạn cố định + PRI X̄ margin</h3>
      <table class="table k-table k-edit k-stack k-fields">
        <thead>
          <tr>
            <th>Tham số</th>
            <th>Giá trị</th>
            <th>Mô tả</th>
          </tr>
        </thead>
        <tbody>
          <tr>
            <td>BH giới hạn cố định (%)</td>
            <td>${field('BH giới hạn cố định', own.bhFixedMax ?? 0.5, (value) => (own.bhFixedMax = value))}</td>
            <td>A.1.3: BH riêng lẻ ≤ giá trị này (mọi hạng)</td>
          </tr>
          <tr>
            <td>PRI X̄ margin</td>
            <td>${field('PRI X̄ margin', own.priMeanMargin ?? 10, (value) => (own.priMeanMargin = value))}</td>
            <td>A.1.3: X̄ PRI ≥ giới hạn + margin</td>
          </tr>
        </tbody>
      </table>`
  }
  // The handlers replace a grade's entry with a copy holding the new width, which also creates the
  // entry for a grade that had none and keeps its other widths.
  const own = range as Record<string, AllowableRange>
  return html`<h3 class="h6 mt-3">Bảng 3 - Độ rộng cho phép (R = Xmax - Xmin)</h3>
    <div class="k-scroll">
      <table class="table k-table k-edit k-stack k-fields">
        <thead>
          <tr>
            <th>Chỉ tiêu</th>
            ${rangeGrades.map((grade) => html`<th>${grade.replace('SVR ', '')}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${rangeFields.map(
            (key) =>
              html`<tr>
                <td>${widthLabels[key]}</td>
                ${rangeGrades.map(
                  (grade) =>
                    html`<td data-label=${grade.replace('SVR ', '')}>
                      ${field(`${widthLabels[key]} ${grade}`, own[grade]?.[key], (value) => {
                        own[grade] = { ...own[grade], [key]: value }
                      })}
                    </td>`,
                )}
              </tr>`,
          )}
        </tbody>
      </table>
    </div>`
}

/**
 * Ticking changes the row without a redraw from the handler, so the template's last value can
 * differ from the real checkbox. `live` compares with the checkbox itself; without it, going back
 * to the defaults could leave a box as the user had set it.
 */
export function decisionsView() {
  const { standard, rules } = now()
  const ids = ruleIds[standard]
  const national = standard === 'TCVN3769'
  return html`<details class="card card-body mb-2">
    <summary>
      <b>Quy Tắc Ra Quyết Định (${standardLabels[standard]} - ${national ? 'Phụ lục A' : 'Mục 8'})</b>
    </summary>
    <p class="mt-2">${ids.map((id, at) => html`${at ? ' | ' : ''}<b>${id}</b> ${ruleTexts[id]}`)}</p>
    <h3 class="h6">${national ? 'Bảng A.1' : 'Bảng 4'} - Đánh giá kết quả (chọn quy tắc áp dụng)</h3>
    <div class="k-scroll">
      <table class="table k-table k-stack" id="decisionRules">
        <thead>
          <tr>
            <th>Chỉ tiêu</th>
            ${ids.map((id) => html`<th>${id}</th>`)}
            <th>Mô tả</th>
          </tr>
        </thead>
        <tbody>
          ${rules.map(
            (row) =>
              html`<tr>
                <td>${row.label}</td>
                ${ids.map(
                  (id) =>
                    html`<td data-label=${id}>
                      <input
                        class="form-check-input"
                        type="checkbox"
                        aria-label="${row.label} ${id}"
                        .checked=${live(row.rules.includes(id))}
                        @change=${(event: Event) => {
                          const on = (event.target as HTMLInputElement).checked
                          row.rules = on ? [...row.rules, id] : row.rules.filter((one) => one !== id)
                        }}
                      />
                    </td>`,
                )}
                <td class="k-wrap">${describeRules(row)}</td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>
    ${ranges()}
    <div class="k-bar mt-2">
      <button type="button" class="btn btn-outline-secondary" @click=${reset}>Khôi phục mặc định</button>
      <span class="k-push">${busyButton('💾 Lưu quy tắc', save)}</span>
    </div>
  </details>`
}

/**
 * A touched field wins over the stored number. With 0.5 stored, typing 0.3 saves 0.3, emptying the
 * field saves 0 and leaving it alone saves 0.5; `key in typed` tells the last two apart. The typed
 * values are forgotten only after saving has succeeded, so a failure keeps them.
 */
export const uncertaintyView = () =>
  html`<details class="card card-body mb-2">
    <summary><b>Độ không đảm bảo đo (U)</b></summary>
    <div class="row g-2 mt-1">
      ${judgedIndicators.map(
        (key) =>
          html`<div class="col-6 col-md-3">
            <label class="form-label" for="uncertainty-${key}">${judgedLabels[key]}</label>
            ${numberField({
              id: `uncertainty-${key}`,
              value: typed[key] ?? uncertaintyNow()[key] ?? 0,
              change: (value) => (typed[key] = value),
              ...bounds(UNCERTAINTY_FIELDS, key),
            })}
          </div>`,
      )}
    </div>
    <div class="k-bar mt-2">
      <span class="k-push">
        ${busyButton('💾 Lưu U', async () => {
          const values = judgedIndicators.map((key) => [
            key,
            key in typed ? (typed[key] ?? 0) : (uncertaintyNow()[key] ?? 0),
          ])
          await withProgress('Đang lưu…', () => saveUncertainty(Object.fromEntries(values) as Uncertainty))
          typed = {}
        })}
      </span>
    </div>
  </details>`
