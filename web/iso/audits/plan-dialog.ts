// Plans of internal audits: made, changed and deleted by the administrators. A plan copies the questions of its standard.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { ask, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { searchSelect } from '#components/fields/select'
import { saveForm } from '#components/forms/save-form'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { STANDARD_LABELS, STANDARDS } from '#iso/constants'
import { getPersonName } from '#iso/names'
import { allNCRs, allPersonnel, planOf, isIsoAdmin } from '#iso/page'
import { departmentItems, personItemsOf } from '#iso/pickers/people'
import { AUDIT_PLAN_FIELDS, type AuditPlan, ISO_AUDIT_PLANS } from '#records/iso-audits'
import { collection, db, deleteDoc, doc, runTransaction, serverTimestamp } from '#utils/db'
import { showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { countsOf } from './core/audits'
import { questionsOf } from './core/question-sets'
import { loadAuditChecklistConfig } from './question-editor'

/**
 * The one list of editable fields: the type, the values read from a plan and the test for unsaved
 * changes all follow it.
 */
const names = ['name', 'standard', 'department', 'plannedDate', 'auditorUid', 'scope'] as const
export type PlanValues = Record<(typeof names)[number], string>

/**
 * Typed by PlanValues, so a field added above without a label here does not compile.
 */
const FIELD_NAMES: PlanValues = {
  name: 'Tên buổi đánh giá',
  standard: 'Tiêu chuẩn',
  department: 'Phòng ban được đánh giá',
  plannedDate: 'Ngày dự kiến',
  auditorUid: 'Người đánh giá',
  scope: 'Phạm vi',
}
/**
 * Missing fields become '', so that inputs and comparisons deal with text only. The standard comes
 * after the spread and uses ||, so an empty one also becomes '9001', and it does so before the
 * dialog compares, which keeps it from looking like a change.
 */
const valuesOf = (plan: Partial<AuditPlan>): PlanValues => ({
  ...(Object.fromEntries(names.map((name) => [name, plan[name] ?? ''])) as PlanValues),
  standard: plan.standard || '9001',
})

/** Only what this person changed; a plan keeps its questions and answers whatever its standard becomes. */
export async function storePlan(id: string, typed: PlanValues, shown?: PlanValues) {
  const place = doc(db, ISO_AUDIT_PLANS, id)
  // Only the two free texts are trimmed; the other values come from pickers.
  const values = { ...typed, name: typed.name.trim(), scope: typed.scope.trim() }
  const traces = { updatedAt: serverTimestamp(), updatedBy: me.id }
  // `shown` decides the path: with it an existing plan is changed by comparing, without it a new
  // one is created.
  if (shown) {
    await saveForm<AuditPlan>({ at: place, shown, mine: values, stamps: traces })
    return
  }
  // Loaded ahead of the transaction, whose function may run more than once; inside it only the
  // plan itself is read.
  const own = await loadAuditChecklistConfig()
  await runTransaction(db, async (transaction) => {
    // The dialog picks the id once when it opens, so saving again aims at the same document.
    // Leaving an existing plan alone prevents a duplicate and keeps its checklist from being
    // reset.
    if ((await transaction.get(place)).exists()) return // the first answer was lost on its way
    // Each question is copied with blank answers, so later changes to the sets do not reach this
    // plan.
    const checklist = questionsOf(own, values.standard).map((one) => ({ ...one, status: '', evidence: '', note: '' }))
    const created = { createdAt: serverTimestamp(), createdBy: me.id }
    transaction.set(place, { ...values, status: 'planned', checklist, ...created, ...traces })
  })
}

/** False when the person would rather choose somebody from another department. */
async function isIndependent({ auditorUid, department }: PlanValues) {
  // An auditor who is not chosen, not in the list or without a department passes without a
  // question. Only an equal department asks, for example an auditor from 'kt' for an audit of
  // 'kt'.
  const auditor = allPersonnel.find(({ id }) => id === auditorUid)
  if (!auditor?.department || auditor.department !== department) return true
  return ask({
    title: `Người đánh giá ${getPersonName(auditorUid)} thuộc CHÍNH phòng được đánh giá.`,
    text: 'ISO 9001 §9.2.2.c yêu cầu đánh giá khách quan, vô tư — nên chọn người phòng khác.\n\nVẫn lưu kế hoạch này?',
    yes: 'Vẫn lưu',
    no: 'Chọn người khác',
  })
}

/** For a plan, or a new one that begins with these values. */
export function openAuditPlanModal(id?: string | null, start: Partial<PlanValues> = {}) {
  if (!isIsoAdmin()) return showToast('Chỉ admin được tạo kế hoạch', 'error')
  const plan = planOf(id)
  // An id that finds no plan opens nothing; going on would offer an empty form under that id.
  if (id && !plan) return
  // For a new plan this only makes up an id; nothing is written before saving.
  const place = id || doc(collection(db, ISO_AUDIT_PLANS)).id
  // The caller's values come last and win over the defaults. The current user is proposed as
  // auditor only if the personnel list contains them.
  const fresh = {
    plannedDate: today(),
    auditorUid: allPersonnel.some((one) => one.id === me.id) ? me.id : '',
    ...start,
  }
  // `shown` stays as it was on opening and serves as the base for comparing when saving; the
  // inputs change only the copy in `values`.
  const shown = valuesOf(plan ?? fresh)
  const values = { ...shown }
  // Redraws after each change, because the body works out from `values` whether there are unsaved
  // changes and whether to show the note about the standard.
  const set = (name: keyof PlanValues) => (value: string) => {
    values[name] = value
    redraw()
  }
  const type =
    (name: keyof PlanValues) =>
    ({ target }: Event) =>
      set(name)((target as HTMLInputElement).value)
  // All fields but the auditor and the scope are marked as required, which must agree with the
  // check in `run`. The label finds its input by the id plan_ plus the field name.
  const field = (name: keyof PlanValues, input: unknown, look = 'col-12 col-md-6') =>
    html`<div class=${look}>
      <label class=${name === 'auditorUid' || name === 'scope' ? 'form-label' : 'form-label k-req'} for="plan_${name}"
        >${FIELD_NAMES[name]}</label
      >${input}
    </div>`
  openDialog({
    id: 'modalAuditPlan',
    title: plan ? `✏️ Sửa kế hoạch: ${plan.name}` : '📅 Tạo kế hoạch audit',
    size: 'lg',
    body: (dialog) => {
      // Worked out anew at each drawing, so typing the old value back clears the mark.
      dialog.changed = names.some((name) => values[name] !== shown[name])
      return html`<div class="row g-3">
        ${field(
          'name',
          html`<input class="form-control" id="plan_name" .value=${live(values.name)} @input=${type('name')} />`,
          'col-12',
        )}
        ${field(
          'standard',
          html`<select class="form-select" id="plan_standard" @change=${type('standard')}>
              ${choices(
                STANDARDS.map((value) => ({ value, label: STANDARD_LABELS[value] ?? value })),
                values.standard,
              )}</select
            >${
              plan && values.standard !== shown.standard
                ? html`<div class="form-text">Câu hỏi và kết quả đã có của kế hoạch được giữ nguyên.</div>`
                : nothing
            }`,
        )}
        ${field(
          'plannedDate',
          dateField({
            id: 'plan_plannedDate',
            value: values.plannedDate,
            change: set('plannedDate'),
            ...bounds(AUDIT_PLAN_FIELDS, 'plannedDate'),
          }),
        )}
        ${field(
          'department',
          searchSelect({
            id: 'plan_department',
            items: departmentItems(),
            value: values.department,
            choose: set('department'),
            placeholder: '— Chọn phòng ban —',
          }),
        )}
        ${field(
          'auditorUid',
          searchSelect({
            id: 'plan_auditorUid',
            items: personItemsOf('', values.auditorUid),
            value: values.auditorUid,
            choose: set('auditorUid'),
            placeholder: '— Chưa chọn —',
          }),
        )}
        ${field(
          'scope',
          html`<textarea
            class="form-control"
            id="plan_scope"
            rows="2"
            .value=${live(values.scope)}
            @input=${type('scope')}
          ></textarea>`,
          'col-12',
        )}
      </div>`
    },
    save: {
      label: '💾 Lưu kế hoạch',
      run: async () => {
        // A name of blanks alone counts as empty. Returning false reports that nothing was saved.
        if (!values.name.trim() || !values.standard || !values.department || !values.plannedDate) {
          showToast('Nhập đủ trường bắt buộc', 'error')
          return false
        }
        // Asked before anything is written, so choosing another person leaves the store untouched.
        if (!(await isIndependent(values))) return false
        // For a new plan the last argument is undefined, which makes storePlan create it; for an
        // existing one it is the values seen on opening.
        await storePlan(place, values, plan && shown)
        showToast('Đã lưu kế hoạch', 'success')
      },
    },
  })
}

/** What goes with the plan: answers are the evidence of an audit, and its nonconformities refer to them. */
function lostWith(id: string) {
  const plan = planOf(id)
  const { answered } = countsOf(plan?.checklist ?? [])
  // Without answers there is nothing to warn of, and the question is asked without a text. Past
  // this line the plan is known to exist, since answers can only come from its checklist.
  if (!answered) return undefined
  const raised = allNCRs.filter(({ sourcePlanId }) => sourcePlanId === id).map(({ ncrCode }) => ncrCode)
  // With no entries raised, the second line is the number 0, which the filter drops.
  return [
    `Buổi đánh giá ${showDay(plan!.plannedDate)} đã có ${answered} câu trả lời: kết quả và bằng chứng mất hẳn, số liệu của năm ấy cũng giảm.`,
    raised.length && `${raised.join(', ')} được ghi từ buổi này sẽ không còn buổi đánh giá gốc.`,
  ]
    .filter(Boolean)
    .join('\n')
}

export async function deleteAuditPlan(id: string) {
  if (!isIsoAdmin()) return
  // Put together before asking, so the person reads what would be lost while they can still keep
  // the plan.
  const text = lostWith(id)
  if (!(await ask({ title: 'Xoá kế hoạch audit này?', text, yes: 'Xoá kế hoạch', no: 'Giữ lại', danger: true }))) return
  try {
    // Deletes the plan's document only; entries raised from it stay and keep its id as their
    // source.
    await deleteDoc(doc(db, ISO_AUDIT_PLANS, id))
    showToast('Đã xoá', 'success')
  } catch (error) {
    // A failed deletion is told in a toast and not thrown, so callers cannot tell it from success.
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

publish({ openAuditPlanModal, deleteAuditPlan })
