// The document editor: four steps in one dialog, for a new document and for a stored one.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import type { Dialog } from '#components/dialog'
import { formsOpenBy, openFieldForm } from '#components/forms/field-form'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { codeOf } from '#iso/documents/core/codes'
import { mayEdit } from '#iso/documents/core/workflow'
import { uploadProgress } from '#iso/documents/files'
import { allDocs, docOf, isIsoAdmin } from '#iso/page'
import { networkIsAway } from '#utils/network'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { codeKey } from '#utils/text'
import { analysePdf, citingStep } from './citing-step'
import { keepDraft } from './draft-entry'
import { filesStep } from './files-step'
import { type DocForm, formOf, hasPdf, isIssued, newForm } from './form'
import { generalStep } from './general-step'
import { saveDocument } from './save'
import { sendingSummary } from './sending-step'

/**
 * A name's place plus one is its step number. The chain of conditions in `open` picks the contents
 * by the same numbers, so a step that is added or moved must change in both.
 */
const steps = ['Thông tin chung', 'Tệp & phụ lục', 'Trích dẫn', 'Tóm tắt & gửi']
const LAST = steps.length

/**
 * The keys are field names of DocForm and also the marks put into `form.wrong`; the values are the
 * labels that the message lists. A field named here must hold text, as isComplete trims it.
 */
const required = {
  docCode: 'Mã tài liệu',
  currentVersion: 'Số lần soát xét',
  title: 'Tên tài liệu',
  effectiveDate: 'Ngày ban hành',
} as const

/** The first step has all that it needs. */
function isComplete(form: DocForm): boolean {
  const missing = (Object.keys(required) as (keyof typeof required)[]).filter((name) => !form[name].trim())
  // A new set drops the marks of the previous check, so a field filled meanwhile is no longer red.
  form.wrong = new Set(missing)
  const code = codeOf(form.docCode)
  // The code is compared with other documents once nothing is missing, and just for a new
  // document: a stored one would meet itself in `allDocs`.
  if (missing.length) showToast(`Còn thiếu: ${missing.map((name) => required[name]).join(', ')}`, 'error')
  else if (!form.shown && allDocs.some(({ docCode }) => codeKey(docCode) === codeKey(code))) {
    form.wrong.add('docCode')
    showToast(`Mã tài liệu "${code}" đã có trong hệ thống`, 'error')
  }
  // Needed here because `go` returns before its own redraw when the check fails, and the marks
  // would stay unseen.
  redraw()
  return !form.wrong.size
}

function go(form: DocForm, step: number, dialog: Dialog, force = false) {
  // A step outside the range is pulled back into it: 0 becomes 1 and 5 becomes 4.
  const next = Math.min(LAST, Math.max(1, step))
  // Going forward from the first step of a new document needs that step complete. A stored
  // document moves freely, and `force` skips the check for callers that have already decided where
  // to go.
  if (!force && !form.shown && form.step === 1 && next > 1 && !isComplete(form)) return
  form.step = next
  redraw()
  dialog.element.querySelector('.modal-body')?.scrollTo(0, 0)
}

/**
 * Shared by typedIn and formsOpenBy below: what is typed into document "d" is kept as
 * "iso-document/d", and into a new one as "iso-document/", whose empty id opens a new form.
 */
const FORM = 'iso-document/'
/** Files are chosen anew; `shown` comes back, too, or what colleagues changed meanwhile would count as changed here. */
const typedIn = (form: DocForm) => ({
  name: `${FORM}${form.shown?.id ?? ''}`,
  read: () => {
    // JSON can hold neither a File nor a Set, so these are left out, as is the file of an annex.
    // The round trip also detaches the copy from the form, which goes on changing.
    const { pdf: _, soft: __, wrong: ___, ...rest } = form
    const annexes = form.annexes.map(({ file: ____, ...annex }) => annex)
    return JSON.parse(JSON.stringify({ ...rest, annexes })) as Omit<DocForm, 'pdf' | 'soft' | 'wrong'>
  },
  // Assigns into the live form, which the dialog already draws from; the fields left out by `read`
  // keep what they have.
  restore: (kept: Omit<DocForm, 'pdf' | 'soft' | 'wrong'>) => Object.assign(form, kept),
})

const saveLabels = { draft: '💾 Lưu nháp', submit: '👀 Lưu & Gửi xem xét', direct: '⚡ Ban hành ngay' }

function open(form: DocForm) {
  // Taken before anything is typed, as the measure of whether the form has changed.
  const start = JSON.stringify(form)
  const analyse = (silent: boolean) => analysePdf(form, silent)
  const body = (dialog: Dialog) => {
    // Step and marks are levelled first, since moving between steps is no change; a Set is written
    // as {} in JSON, hence the empty object. Once true, it stays true even if the old text is
    // typed back.
    dialog.changed ||= JSON.stringify({ ...form, step: 1, wrong: {} }) !== start || !!form.pdf || !!form.soft
    return html`<nav class="k-tabs nav nav-pills mb-3 px-0" aria-label="Các bước">
        ${steps.map(
          (name, at) =>
            html`<button
              type="button"
              class=${at + 1 === form.step ? 'nav-link active' : 'nav-link'}
              aria-current=${at + 1 === form.step ? 'step' : nothing}
              @click=${() => go(form, at + 1, dialog)}
            >
              ${at + 1 < form.step ? '✓' : at + 1} ${name}
            </button>`,
        )}
      </nav>
      ${
        form.step === 1
          ? generalStep(form)
          : form.step === 2
            ? filesStep(form, analyse)
            : form.step === 3
              ? citingStep(form, () => analyse(false))
              : sendingSummary(form)
      }`
  }
  const dialog = openFieldForm(typedIn(form), {
    id: 'modalCreateDoc',
    title: form.shown ? `✏️ Sửa ${form.shown.docCode ?? 'tài liệu'}` : '+ Tạo tài liệu ISO mới',
    size: 'xl',
    body,
    buttons: (one) =>
      html`${form.step > 1 ? button('← Quay lại', () => go(form, form.step - 1, one)) : nothing}
      ${form.step < LAST ? button('Tiếp →', () => go(form, form.step + 1, one)) : nothing}`,
    save: {
      // A getter, because the mode may change while the dialog is open and the label has to follow
      // it.
      get label() {
        return isIssued(form) ? '💾 Lưu tài liệu' : saveLabels[form.mode]
      },
      // Read anew as well, so that the upload progress is current whenever the text is drawn.
      get busy() {
        return `Đang lưu… ${uploadProgress()}`
      },
      run: async (one) => {
        if (!isComplete(form)) {
          go(form, 1, one, true)
          return false
        }
        // A draft may lack its PDF, and so may a document already issued. Sending or issuing needs
        // one, newly chosen or stored.
        if (form.mode !== 'draft' && !isIssued(form) && !hasPdf(form)) {
          showToast('Gửi đi cần tệp PDF bản chính thức — thêm ở bước 2', 'error')
          go(form, 2, one, true)
          return false
        }
        const { name, read } = typedIn(form)
        // Just a new draft waits on the device. Changes to a stored document, or a form to be sent
        // on, go to saveDocument even without a network.
        const waits = networkIsAway() && !form.shown && form.mode === 'draft'
        // Both ways answer with the text to show; a failure throws before the toast.
        showToast(await (waits ? keepDraft(form, { name, state: read() }) : saveDocument(form)), 'success')
      },
    },
  })
  return { dialog, form }
}

function refuse(why: string): undefined {
  showToast(why, 'error')
  return undefined
}

export function openCreateDocModal() {
  // This check must come first: newForm reads `me.record` without testing it.
  if (!me.record) return refuse('Vui lòng đăng nhập')
  return open(newForm())
}

/** Undefined where the person may not. */
export function openEditDoc(id: string) {
  const document = docOf(id)
  if (!document) return refuse('Không tìm thấy tài liệu')
  if (!mayEdit(document, { uid: me.id, isAdmin: isIsoAdmin() }))
    return refuse('Chỉ quản trị ISO, hoặc người soạn khi tài liệu còn là nháp hay bị trả về, mới sửa được')
  return open(formOf(document))
}

/** The editor at its annexes. */
export function openAttachmentsEditor(id: string) {
  const opened = openEditDoc(id)
  if (!opened) return
  go(opened.form, 2, opened.dialog, true)
  // `go` has just scrolled the dialog to its top, and the list has to be drawn before it can be
  // found, so the scroll waits 120 ms.
  setTimeout(
    () => document.getElementById('docAttachmentsList')?.scrollIntoView({ behavior: 'smooth', block: 'center' }),
    120,
  )
}

formsOpenBy(FORM, (id) => (id ? openEditDoc(id) : openCreateDocModal()))
publish({ openCreateDocModal, openEditDoc, openAttachmentsEditor })
