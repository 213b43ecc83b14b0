// Assisted filling: readings for practice on the sheet in front. Their rows are marked, and never count until each reading
// has been measured.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { type Dialog, openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import type { SvrIndicator } from '#records/laboratory-samples'
import { SVR_INDICATORS } from '#chatluong/terms/core/indicators'
import {
  AI_FILL_DEFAULTS,
  type Band,
  type Bands,
  bandsFor,
  fillForPractice,
  gaussianRandom,
  getAIFillableFields,
  type Grade,
  openingBand,
  randomTime,
} from '#chatluong/sheets/core/practice'
import { getAllowableRange } from '#chatluong/verdicts/decision-rules'
import { getActiveSpecs, gradeTable } from '#chatluong/verdicts/standards'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { readNumber } from '#utils/numbers'
import { svrDay, svrGrid, isSvrLocked, isPublishedRow, openSvrIndicator, svrView } from './svr'

const gradeNow = (name: string): Grade => ({ name, spec: getActiveSpecs(name), range: getAllowableRange(name) })

/** The grade of most rows, where it has limits. */
function usualGrade(indicator: SvrIndicator) {
  // Rows without a grade are counted under the empty name, which wins only if the table lists it.
  const counts = new Map<string, number>()
  for (const { grade = '' } of svrDay.sheets[indicator]!.rows) counts.set(grade, (counts.get(grade) ?? 0) + 1)
  const known = Object.keys(gradeTable())
  // Only grades from the table compete. With rows A, B, B and three of a grade without limits the
  // answer is B. A tie keeps the one listed first, no match at all gives the first of the table,
  // and an empty table gives ''.
  return known.reduce((best, one) => ((counts.get(one) ?? 0) > (counts.get(best) ?? 0) ? one : best), known[0] ?? '')
}

interface Line {
  /**
   * The same key finds the line's band and its typed texts, so every line needs an entry in both.
   */
  key: string
  /** Of its two fields. */
  id?: string
  label: string
  step: string
  note?: string
  hint?: string
}

/** The dialog's lines, and the bands with which they begin. */
function linesOf(indicator: SvrIndicator, grade: Grade) {
  const { readings, _rangeInputs = [], _targetResult, _extraDiff } = AI_FILL_DEFAULTS[indicator]
  const lines: Line[] = []
  const bands: Record<string, Band> = {}
  // These bands depend on the grade; the ones added below come from fixed defaults.
  for (const one of _rangeInputs) {
    const { band, note } = openingBand(one, grade)
    lines.push({ ...one, id: `range_${one.key}`, note })
    bands[one.key] = band
  }
  for (const one of [_targetResult, _extraDiff]) {
    // An indicator may lack either of the two, and then gets no line for it.
    if (!one) continue
    // Only the first underscore is dropped, and only from the id of the fields. The key keeps it,
    // because the bands are looked up by it.
    lines.push({ ...one, id: one.key.replace('_', '') })
    bands[one.key] = [one.defaultMin, one.defaultMax]
  }
  for (const { field, label, step = 0.01 } of getAIFillableFields(indicator)) {
    // A field without a default band gets no line, so no number is asked for that could not be
    // opened with one.
    if (!readings[field]) continue
    lines.push({ key: field, label, step: String(step) })
    bands[field] = readings[field]
  }
  return { lines, bands }
}

/** What is open: the bands as people typed them. */
let open: { indicator: SvrIndicator; grade: string; lines: Line[]; typed: Record<string, [string, string]> } | undefined

/**
 * Turns numbers into the text that the fields show: [0.5, 1.25] becomes ['0,5', '1,25'].
 * `bandsTyped` is the way back.
 */
const shown = (bands: Bands) =>
  Object.fromEntries(
    Object.entries(bands).map(([key, band]) => [
      key,
      band!.map((end) => String(end).replace('.', ',')) as [string, string],
    ]),
  )

/** Undefined where a field is no number, or the first is above the second. */
function bandsTyped(): Bands | undefined {
  const bands: Record<string, Band> = {}
  for (const [key, ends] of Object.entries(open!.typed)) {
    const [min, max] = ends.map(readNumber)
    // One bad line makes the whole answer undefined, so nothing is ever filled from half of the
    // bands. Equal ends pass: 5 to 5 is a band of one value.
    if (min === null || max === null || min === undefined || max === undefined || min > max) return undefined
    bands[key] = [min, max]
  }
  return bands
}

function onAIFillGradeChange(name: string) {
  // Can be called from outside the dialog, when nothing is open.
  if (!open) return
  open.grade = name
  const fallback = linesOf(open.indicator, gradeNow(name)).bands
  // Bands that can be read are handed on to be fitted to the new grade. If any line is unreadable,
  // the opening bands of that grade take the place of the whole set.
  open.typed = shown(bandsFor(open.indicator, gradeNow(name), bandsTyped() ?? fallback))
  redraw()
}

function executeAIFill(dialog?: Dialog): boolean {
  if (!open) return false
  // Asked again although the dialog opened under the same conditions: the right or the lock may
  // have changed since, and this function is also published.
  if (!me.may('laboratory.canAIFill') || isSvrLocked()) {
    showToast('⛔ Bạn không có quyền điền tự động CT này', 'error')
    return false
  }
  const bands = bandsTyped()
  if (!bands) {
    // The problem is shown in the dialog if there is one; without one the caller only gets false.
    if (dialog) dialog.problem = '✕ Mỗi khoảng cần hai số, số nhỏ trước'
    return false
  }
  const { indicator, grade } = open
  // With no lot chosen every row of the sheet is a candidate. The lot is compared as text, since
  // the view holds it as text. Published rows are kept out here, before the filling sees them.
  const rows = svrDay.sheets[indicator]!.rows.filter(
    (row) => (svrView.lot === null || String(row.lot) === svrView.lot) && !isPublishedRow(row),
  )
  const count = fillForPractice(indicator, rows, bands, gradeNow(grade))
  // The readings were put into the rows behind the grid's back, so the grid is told to take them
  // up.
  svrGrid.renew()
  if (count) showToast(`Đã điền số liệu tập luyện cho ${count} mẫu. Chúng không được tính vào kết quả.`, 'info')
  else showToast('Mọi mẫu đã có số đo: không có dòng trống để điền.', 'info')
  // True also when no row was empty: the request was carried out, and the message has said that
  // nothing changed.
  return true
}

/**
 * Keeps the raw text and not a number, so a half-typed "0," survives a redraw. It is read as a
 * number only in `bandsTyped`.
 */
const field = ({ key, id = key, label, step }: Line, end: 0 | 1) =>
  html`<input
    class="form-control form-control-sm spreadsheet-input text-end"
    inputmode="decimal"
    autocomplete="off"
    id="aiFill_${id}_${end ? 'max' : 'min'}"
    data-step=${step}
    aria-label="${label}, ${end ? 'lớn nhất' : 'nhỏ nhất'}"
    .value=${open!.typed[key]![end]}
    @input=${({ target }: Event) => (open!.typed[key]![end] = (target as HTMLInputElement).value)}
  />`

const line = (one: Line) =>
  html`<tr>
    <td class="k-wrap">
      ${one.label} ${one.note ? html`<small class="text-secondary">${one.note}</small>` : nothing}
      ${one.hint ? html`<div class="form-text">${one.hint}</div>` : nothing}
    </td>
    <td style="width:8rem" data-label="Từ">${field(one, 0)}</td>
    <td style="width:8rem" data-label="Đến">${field(one, 1)}</td>
  </tr>`

function openAIFillModal() {
  const indicator = openSvrIndicator()
  if (!indicator || !me.may('laboratory.canAIFill') || isSvrLocked()) return
  const grade = usualGrade(indicator)
  const { lines, bands } = linesOf(indicator, gradeNow(grade))
  // Has to be set before the dialog opens, because its body and each field read from it.
  open = { indicator, grade, lines, typed: shown(bands) }
  openDialog({
    title: `✨ Điền số liệu tập luyện — ${SVR_INDICATORS[indicator].label}`,
    guard: false,
    // Gives undefined once `open` is cleared, so a drawing after closing does not reach for lines
    // that are gone.
    body: () =>
      open &&
      html`<p class="alert alert-warning">
          Máy tự sinh số, <b>không ai đo</b>. Các dòng được đánh dấu "Số liệu tập luyện" và không bao giờ được tính vào
          kết quả, báo cáo hay chứng chỉ. Dòng đã có số đo giữ nguyên.
        </p>
        ${selectField('aiFillGrade', 'Hạng', choices(Object.keys(gradeTable()), open.grade), onAIFillGradeChange, {
          look: 'mb-3',
        })}
        <table class="table k-table k-edit k-stack k-fields">
          <thead>
            <tr>
              <th>Khoảng</th>
              <th class="k-num">Từ</th>
              <th class="k-num">Đến</th>
            </tr>
          </thead>
          <tbody>
            ${open.lines.map(line)}
          </tbody>
        </table>
        ${AI_FILL_DEFAULTS[indicator]._derivedInfo ? html`<p class="form-text">${AI_FILL_DEFAULTS[indicator]._derivedInfo}</p>` : nothing}`,
    save: { label: 'Điền số liệu', run: executeAIFill },
    // Forgets the typed bands: the next opening begins again from the defaults and the usual
    // grade.
    closed: () => (open = undefined),
  })
}

/** Beside the sheet, for those who may. */
export const fillButton = () =>
  me.may('laboratory.canAIFill') && !isSvrLocked()
    ? button('✨ Điền tập luyện', openAIFillModal, { id: 'btnAIFill' })
    : nothing

// Callers elsewhere can reach these without the dialog, so `onAIFillGradeChange` and
// `executeAIFill` must keep their first check of `open`.
publish({
  getAIFillableFields,
  openAIFillModal,
  onAIFillGradeChange,
  executeAIFill,
  gaussianRandom,
  randomTime,
})
