// The buttons by which a document goes on, their dialog, and who has which part in it.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { busyButton } from '#components/busy-button'
import { ask, openDialog } from '#components/dialog'
import { searchSelect } from '#components/fields/select'
import { showToast } from '#components/toast'
import { getDoerName, getPersonName } from '#iso/names'
import { openSignDocument } from '#iso/operations'
import { docOf, personOf, isIsoAdmin } from '#iso/page'
import { approverItemsOf, lastPerson, personItemsOf, rememberPerson } from '#iso/pickers/people'
import type { IsoDocument } from '#records/iso-documents'
import { cannotActNote } from '#records/personnel'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { revocableRoles, signedAfter, type Signer } from './core/signatures'
import { drafterOf, mayTake, type Step, turnOf } from './core/workflow'
import { revived, revokeSignature, signerOf, takeStep } from './steps'

/**
 * The wording of a step's dialog and the two questions it may ask. `next` adds the person picker,
 * `reason` makes the comment compulsory.
 */
interface StepForm {
  title: string
  save: string
  done: string
  /** Who comes next: what that person does, and the key under which the last one is remembered. */
  next?: { label: string; kind: 'reviewer' | 'approver' }
  /** Without a reason the drafter could correct nothing. */
  reason?: boolean
}
/**
 * Being a `Record<Step, …>`, it does not compile until a new step has its entry. `hand_over` is
 * the one with both `next` and `reason`; the code below uses a reason without `next` to recognise
 * the steps that send a document back.
 */
const forms: Record<Step, StepForm> = {
  submit: {
    title: '👀 Gửi xem xét',
    save: 'Gửi xem xét',
    done: '✅ Đã gửi xem xét',
    next: { label: 'Người xem xét', kind: 'reviewer' },
  },
  review_pass: {
    title: '✅ Ký xác nhận xem xét',
    save: 'Xác nhận & gửi phê duyệt',
    done: '✅ Đã gửi phê duyệt',
    next: { label: 'Người phê duyệt', kind: 'approver' },
  },
  review_reject: { title: '❌ Trả về người soạn', save: 'Trả về', done: 'Đã trả về người soạn', reason: true },
  approve: { title: '⚡ Phê duyệt & ban hành', save: 'Ban hành', done: '✅ Đã ban hành tài liệu' },
  final_reject: { title: '❌ Từ chối phê duyệt', save: 'Từ chối', done: 'Đã trả về người soạn', reason: true },
  take_back: { title: '↩️ Rút lại tài liệu đã gửi', save: 'Rút lại', done: 'Đã rút lại tài liệu', reason: true },
  hand_over: {
    title: '🔀 Chuyển cho người khác',
    save: 'Chuyển',
    done: '✅ Đã chuyển tài liệu',
    next: { label: 'Người nhận', kind: 'reviewer' },
    reason: true,
  },
}

export function openWfActionModal(id: string, step: Step) {
  const document = docOf(id)
  if (!document) return showToast('Không tìm thấy tài liệu', 'error')
  const signer = signerOf(document, step)
  // Where the step calls for a digital signature, signing takes the place of this dialog, and
  // `forms` is not used.
  if (signer) return openSignDocument(id, signer)
  const form = forms[step]
  const { next } = form
  const warning = step === 'approve' && revived(document)
  // Decides whose names are offered. The next person approves after `review_pass`, and also when a
  // document already waiting for approval is handed over; a document handed over while in review
  // lists people in general.
  const approves = step === 'review_pass' || (step === 'hand_over' && document.status === 'approved')
  const items = approves ? approverItemsOf(document) : personItemsOf()
  // A document that is sent again suggests its earlier reviewer, but not one who is missing from
  // the list by now: `find` then gives nothing and the next choice applies.
  const before = step === 'submit' && items.find(({ value }) => value === document.reviewerUid)?.value
  // First the earlier reviewer, then the person remembered for this kind and department, then
  // nobody. A hand-over starts with nobody chosen.
  let to = before || (next && step !== 'hand_over' && lastPerson(next.kind, document.department, items)) || ''
  let comment = ''
  openDialog({
    id: 'modalWfAction',
    title: form.title,
    body: () =>
      html`<p><b>${document.docCode}</b> — ${document.title}</p>
        ${warning ? html`<div class="alert alert-warning p-2">${warning}</div>` : nothing}
        ${
          form.next
            ? html`<span class="form-label k-req">${form.next.label}</span>${searchSelect({
                  id: step === 'submit' ? 'wfPickReviewer' : 'wfPickApprover',
                  label: form.next.label,
                  items,
                  value: to,
                  choose: (chosen) => (to = chosen),
                  placeholder: '— Chọn người —',
                })}`
            : nothing
        }
        <label class="w-100 mt-3"
          ><span class=${form.reason ? 'form-label k-req' : 'form-label'}>${form.reason ? 'Lý do' : 'Ý kiến'}</span
          ><textarea
            class="form-control"
            id="wfActionComment"
            rows="3"
            .value=${live(comment)}
            @input=${({ target }: Event) => (comment = (target as HTMLTextAreaElement).value)}
          ></textarea>
        </label>`,
    save: {
      label: form.save,
      danger: !!form.reason && !next,
      run: async () => {
        // Spaces alone are no reason. The message depends on whom the reason is for: the next
        // person or the drafter.
        if (form.reason && !comment.trim())
          throw new Error(next ? 'Ghi lý do chuyển' : 'Ghi lý do để người soạn biết mà sửa')
        // `shown` is the copy from when the dialog opened; `takeStep` refuses when the document
        // has changed since, so nobody signs off content he has not seen.
        await takeStep(id, step, { to, comment, shown: document })
        // Remembered after the step has succeeded, so a refused choice does not become the next
        // suggestion. A hand-over leaves the memory as it was.
        if (next && step !== 'hand_over') rememberPerson(next.kind, document.department, to)
        const writer = drafterOf(document)
        // The document now lies with its drafter. If he can no longer act, the step still stands,
        // but the message warns that an ISO administrator has to carry on.
        if (form.reason && !next && cannotActNote(personOf(writer)))
          return showToast(
            `${form.done}, nhưng ${getPersonName(writer)} đã nghỉ: quản trị ISO sẽ xử lý tiếp`,
            'warning',
          )
        showToast(next ? `${form.done} cho ${getPersonName(to)}` : form.done, 'success')
      },
    },
  })
}

const revokeLabels: Record<Signer, string> = { drafter: 'người soạn', reviewer: 'xem xét', approver: 'phê duyệt' }

/**
 * Asks first, with the consequences spelled out, then leaves the work to `revokeSignature`. The
 * success message comes after that has ended without an error.
 */
async function revoke(document: IsoDocument, role: Signer) {
  // Signatures given after this one fall with it. If drafter and reviewer have signed, revoking
  // the drafter's gives 1 here and a line about it; a 0 is dropped by the `filter(Boolean)` below.
  const later = signedAfter(document, role).length
  const text = [
    later && `${later} chữ ký theo sau cũng bị thu hồi.`,
    document.status === 'active'
      ? 'Tài liệu sẽ không còn hiệu lực cho tới khi được ban hành lại.'
      : 'Tài liệu quay về trước bước này.',
    document.status === 'active' &&
      document.mergedFromRevision &&
      'Lần soát xét trước cũng không tự có hiệu lực trở lại. Nếu chỉ cần sửa nội dung, hãy nhờ chủ tài liệu soát xét lại: bản này vẫn có hiệu lực trong lúc soạn.',
  ]
  const title = `Thu hồi chữ ký ${revokeLabels[role]} của ${document.docCode}?`
  if (
    !(await ask({ title, text: text.filter(Boolean).join('\n'), yes: 'Thu hồi chữ ký', no: 'Giữ lại', danger: true }))
  )
    return
  await revokeSignature(document.id, role)
  showToast('Đã thu hồi chữ ký', 'success')
}

/**
 * The order here is the order on the page, and the last value chooses the filled or the outlined
 * look. A new step must be added by hand: the type does not demand that each step has a button.
 */
const buttons: [step: Step, label: string, main: boolean][] = [
  ['submit', '👀 Gửi xem xét', true],
  ['review_pass', '✅ Ký xác nhận', true],
  ['review_reject', '❌ Trả về', false],
  ['approve', '⚡ Ban hành', true],
  ['final_reject', '❌ Từ chối', false],
  ['hand_over', '🔀 Chuyển người khác', false],
  ['take_back', '↩️ Rút lại', false],
]

/** `none`: what stands there without a button. */
export function renderWorkflowActions(
  document: IsoDocument,
  none: unknown = html`<span class="text-secondary">—</span>`,
) {
  // Someone who may not write sees no buttons, whatever part he has in the document.
  if (!me.writes) return none
  const actor = { uid: me.id, isAdmin: isIsoAdmin() }
  // Decides what is shown; `takeStep` makes its own checks, so a button from an outdated page does
  // not let a step through.
  const steps = buttons.filter(([step]) => mayTake(step, document, actor))
  const roles = revocableRoles(document, actor)
  // Either list is enough: a document may have no step for this person and still a signature that
  // he can revoke.
  if (!steps.length && !roles.length) return none
  return html`${steps.map(
    ([step, label, main]) =>
      html`<button
        type="button"
        class=${main ? 'btn btn-primary' : 'btn btn-outline-danger'}
        @click=${() => openWfActionModal(document.id, step)}
      >
        ${step === 'submit' && document.status === 'rejected' ? '🔁 Gửi lại' : label}
      </button> `,
  )}
  ${roles.map((role) => {
    const later = signedAfter(document, role).length
    const label = `🔄 Thu hồi chữ ký ${revokeLabels[role]}${later ? ` (cascade ${later})` : ''}`
    return busyButton(label, () => revoke(document, role), { look: 'btn btn-outline-secondary' })
  })}`
}

export function renderWorkflowRoles(document: IsoDocument) {
  // Roles without a person are left out, so a fresh draft may show its drafter alone. The one
  // whose turn it is gets his name from `getDoerName`, the others from `getPersonName`.
  const { reviewerUid, approverUid } = document
  const lines = [
    ['📝', drafterOf(document), 'Người soạn'],
    ['👀', reviewerUid, 'Người xem xét'],
    ['✅', approverUid, 'Người phê duyệt'],
  ].filter(([, uid]) => uid)
  return lines.length
    ? lines.map(
        ([sign, uid, label]) =>
          html`<div title=${label!}>${sign} ${uid === turnOf(document) ? getDoerName(uid) : getPersonName(uid)}</div>`,
      )
    : html`<span class="text-secondary">—</span>`
}

publish({ openWfActionModal })
