// An evaluation: an analyst's first results beside his repeated ones, judged by the validation in force, and signed.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { numberField, typedNumber } from '#components/fields/number-field'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import type { Evaluation, EvaluationRow } from '#records/laboratory-assurance'
import {
  assuredIndicator,
  indicatorLabel,
  INDICATORS,
  LATEX_GRADES_MV,
  SVR_GRADES_MV,
} from '#chatluong/assurance/core/assured'
import {
  contentOf,
  evaluationLacks,
  type EvaluationContent,
  isJudged,
  judgeRow,
  type TypedRow,
} from '#chatluong/assurance/core/evaluation'
import { timCAR } from './raised-corrections'
import { personChoices } from '#chatluong/frame/organisation'
import { oldCopy } from '#chatluong/register-frame/register-list'
import { showDay, today } from '#utils/dates'
import { QlclBuoc } from '#chatluong/next-steps/next-steps'
import { showNumber } from '#utils/numbers'
import { evaluations, validations } from './assurance-books'
import { raiseFromEvaluation } from './corrections'
import { type StoredEvaluation, storeEvaluation } from './evaluation-save'
import { offerAssurance } from './assurance-module'
import { validationEntry, reproducibilityLimit, activeValidationTable } from './validation'

/**
 * `dialog`, `opened` and `draft` live and die together: `openEval` fills them, the dialog's
 * `closed` empties them. There is one form at a time, so the functions below take no evaluation as
 * an argument but read these three.
 */
let dialog: Dialog | undefined
/** The evaluation as it was opened; undefined for a new one. */
let opened: StoredEvaluation | undefined
/** What is typed. */
let draft: EvaluationContent | undefined

const emptyRow = (): TypedRow => ({ lot: '', sampleNo: '', result1: null, result2: null })
/**
 * Goes by the stored status, not by the draft, so nothing typed can lock or open the form. A new
 * evaluation has no `opened` and counts as unlocked.
 */
const isLocked = () => opened?.status === 'signed'

/** Grades that have figures of their own for the indicator; else those of its group. */
function gradesOf(indicator: string): string[] {
  // An indicator that the table in force does not have gives an empty object here, so no grades of
  // its own, and the list of its group is taken instead.
  const own = Object.keys(activeValidationTable().data[indicator] ?? {})
  if (own.length) return own
  // Spread into a new array, so that a caller never holds the shared list itself. An indicator
  // that is not found falls to the SVR grades.
  return [...(assuredIndicator(indicator)?.group === 'Latex' ? LATEX_GRADES_MV : SVR_GRADES_MV)]
}
/**
 * Keeps the grade if the indicator has it, else takes the first of its grades, or '' if there are
 * none. Otherwise the limit would be looked up for a pair of indicator and grade that the form
 * does not offer.
 */
function settleGrade() {
  const grades = gradesOf(draft!.indicator)
  if (!grades.includes(draft!.grade)) draft!.grade = grades[0] ?? ''
}

/**
 * Takes a shallow copy as `opened`, because the list entry itself changes later: `keep` in
 * evaluation-save assigns into it. `storeEvaluation` needs the state the person really saw, to
 * merge and to notice changes by others. The defaults come before `settleGrade`, which needs an
 * indicator. A signed evaluation keeps its grade even if the table in force no longer has it.
 */
function edit(stored: typeof opened) {
  opened = stored && { ...stored }
  draft = contentOf(stored ?? {})
  draft.evalDate ||= today()
  draft.indicator ||= INDICATORS[0]!.key
  if (!stored) draft.rows = [emptyRow(), emptyRow(), emptyRow()]
  if (!isLocked()) settleGrade()
}

/**
 * Without an id it starts a new evaluation; an id that is not in the list ends with a message.
 * `edit` runs before the dialog is opened, because `body` and `buttons` read what it sets.
 */
export function openEval(id?: string) {
  const stored = evaluations.byId(id)
  if (id && !stored) return showToast('Không tìm thấy phiên đánh giá', 'error')
  edit(stored)
  dialog = openDialog({
    id: 'qaEvalModal',
    size: 'xl',
    title: stored ? 'Phiên đánh giá tay nghề' : 'Phiên đánh giá tay nghề mới',
    body,
    cancel: 'Đóng',
    buttons,
    // Once this has run there is no draft, and `body` then draws nothing. Anything needed after
    // closing must be taken out before, as `done` gets its entry as an argument.
    closed: () => (dialog = draft = opened = undefined),
  })
}
const closeEval = () => dialog?.close()

const mayEnter = () => me.may('laboratory.canManageHR') || me.may('laboratory.canInput')
/** Who approves also corrects what he signs. */
export const mayWork = () => mayEnter() || me.may('laboratory.canApprove')

/**
 * A signed evaluation offers only the withdrawal of the signature, and only to who approves. For
 * an unsigned one, signing and saving depend on separate rights: who approves but may not enter
 * sees no save button, and what he corrects is stored along with his signature.
 */
function buttons() {
  const signed = isLocked()
  const approves = me.may('laboratory.canApprove')
  return html`${
    signed && approves
      ? busyButton('Hủy ký', unsignEval, { look: 'btn btn-outline-danger', id: 'evUnsignBtn' })
      : nothing
  }
  ${!signed && approves ? busyButton('✍ Ký duyệt', signEval, { look: 'btn btn-outline-primary', id: 'evSignBtn' }) : nothing}
  ${!signed && mayEnter() ? busyButton('💾 Lưu', saveEval) : nothing}`
}

/**
 * Called with a field name while drawing, it returns the handler for that field. The text goes
 * into the draft as typed; `storeEvaluation` trims it.
 */
const text = (field: 'location' | 'conclusion') => (event: Event) => {
  draft![field] = (event.target as HTMLInputElement).value
}
/**
 * A new indicator may not have the grade chosen before, so the grade is settled in the same step.
 */
const choose = (field: 'indicator' | 'grade' | 'performerId' | 'evaluatorId') => (value: string) => {
  draft![field] = value
  if (field === 'indicator') settleGrade()
}

function body() {
  if (!draft) return nothing
  const { indicator, grade } = draft
  const locked = isLocked()
  // `locked` is about the signature and decides which figures are shown; `fixed` also covers who
  // has no right to work here. Such a reader sees an unsigned evaluation judged by the validation
  // in force, with its fields disabled.
  const fixed = locked || !mayWork()
  // What is signed stays as it was judged then, also when another validation is in force by now.
  const { mvVersion = '', signedAt, signedByName } = opened ?? {}
  const version = locked ? mvVersion : activeValidationTable().version
  // `validationEntry` is given no version, so its r, R and U are shown only if the evaluation goes
  // by the version in force. Otherwise they would stand beside the number of a validation they do
  // not belong to.
  const entry = version === activeValidationTable().version ? validationEntry(indicator, grade) : null
  // All rows of an evaluation are judged by one limit when it is stored, so the first row can
  // speak for a signed one. Without rows it is null, shown as a dash.
  const allowed = locked ? (opened!.rows[0]?.allowedR ?? null) : reproducibilityLimit(indicator, grade)
  // An unsigned evaluation is judged anew at each drawing, and nothing of that is written into the
  // draft. With a limit of 0.056, results of 0.3 and 0.31 differ by 0.01 and pass; change the
  // second to 0.9 and they differ by 0.6 and fail.
  const rows = locked ? opened!.rows : draft.rows.map((row) => judgeRow(row, allowed))
  // Rows that cannot be judged yet do not count. Three rows of which one is judged and passes show
  // 1/1 and a pass; 2/3 is a fail, as every judged row must pass; with none judged the verdict is
  // a dash, not a pass.
  const judged = rows.filter(isJudged)
  const passed = judged.filter(({ pass }) => pass).length
  const select = (id: string, label: string, field: Parameters<typeof choose>[0], options: unknown, width: string) =>
    selectField(id, label, options, choose(field), { look: width, disabled: fixed })
  return html`${
      locked
        ? html`<div class="alert alert-success" id="evSignedBanner">
            Ký bởi: ${signedByName} - ${showDay(signedAt)}
          </div>`
        : nothing
    }
    <div class="row g-3">
      <div class="col-sm-6 col-lg-3">
        <label class="form-label" for="evDate">Thời gian</label>
        ${dateField({ id: 'evDate', value: draft.evalDate, disabled: fixed, past: true, change: (day) => (draft!.evalDate = day) })}
      </div>
      <div class="col-sm-6 col-lg-3">
        <label class="form-label" for="evLocation">Địa điểm</label>
        <input
          class="form-control"
          id="evLocation"
          ?disabled=${fixed}
          .value=${unlessTyped(draft.location)}
          @input=${text('location')}
        />
      </div>
      ${select(
        'evIndicator',
        'Chỉ tiêu kiểm nghiệm',
        'indicator',
        choices(
          INDICATORS.map(({ key }) => ({ value: key, label: indicatorLabel(key) })),
          indicator,
        ),
        'col-sm-6 col-lg-3',
      )}
      ${select('evGrade', 'Cấp hạng', 'grade', choices(locked ? [grade] : gradesOf(indicator), grade), 'col-sm-6 col-lg-3')}
      ${select('evPerformer', 'Người thực hiện', 'performerId', choices(personChoices(draft.performerId), draft.performerId, '-- Chọn --'), 'col-sm-6')}
      ${select('evEvaluator', 'Người đánh giá kết quả', 'evaluatorId', choices(personChoices(draft.evaluatorId), draft.evaluatorId, '-- Chọn --'), 'col-sm-6')}
    </div>
    ${!locked && validations.problem ? html`<div class="mt-3">${oldCopy(validations)}</div>` : nothing}
    <p class="mt-3 mb-2">
      R cho phép: <b id="evRAllowed">${allowed === null ? '—' : typedNumber(allowed)}</b>
      ${
        entry || locked
          ? html`<small class="text-secondary" id="evMVInfo"
              >MV ${version}
              ${entry && html`| r=${typedNumber(entry.r)} · R=${typedNumber(entry.R)} · U=${typedNumber(entry.U)}`}</small
            >`
          : nothing
      }
    </p>
    <div class="k-scroll">
      <table class="table table-sm k-table k-edit mb-2">
        <thead>
          <tr>
            <th>Lô</th>
            <th>Mẫu</th>
            <th class="k-num">KQ lần đầu</th>
            <th class="k-num">KQ đo lại</th>
            <th class="k-num">Độ lệch</th>
            <th class="k-num">R cho phép</th>
            <th>Đánh giá</th>
            <th></th>
          </tr>
        </thead>
        <tbody id="evRowsBody">
          ${rows.map((row, at) => resultRow(draft!.rows[at]!, row, at, fixed))}
        </tbody>
      </table>
    </div>
    <div class="k-bar align-items-center">
      ${fixed ? nothing : button('+ Thêm dòng', addRow)}
      <span class="k-push"
        >Đạt <span id="evPassCount">${passed}/${judged.length}</span> ·
        <b id="evOverall" class=${judged.length ? (passed === judged.length ? 'text-success' : 'text-danger') : ''}
          >${judged.length ? (passed === judged.length ? '✓ ĐẠT' : '✗ KHÔNG ĐẠT') : '—'}</b
        ></span
      >
    </div>
    <label class="form-label mt-2" for="evConclusion">Nhận xét</label>
    <textarea
      class="form-control"
      id="evConclusion"
      rows="2"
      ?disabled=${fixed}
      .value=${unlessTyped(draft.conclusion)}
      @input=${text('conclusion')}
    ></textarea>`
}

/**
 * Takes the same row twice: `row` is the one in the draft, which the fields write into directly,
 * and `judged` holds the figures worked out from it. Both lists must therefore have the same order
 * and length.
 */
function resultRow(row: TypedRow, judged: EvaluationRow, at: number, disabled: boolean) {
  const known = isJudged(judged)
  // Lot and sample have no part in the verdict, so typing them needs no redraw, unlike the results
  // below.
  const field = (name: 'lot' | 'sampleNo', label: string) =>
    html`<td style="min-width:6rem">
      <input
        class="form-control"
        aria-label="${label}, dòng ${at + 1}"
        ?disabled=${disabled}
        .value=${unlessTyped(row[name])}
        @input=${({ target }: Event) => (row[name] = (target as HTMLInputElement).value)}
      />
    </td>`
  // A result changes the deviation, the verdict of its row and the overall one, hence the redraw
  // at each change.
  const result = (name: 'result1' | 'result2', label: string) =>
    html`<td style="min-width:7rem">
      ${numberField({
        label: `${label}, dòng ${at + 1}`,
        value: row[name],
        disabled,
        change(value) {
          row[name] = value
          redraw()
        },
      })}
    </td>`
  return html`<tr>
    ${field('lot', 'Lô')} ${field('sampleNo', 'Mẫu')} ${result('result1', 'KQ lần đầu')}
    ${result('result2', 'KQ đo lại')}
    <td class="k-num">${known ? showNumber(judged.deviationR, 4) : '—'}</td>
    <td class="k-num">${typedNumber(judged.allowedR) || '—'}</td>
    <td>
      ${known ? html`<span class=${judged.pass ? 'k-st ok' : 'k-st bad'}>${judged.pass ? 'Đạt' : 'KĐ'}</span>` : '—'}
    </td>
    <td>
      ${
        disabled
          ? nothing
          : html`<button
              type="button"
              class="btn btn-link text-danger"
              aria-label="Bỏ dòng ${at + 1}"
              @click=${() => removeRow(at)}
            >
              ✕
            </button>`
      }
    </td>
  </tr>`
}

/**
 * Adding a row is no typing in a field, so the dialog is told here that something changed; the
 * same holds for removing one.
 */
function addRow() {
  draft!.rows.push(emptyRow())
  dialog!.changed = true
  redraw()
}
/**
 * Works by position, so the redraw is needed at once: after the second of three rows is gone, the
 * former third must get a button that removes position 1.
 */
function removeRow(at: number) {
  draft!.rows.splice(at, 1)
  dialog!.changed = true
  redraw()
}

// ---- storing

/** What was typed here, into the evaluation as it is by now; the form goes on with what is stored. */
const store = (change: Partial<Evaluation>) =>
  withProgress('Đang lưu…', async () => {
    // Must be read before `edit` below, which sets `opened` for a new evaluation too.
    const isNew = !opened
    const entry = await storeEvaluation(draft!, opened, change)
    // From here the form works on the stored evaluation, so a second save updates it instead of
    // creating another. If storing throws, this is not reached and what was typed stays in the
    // draft.
    edit(entry)
    return { entry, isNew }
  })

/**
 * Checks the right itself, as it can also be called through `QlclAssurance` without the button.
 */
async function saveEval() {
  if (!mayEnter()) return showToast('Không đủ quyền', 'error')
  try {
    const { entry, isNew } = await store({ status: 'draft' })
    showToast('Đã lưu phiên đánh giá', 'success')
    const question = 'Kết quả không đạt. Lập phiếu Hành động khắc phục (HĐKP) cho phiên này?'
    // The question comes last, so nobody is asked if the evaluation passed, has its link, or
    // `timCAR` finds a sheet for it. If raising the sheet fails, the form stays open with the
    // error, but the evaluation is already stored.
    if (
      entry.overallResult === 'fail' &&
      !entry.correctiveActionId &&
      !timCAR(undefined, 'PL4', entry.id) &&
      (await ask({ title: question, yes: 'Lập phiếu' }))
    )
      await raiseFromEvaluation(entry.id)
    done(entry, isNew)
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

async function signEval() {
  if (!me.may('laboratory.canApprove')) return showToast('Cần quyền Phê duyệt', 'error')
  // Goes by the draft, so a performer who was chosen but not yet saved counts as well.
  if (draft?.performerId && draft.performerId === me.id)
    return showToast('Không ai tự ký phiên đánh giá tay nghề của mình: nhờ người phê duyệt khác ký', 'warning')
  const lacks = evaluationLacks(draft as Partial<Evaluation>)
  if (lacks.length) return showToast(`Chưa ký được. Còn thiếu: ${lacks.join(', ')}.`, 'warning')
  if (!(await ask({ title: 'Ký phiên đánh giá?', text: 'Sau khi ký không sửa được.', yes: 'Ký' }))) return
  try {
    // Signing stores the draft too, so no save is needed before it. `storeEvaluation` refuses if a
    // colleague changed the evaluation since it was opened.
    const { entry, isNew } = await store({
      status: 'signed',
      signedAt: today(),
      signedByUserId: me.id,
      signedByName: me.name,
    })
    showToast('Đã ký phê duyệt', 'success')
    done(entry, isNew)
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

/**
 * Shared end of saving and signing. The next steps are offered only when the evaluation was stored
 * for the first time, and nobody waits for them.
 */
function done(entry: Evaluation, isNew: boolean) {
  closeEval()
  redraw()
  if (isNew) void QlclBuoc.moLoai('danhgia', entry)
}

async function unsignEval() {
  // Takes the entry from the list, not the draft: withdrawing a signature changes the status and
  // the three signature fields and nothing else. A new evaluation has no entry, and nothing
  // happens.
  const entry = evaluations.byId(opened?.id)
  if (!entry || !me.may('laboratory.canApprove')) return
  if (!(await ask({ title: 'Hủy ký?', text: 'Phiên trở lại bản nháp và sửa được.', yes: 'Hủy ký', no: 'Giữ chữ ký' })))
    return
  const change = { status: 'draft', signedAt: null, signedByUserId: null, signedByName: null } as const
  try {
    await evaluations.save({ ...entry, ...change }, entry)
    showToast('Đã hủy ký', 'warning')
    closeEval()
    redraw()
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

const operations = {
  openEval,
  closeEval,
  saveEval,
  signEval,
  unsignEval,
  _addEvalRow: addRow,
  _removeEvalRow: removeRow,
}
// Makes these functions callable on `QlclAssurance` by the names above. The declaration below
// derives its types from the same object, so the two cannot drift apart.
offerAssurance(operations)
type Operations = typeof operations
declare module './assurance-module' {
  interface Assurance extends Operations {}
}
