// From raw results to the figures of an indicator: pasted from a workbook, reckoned at once, taken into the open version.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { type Dialog, openDialog } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { drawNow, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { UncertaintyFields, ValidationComputation } from '#records/laboratory-assurance'
import {
  type AssuredIndicator,
  assuredIndicator,
  LATEX_GRADES_MV,
  SVR_GRADES_MV,
} from '#chatluong/assurance/core/assured'
import { validationGrade } from '#chatluong/assurance/core/validation-data'
import {
  computeExperiment,
  type Experiment,
  type ExperimentResult,
  entryFigures,
  isReckoned,
} from '#chatluong/assurance/core/validation-experiment'
import { thisMoment } from '#utils/dates'
import { me } from '#utils/me'
import { offerAssurance } from './assurance-module'
import { draftEntry, openDraft } from './validation-form'
import { precisionLimits, precisionResults } from './validation-results'

/**
 * Also the fallback when the field of repeats is empty or truncates to 0. A negative entry does
 * not reach it: -3 is truthy, so Math.max turns it into 1.
 */
const REPLICATES = 6
/**
 * Header and cells both map over this list, so its order is the order of the columns. The keys are
 * the fields of UncertaintyFields and must match those made by empty().
 */
const published = [
  ['SR', 'SR công bố'],
  ['Sr', 'Sr công bố'],
  ['n', 'n'],
  ['p', 'p (số PTN)'],
  ['ganDinh', 'Giá trị ấn định'],
  ['ptn', 'Kết quả PTN'],
] as const

let dialog: Dialog | undefined
let indicator: AssuredIndicator | undefined
/**
 * Changed in place by change() while the dialog is open, and replaced as a whole by openMVCalc.
 */
let input: Experiment = { dan: '', hang: [], nLap: REPLICATES, gh: {}, u: {} }
/**
 * Beside the figures, "of" keeps the input they were reckoned from, so that what is recorded
 * belongs to the figures shown.
 */
let result: (ExperimentResult & { of: Experiment }) | undefined

/**
 * Needs a version open in validation-form: without one, or with an unknown key, nothing opens and
 * nothing is reported.
 */
export function openMVCalc(key: string) {
  const draft = openDraft()
  indicator = assuredIndicator(key)
  if (!draft || !indicator) return
  const known: readonly string[] = indicator.group === 'SVR' ? SVR_GRADES_MV : LATEX_GRADES_MV
  const stored = draft.tinhToan?.[key]
  // The stored record must stay as it is until the figures are taken, hence the copies. The
  // entries inside u are still shared with it; that holds because change() is given a newly built
  // entry for a grade instead of writing into the old one.
  input = stored
    ? { dan: stored.dan, hang: [...stored.hang], nLap: stored.nLap, gh: { ...stored.gioiHan }, u: { ...stored.u } }
    : { dan: '', hang: [...known], nLap: REPLICATES, gh: {}, u: {} }
  result = undefined
  // A stored calculation is reckoned again from its raw data, so its results are there when the
  // dialog opens. It stays silent because an empty paste needs no warning at this point.
  if (stored) calculate(true)
  dialog = openDialog({
    id: 'qaMVCalcModal',
    size: 'xl',
    title: `🧮 ${indicator.label} — tính từ số liệu thô`,
    body,
    save: {
      label: 'Áp vào bảng',
      // One reckoned grade is enough. Grades that failed do not block the others; takeIntoVersion
      // filters them out.
      disabled: () => !result?.kq.some(isReckoned),
      run: takeIntoVersion,
    },
    closed: () => (dialog = result = indicator = undefined),
  })
}
const closeMVCalc = () => dialog?.close()

/** Results that are shown follow the fields. */
function change(part: Partial<Experiment>) {
  // The merge is shallow, so a caller must pass a whole gh or u. A part holding just one limit
  // would drop the other limits.
  Object.assign(input, part)
  // The first calculation waits for the button. Once results are shown, every change reckons
  // again, each keystroke in the pasted block included. Emptying the block clears the result, and
  // the button is then needed again.
  if (result) calculate(true)
  else redraw()
}

/**
 * Spread first under the typed figures of a grade, so that an entry with one figure still has all
 * six fields, null where nothing was typed.
 */
const empty = (): UncertaintyFields => ({ SR: null, Sr: null, n: null, p: null, ganDinh: null, ptn: null })

function body() {
  // Figures in input.u are keyed by the name of the grade, not by its column. A grade taken out of
  // the list loses its row here but keeps its figures, which show again when the grade is put
  // back.
  const grades = input.hang
  return html`<div class="row g-3">
      <div class="col-lg-7">
        <label class="form-label" for="mvcHang">Cấp hạng của các cột, theo thứ tự</label>
        <input
          class="form-control"
          id="mvcHang"
          .defaultValue=${grades.join('; ')}
          @change=${({ target }: Event) => {
            const field = target as HTMLInputElement
            const hang = field.value.split(';').flatMap((one) => validationGrade(one) ?? [])
            field.value = hang.join('; ') // "SVR L" has its figures under "SVR L, 3L"
            change({ hang })
          }}
        />
        <div class="form-text">Cách nhau bằng dấu chấm phẩy.</div>
      </div>
      <div class="col-lg-5">
        <label class="form-label" for="mvcLap">Số lần lặp của mỗi kiểm nghiệm viên</label>
        ${numberField({
          id: 'mvcLap',
          value: input.nLap,
          decimals: 0,
          change: (value) => change({ nLap: Math.max(1, Math.trunc(value ?? 0) || REPLICATES) }),
        })}
        <div class="form-text">Chỉ cần khi cột đầu không có tên.</div>
      </div>
      <div class="col-12">
        <label class="form-label" for="mvcDan">Dán khối số liệu từ Excel</label>
        <textarea
          class="form-control font-monospace"
          id="mvcDan"
          rows="7"
          .defaultValue=${input.dan}
          @input=${({ target }: Event) => change({ dan: (target as HTMLTextAreaElement).value })}
        ></textarea>
      </div>
      ${precisionLimits.map(
        ([key, label]) =>
          html`<div class="col-6 col-lg-3">
            <label class="form-label" for="mvcGh-${key}">Giới hạn ${label}</label>
            ${numberField({
              id: `mvcGh-${key}`,
              value: input.gh[key],
              change: (value) => change({ gh: { ...input.gh, [key]: value } }),
            })}
          </div>`,
      )}
    </div>
    <div class="k-scroll mt-3">
      <table class="table table-sm k-table k-edit mb-0">
        <thead>
          <tr>
            <th>Cấp hạng</th>
            ${published.map(([, label]) => html`<th class="k-num">${label}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${grades.map(
            (grade) =>
              html`<tr>
                <td>${grade}</td>
                ${published.map(
                  ([key, label]) =>
                    html`<td style="min-width:6rem">
                      ${numberField({
                        label: `${grade}, ${label}`,
                        value: input.u[grade]?.[key],
                        change: (value) =>
                          change({ u: { ...input.u, [grade]: { ...empty(), ...input.u[grade], [key]: value } } }),
                      })}
                    </td>`,
                )}
              </tr>`,
          )}
        </tbody>
      </table>
    </div>
    <p class="form-text">
      Độ chệch d = giá trị ấn định − kết quả PTN (cùng quy ước tệp Excel 2023); độ chệch % = d / giá trị ấn định × 100.
      Thiếu ô nào ⇒ không tính U cho hạng đó.
    </p>
    ${busyButton('Tính', () => calculate(), { look: 'btn btn-outline-primary' })}
    ${result ? precisionResults(result) : nothing}`
}

function calculate(silent = false) {
  // A block of nothing but blanks counts as not pasted. It clears an earlier result, in the silent
  // case too, so old figures do not stay beside an empty field.
  const pasted = !!input.dan.trim()
  // A shallow copy of the input is enough, since change() replaces its fields and does not write
  // into the objects they hold.
  result = pasted ? { ...computeExperiment(input), of: { ...input } } : undefined
  if (silent) return redraw()
  if (!pasted) return showToast('Chưa dán số liệu', 'warning')
  // The results table has to be in the page before the next line looks up its id, so the drawing
  // cannot be left for later.
  drawNow()
  document.getElementById('mvcKQ')?.scrollIntoView({ block: 'nearest' })
}

/** Takes the figures into the open version, which its own save stores. */
function takeIntoVersion() {
  const draft = openDraft()
  if (!result || !indicator || !draft) return false
  const { kq, of } = result
  const good = kq.filter(isReckoned)
  // draftEntry makes a missing entry and marks the form as changed. Object.assign then overwrites
  // the figures that entryFigures gives and leaves the other fields of the entry alone.
  for (const one of good) Object.assign(draftEntry(indicator.key, one.hang), entryFigures(one))
  // Filled from "of" and from all of kq, failed grades included. A grade whose precision failed is
  // summed up as hang, p and s2Lam false, without r and R; U is added just where the uncertainty
  // came without an error.
  const record: ValidationComputation = {
    dan: of.dan,
    hang: [...of.hang],
    nLap: of.nLap,
    gioiHan: of.gh as ValidationComputation['gioiHan'],
    u: of.u,
    phienBan: 'TCVN 6910-2 / TCVN 10861 — QlclMvCalc',
    luc: thisMoment().toISOString(),
    nguoi: me.name,
    tomTat: kq.map(({ hang, dc, u }) => ({
      hang,
      p: dc.p,
      ...(dc.loi === undefined
        ? { r: dc.r, R: dc.R, s2Lam: dc.s2Lam, grubbs: dc.grubbs.danhGia, cochran: dc.cochran.danhGia }
        : { s2Lam: false }),
      ...(u && u.loi === undefined && { U: u.U }),
    })),
  }
  // Replaces the record of this indicator and carries over those of the others. It is also what
  // makes the button in the form offer to view or reckon again.
  draft.tinhToan = { ...draft.tinhToan, [indicator.key]: record }
  showToast(`Đã áp ${good.length} cấp hạng vào PL3 — nhớ bấm Lưu`, 'success')
  return true
}

/**
 * The Assurance interface takes its members from this object through the merged declaration below,
 * so an operation added here is typed there without a second list.
 */
const operations = { openMVCalc, closeMVCalc, _mvcTinh: calculate, _mvcAp: takeIntoVersion }
offerAssurance(operations)
type Operations = typeof operations
declare module './assurance-module' {
  interface Assurance extends Operations {}
}
