// The evaluations of analysts.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { typedNumber } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import type { Evaluation } from '#records/laboratory-assurance'
import { evaluations } from '#chatluong/assurance/assurance-books'
import { mayWork, openEval } from '#chatluong/assurance/evaluation-form'
import { offerAssurance } from '#chatluong/assurance/assurance-module'
import { sheetLink } from '#chatluong/assurance/sheet-link'
import { assuredIndicator, indicatorLabel, INDICATORS } from '#chatluong/assurance/core/assured'
import { judgeEvaluation } from '#chatluong/assurance/core/evaluation'
import { activeValidation, reproducibilityLimit } from '#chatluong/assurance/validation'
import { timCAR } from '#chatluong/assurance/raised-corrections'
import { QlclBuocQC } from '#chatluong/assurance/control-frequency'
import { asStoredNow } from '#chatluong/frame/lists'
import { knowPeople, personName } from '#chatluong/frame/organisation'
import { type ListOwner, registerList } from '#chatluong/register-frame/register-list'
import { printRegister, printTable } from '#chatluong/register-frame/register-print'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'

/**
 * Kept at module level, so the choice outlives each redraw. An empty text means no restriction.
 */
const filter = { indicator: '', result: '' }
function setFilter(field: keyof typeof filter, value: string) {
  filter[field] = value
  // The filter is a plain object that nothing observes, so the screen has to be told to draw
  // again.
  redraw()
}

const owner: ListOwner = {
  // A getter, so that the list reads the current choice each time; a plain property would keep the
  // empty value from when the module was loaded.
  get filter() {
    return filter.result
  },
  options: { book: evaluations },
  may: mayWork,
  mo: openEval,
  loc: (result) => setFilter('result', result),
}

/**
 * The link is looked up for every evaluation, not just failed ones. A sheet raised for a failure
 * that has since become a pass, or lost its conclusion, gets the second argument true, and
 * sheetLink then adds its note as long as the sheet is pending.
 */
function verdict({ id, overallResult, correctiveActionId }: Evaluation) {
  const look = { pass: html`<span class="k-st ok">Đạt</span>`, fail: html`<span class="k-st bad">Không đạt</span>` }
  const sheet = timCAR(correctiveActionId, 'PL4', id)
  return html`${overallResult ? look[overallResult] : '—'} ${sheetLink(sheet, overallResult !== 'fail')}`
}

/** A draft goes by the validation that is in force, as its form and its signature do. */
function asJudgedNow<One extends Evaluation>(one: One): One {
  const { status, mvVersion, rows, indicator, grade } = one
  const active = activeValidation()
  // A signed evaluation keeps the result that was signed, whatever validation came later. A draft
  // is also left alone when no validation is in force or it was already judged by the current
  // version.
  if (status === 'signed' || !active || active.version === mvVersion) return one
  // Returns a copy, so the row in the book stays as stored; the fresh judgement comes last in
  // order to replace the stored one. Looking at the list therefore changes no record.
  return { ...one, ...judgeEvaluation(rows, reproducibilityLimit(indicator, grade)) }
}

export function view() {
  // Drafts are judged again before the filter is applied, so it works on the result that is shown.
  // A draft stored as a pass that exceeds the limit now in force is listed under "Không đạt".
  // `all` is kept apart from `rows` to tell an empty book from a filter that matches nothing.
  const all = evaluations.rows.filter(({ deleted }) => !deleted).map(asJudgedNow)
  const rows = all.filter(
    ({ indicator, overallResult }) =>
      (!filter.indicator || indicator === filter.indicator) && (!filter.result || overallResult === filter.result),
  )
  return registerList(owner, {
    title: 'Phiên đánh giá tay nghề',
    notice: 'ISO/IEC 17025 §7.7.1 — so kết quả đo lại của kiểm nghiệm viên với độ tái lập R của phương pháp.',
    form: 'DB-DANHGIA',
    kinds: [
      ['pass', 'Đạt'],
      ['fail', 'Không đạt'],
    ],
    rows,
    add: 'Phiên đánh giá',
    empty: all.length ? 'Không có phiên nào như đã lọc' : 'Chưa có phiên đánh giá nào',
    tools: filterSelect(
      '',
      'Chỉ tiêu',
      choices(
        INDICATORS.map(({ key }) => ({ value: key, label: indicatorLabel(key) })),
        filter.indicator,
        'Mọi chỉ tiêu',
      ),
      (value) => setFilter('indicator', value),
    ),
    above: QlclBuocQC(),
    followed: { danhgia: 'phiên đánh giá' },
    columns: [
      { label: 'Ngày', show: ({ evalDate }) => showDay(evalDate) || 'Mở' },
      { label: 'Chỉ tiêu', show: ({ indicator }) => indicatorLabel(indicator) },
      { label: 'Cấp hạng', show: ({ grade }) => grade },
      { label: 'Người thực hiện', show: ({ performerId }) => personName(performerId) },
      { label: 'Kết quả', show: verdict, wrap: true },
      {
        label: 'Trạng thái',
        show: ({ status, signedAt }) =>
          status === 'signed'
            ? html`<span class="k-st ok">Đã ký ${showDay(signedAt)}</span>`
            : html`<span class="k-st">Nháp</span>`,
      },
      {
        label: '',
        // Only the id is handed over, as the row here may be a judged copy; printPL4 takes the
        // record from the book again.
        show: ({ id }) =>
          html`<button type="button" class="btn btn-link p-0" @click=${() => printPL4(id)}>🖨 In</button>`,
      },
    ],
  })
}

async function printPL4(id: string) {
  // Awaited before the lookup, so that byId reads the book as this call leaves it. If the
  // evaluation is no longer there, nothing is printed.
  await asStoredNow(evaluations)
  const stored = evaluations.byId(id)
  if (!stored) return
  // The same rule as in the list, so the printed conclusion of a draft agrees with the one on the
  // screen.
  const one = asJudgedNow(stored)
  const { evalDate, location, indicator, overallResult, rows, conclusion, status, signedByName, signedAt } = one
  // An indicator that is no longer known prints its bare code as the label and brings no method.
  const { label = indicator, method: methodNow } = assuredIndicator(indicator) ?? {}
  // The method recorded with the evaluation goes before the present one, so an old sheet still
  // names what was used then.
  const method = one.testMethod || methodNow
  // personName answers at once, so the people have to be fetched before the body is built. The
  // names stored with the evaluation come first there, and these serve as the fallback.
  await knowPeople(one.performerId, one.evaluatorId)
  const line = (name: string, value: unknown) => html`<div><b>${name}</b> ${value}</div>`
  // Both boxes are printed and the chosen one is ticked and in capitals: four rows that all pass
  // give "☑ ĐẠT ☐ Không đạt (4/4)". Without a conclusion neither box is ticked.
  const box = (on: boolean, yes: string, no: string) => (on ? `☑ ${yes}` : `☐ ${no}`)
  // The day of signing is passed only for a signed evaluation; a draft gets a line for signing by
  // hand instead. In the table a deviation of null stays blank, while 0 is printed as a number.
  printRegister({
    title: 'Bảng đánh giá kết quả kiểm nghiệm',
    name: `Đánh giá đảm bảo kết quả thử nghiệm ${evalDate}`,
    subtitle: '',
    form: 'DB-DANHGIA',
    signedOn: status === 'signed' ? signedAt : undefined,
    body: html`${line('Thời gian:', showDay(evalDate))} ${line('Địa điểm:', location)}
      ${line('Chỉ tiêu kiểm nghiệm:', method ? `${label} (${method})` : label)}
      ${line('Người thực hiện:', one.performerName || personName(one.performerId))}
      ${line('Người đánh giá kết quả:', one.evaluatorName || personName(one.evaluatorId))} <br />
      ${printTable(rows, [
        { label: 'Lô', show: (row) => row.lot },
        { label: 'Mẫu', show: ({ sampleNo }) => sampleNo },
        { label: 'KQ lần đầu', show: ({ result1 }) => typedNumber(result1), centred: true },
        { label: 'KQ đo lại', show: ({ result2 }) => typedNumber(result2), centred: true },
        {
          label: 'Độ lệch R (1)',
          show: ({ deviationR }) => (deviationR === null ? '' : showNumber(deviationR, 4)),
          centred: true,
        },
        { label: 'Độ tái lập (2)', show: ({ allowedR }) => typedNumber(allowedR), centred: true },
        { label: 'Đánh giá (3)', show: ({ pass }) => (pass ? '✓' : '✗'), centred: true },
      ])}
      <p>
        <i
          >Với độ tái lập R (thông số trong xác nhận giá trị sử dụng của phương pháp).<br />Tiêu chí đánh giá chấp nhận:
          (3) = Đạt, khi (1) ≤ (2); (3) = Không đạt, khi (1) > (2).</i
        >
      </p>
      ${line(
        'KẾT LUẬN:',
        `${box(overallResult === 'pass', 'ĐẠT', 'Đạt')} ${box(overallResult === 'fail', 'KHÔNG ĐẠT', 'Không đạt')} (${rows.filter(({ pass }) => pass).length}/${rows.length})`,
      )}
      <div style="white-space:pre-line"><b>Nhận xét:</b> ${conclusion}</div>
      <footer style="justify-content:flex-end">
        <div>
          <b>TRƯỞNG PHÒNG QLCL</b><br />
          ${status === 'signed' ? `Đã ký: ${signedByName} - ${showDay(signedAt)}` : html`<i>(ký, ghi rõ họ tên)</i>`}
        </div>
      </footer>`,
  })
}

/**
 * These can be called by name on the shared assurance object, so renaming one also breaks callers
 * outside this module.
 */
const operations = { _setEvalFilter: setFilter, printPL4 }
offerAssurance(operations)
type Operations = typeof operations
/**
 * Merges the operations into the module's interface, so that their types follow the functions
 * above without being written twice.
 */
declare module '#chatluong/assurance/assurance-module' {
  interface Assurance extends Operations {}
}
