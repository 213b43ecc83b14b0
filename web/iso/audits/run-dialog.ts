// An internal audit as it is carried out, also on a phone: every answer is stored at once, and findings become entries of
// the register. Answers of other devices come in while it is open.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import { STANDARD_LABELS } from '#iso/constants'
import { getDeptName, getPersonName } from '#iso/names'
import { allNCRs, isOwner, planOf } from '#iso/page'
import { openNCRModal } from '#iso/nonconformities/ncr-dialog'
import type { AuditItem, AuditPlan } from '#records/iso-audits'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { type Answers, answersOf } from './answers'
import { countsOf, isFinding, mayRun, raisedFor, RESULTS, shownItems } from './core/audits'

/**
 * Runs one audit in a dialog: draws its questions, stores answers as they are given, and completes
 * the audit. A Run lasts as long as its dialog, while the Answers object in opened outlives it and
 * is taken up again at the next opening. Evidence waits in run.typing until leave passes it to
 * updateAuditCheck and on to the answers; a chosen result goes there directly. The conclusion is
 * stored only on completion. The plan is looked up by id at each step, because it may change or
 * vanish while the dialog is open.
 */
interface Run {
  id: string
  answers: Answers
  /** Evidence that is being typed, by question, with what stood there before. */
  typing: Map<number, { value: string; before: string }>
  /** Undefined until something is typed. */
  conclusion?: string
}

/**
 * Asked again just before an answer is handed over and before completion, since the plan may have
 * been completed or reassigned after the last drawing.
 */
const isEditable = (plan: AuditPlan) => me.writes && mayRun(plan, me.id, isOwner())

/** Of the audits opened on this page: what waits leaves when the network is back, also after the dialog has closed. */
const opened = new Map<string, Answers>()
/**
 * An audit that was deleted or may no longer be edited is skipped, but its entry stays in opened,
 * so waiting answers can still be listed when the dialog is shown.
 */
function retry(id: string) {
  const plan = planOf(id)
  if (plan && isEditable(plan)) void opened.get(id)?.send()
}
globalThis.addEventListener?.('online', () => [...opened.keys()].forEach(retry))

export function openAuditExecute(id: string) {
  const plan = planOf(id)
  if (!plan) return
  // Reopening an audit must find the same object, or answers still waiting from the earlier dialog
  // would drop out of sight.
  const answers = opened.get(id) ?? answersOf(id)
  opened.set(id, answers)
  const run: Run = { id, answers, typing: new Map() }
  openDialog({
    id: 'modalAuditExecute',
    title: `🔍 ${plan.name || 'Đánh giá nội bộ'}`,
    size: 'lg',
    cancel: 'Đóng',
    body: (dialog) => body(run, dialog),
    buttons: (dialog) => foot(run, dialog),
    closed: () => {
      // Text still in a field is handed over before the check for failures. Leave removes the
      // entry it handles, which a Map allows while its keys are being walked.
      for (const at of run.typing.keys()) leave(run, at)
      if (run.answers.failed)
        showToast('Còn câu trả lời chưa lưu được. Giữ trang này mở, hoặc mở lại buổi đánh giá khi có mạng.', 'warning')
    },
  })
  // Sends what an earlier opening of this audit may have left waiting, without a wait for the next
  // "online" event.
  retry(id)
}

/**
 * Waiting answers are laid over the stored ones only while the plan may be edited. Afterwards the
 * questions show what is stored, and late lists the waiting ones apart.
 */
const itemsOf = ({ answers }: Run, plan: AuditPlan) => shownItems(plan, isEditable(plan) ? answers.waiting : [])

function body(run: Run, dialog: Dialog) {
  const plan = planOf(run.id)
  if (!plan) return html`<p>Kế hoạch này đã bị xoá.</p>`
  const edits = isEditable(plan)
  // Only the conclusion can count as unsaved. Undefined means untouched, and typing the stored
  // text again counts as no change.
  dialog.changed = edits && run.conclusion !== undefined && run.conclusion !== (plan.conclusion ?? '')
  const items = itemsOf(run, plan)
  return html`<div class="d-flex flex-wrap gap-2 justify-content-between bg-body py-2 sticky-top" style="top:-1rem">
      <span
        ><b>${STANDARD_LABELS[plan.standard ?? ''] ?? plan.standard}</b> · ${getDeptName(plan.department)} · Người đánh
        giá: ${getPersonName(plan.auditorUid) || '—'} · Ngày: ${showDay(plan.plannedDate)}</span
      >
      <b role="status">${auditProgress(items)}</b>
    </div>
    ${edits ? nothing : late(run, plan)}
    ${items.length ? items.map((item, at) => block(run, plan, item, at, edits)) : html`<p>Kế hoạch này chưa có câu hỏi</p>`}
    <label class="form-label mt-3" for="auditConclusion">Kết luận</label>
    <textarea
      class="form-control"
      id="auditConclusion"
      rows="3"
      ?disabled=${!edits}
      .value=${live(run.conclusion ?? plan.conclusion ?? '')}
      @input=${({ target }: Event) => {
        run.conclusion = (target as HTMLTextAreaElement).value
        redraw()
      }}
    ></textarea>`
}

/** "Đã trả lời 3/10 · 1 phát hiện" */
export function auditProgress(items: readonly AuditItem[]) {
  // The part about findings is left out when there are none.
  const { answered, findings } = countsOf(items)
  return `Đã trả lời ${answered}/${items.length}${findings ? ` · ${findings} phát hiện` : ''}`
}

/** Answers that this device could not send before the audit was completed elsewhere, or given to another auditor. */
function late({ answers: { waiting } }: Run, plan: AuditPlan) {
  if (!waiting.length) return nothing
  const then =
    plan.status === 'completed' ? 'hoàn tất' : `được giao cho ${getPersonName(plan.auditorUid) || 'người khác'}`
  // A waiting result is shown by its label, evidence as it was typed. Positions count from 0, so
  // at = 4 is listed as question 5.
  return html`<div class="alert alert-warning k-lines">
    <b>Chưa kịp lưu từ máy này trước khi buổi đánh giá ${then}:</b>
    ${waiting
      .map(
        ({ at, field, value }) =>
          `Câu ${at + 1}: ${field === 'status' ? RESULTS[value as keyof typeof RESULTS] : value}`,
      )
      .join('\n')}
  </div>`
}

/**
 * Disabling the fieldset locks the result and evidence fields together. A result is passed on when
 * chosen, evidence only at the change event, normally on leaving the field. Names and ids carry
 * the question's position, which keeps the radio groups apart.
 */
function block(run: Run, plan: AuditPlan, item: AuditItem, at: number, edits: boolean) {
  const { clause, question, status = '', evidence = '' } = item
  // Answers are stored by themselves, also when the dialog closes: they are nothing that would be lost.
  return html`<fieldset
    class="border-bottom py-3"
    ?disabled=${!edits}
    @input=${(event: Event) => event.stopPropagation()}
  >
    <legend class="fs-6 mb-2">
      <small class="text-secondary d-block">Điều khoản ${clause}</small>${at + 1}. ${question}
    </legend>
    <div class="d-flex flex-wrap gap-2 mb-2" role="radiogroup" aria-label="Kết quả câu ${at + 1}">
      ${Object.entries(RESULTS).map(
        ([value, label]) =>
          html`<span
            ><input
              class="btn-check"
              type="radio"
              name="audit_${at}"
              id="audit_${at}_${value}"
              .checked=${live(status === value)}
              @change=${() => updateAuditCheck(run, at, 'status', value, status)}
            /><label class="btn btn-outline-secondary" for="audit_${at}_${value}">${label}</label></span
          >`,
      )}
    </div>
    <textarea
      class="form-control"
      rows="2"
      placeholder="Bằng chứng đã xem / ghi chú"
      aria-label="Bằng chứng câu ${at + 1}"
      .value=${unlessTyped(evidence)}
      @input=${({ target }: Event) => {
        const before = run.typing.get(at)?.before ?? evidence
        run.typing.set(at, { value: (target as HTMLTextAreaElement).value, before })
      }}
      @change=${() => leave(run, at)}
    ></textarea>
    ${_auditNcrSlotHtml(run, plan, item, at, edits)}
  </fieldset>`
}

/**
 * The entry is removed first, so when a change event is followed by closing or completing, the
 * second call finds nothing and the text isn't given twice. Text that ended up as it began isn't
 * given at all.
 */
function leave(run: Run, at: number) {
  const typed = run.typing.get(at)
  run.typing.delete(at)
  if (typed && typed.value !== typed.before) updateAuditCheck(run, at, 'evidence', typed.value, typed.before)
}

/**
 * Doesn't wait for the answer to be stored; the redraw follows at once, and the footer reports the
 * state of saving.
 */
function updateAuditCheck(run: Run, at: number, field: 'status' | 'evidence', value: string, before: string) {
  const plan = planOf(run.id)
  if (plan && isEditable(plan)) void run.answers.give({ at, field, value, before })
  redraw()
}

/**
 * Once an entry exists, its link takes the place of the button, so the same finding isn't offered
 * for a second one. Viewers see the links but not the button.
 */
function _auditNcrSlotHtml(run: Run, plan: AuditPlan, item: AuditItem, at: number, edits: boolean) {
  if (!isFinding(item)) return nothing
  // Entries are found by plan and question position, the pair that createNCRFromAudit writes into
  // source. Reordering the questions of a plan would attach them to the wrong ones.
  const raised = raisedFor(allNCRs, plan.id, at)
  if (raised.length)
    return html`<div class="mt-2">
      ⚠️ Đã lập:
      ${raised.map(
        ({ id, ncrCode }, nth) =>
          html`${nth ? ', ' : nothing}${button(ncrCode || 'NCR', () => openNCRModal(id), {
            look: 'btn btn-link p-0 align-baseline',
          })}`,
      )}
    </div>`
  return edits
    ? html`<button type="button" class="btn btn-outline-danger mt-2" @click=${() => createNCRFromAudit(plan, item, at)}>
        ⚠️ Lập phiếu sự không phù hợp
      </button>`
    : nothing
}

/** Above the audit, which shows the new number when the entry is saved. */
function createNCRFromAudit(plan: AuditPlan, { status, clause, question, evidence }: AuditItem, at: number) {
  // Drawn only for findings, so whatever isn't major is entered as minor. The source is what lets
  // the audit find this entry again.
  openNCRModal(null, {
    source: { sourcePlanId: plan.id, sourceItemIdx: at },
    values: {
      severity: status === 'major' ? 'major' : 'minor',
      clause,
      description: `${question}\n\n[Phát hiện trong đánh giá: ${plan.name}]`,
      evidence: evidence ?? '',
    },
  })
}

function foot(run: Run, dialog: Dialog) {
  const plan = planOf(run.id)
  if (!plan) return nothing
  // Tested before the right to edit, so that a completed audit says so instead of naming the
  // assigned auditor as the reason.
  if (plan.status === 'completed')
    return html`<span class="order-first me-auto"
      >Đã hoàn tất${plan.completedBy ? ` bởi ${getPersonName(plan.completedBy)}` : nothing} — chỉ xem.</span
    >`
  if (!isEditable(plan))
    return html`<span class="order-first me-auto">Chỉ người đánh giá được giao mới ghi kết quả — bạn đang xem.</span>`
  // Here send is taken off its object and used as a click handler, so it must work without "this"
  // and ignore the event it receives.
  const { state, failed, send } = run.answers
  return html`<span class="order-first me-auto" role="status"
      ><span class=${failed ? 'text-danger' : 'text-secondary'}>${state || 'Mỗi lần chọn được tự lưu'}</span>${
        failed ? html` <button type="button" class="btn btn-link p-0" @click=${send}>↻ Thử lại</button>` : nothing
      }</span
    >${busyButton('✅ Hoàn tất đánh giá', () => completeAuditExecution(run, dialog))}`
}

async function completeAuditExecution(run: Run, dialog: Dialog) {
  // Comes before the counting, so evidence still in a field is part of what is completed.
  for (const at of run.typing.keys()) leave(run, at)
  const plan = planOf(run.id)
  if (!plan || !isEditable(plan)) return
  const items = itemsOf(run, plan)
  // With 10 questions and 8 answered this is 2.
  const open = items.length - countsOf(items).answered
  // Both tests sit in one filter because the lookup needs the position in the full list; picking
  // out the findings first would renumber them.
  const bare = items.filter((item, at) => isFinding(item) && !raisedFor(allNCRs, plan.id, at).length).length
  // A count of 0 makes its entry 0, which the filter drops. With no lines left, the audit is
  // completed without a question.
  const lines = [
    open && `• ${open} câu CHƯA trả lời`,
    bare && `• ${bare} phát hiện chưa lập phiếu sự không phù hợp`,
  ].filter(Boolean)
  if (lines.length) {
    const text = `${lines.join('\n')}\n\nSau khi hoàn tất, kết quả không sửa được nữa. Tiếp tục?`
    if (!(await ask({ title: 'Hoàn tất đánh giá khi còn:', text, yes: 'Hoàn tất' }))) return
  }
  try {
    // An emptied conclusion is kept as empty, since only undefined falls back to the stored text.
    // The dialog closes after this has succeeded; on an error it stays open with everything typed.
    await run.answers.complete((run.conclusion ?? plan.conclusion ?? '').trim())
    showToast('✅ Đã hoàn tất đánh giá', 'success')
    dialog.close()
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

publish({ openAuditExecute })
