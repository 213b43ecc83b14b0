// The dialog in which a document is signed: its pages with the places for the signature, and who gets it next.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { type Dialog, openDialog } from '#components/dialog'
import { isIsoAdmin } from '#iso/page'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { searchSelect } from '#components/fields/select'
import { showToast } from '#components/toast'
import type { Signer } from '#iso/documents/core/signatures'
import { mayTake } from '#iso/documents/core/workflow'
import { revived, signedSteps } from '#iso/documents/steps'
import { approverItemsOf, lastPerson, personItemsOf } from '#iso/pickers/people'
import { fetchStored } from '#iso/viewers/stored-file'
import { ISO_DOCUMENTS, type IsoDocument } from '#records/iso-documents'
import { db, doc, getDocFromServer } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { openPdf } from '#utils/papers/pdf-reading'
import { isPlacing, type SignContext } from './context'
import { listenForDrags, placeBoxAtClick, redrawSignOverlay, renderSignPage } from './pages'
import { openUserSignatureModal, signaturePicture } from './signature'
import { SignTimer } from './sign-timer'
import { executeSignDocument, finalizeDrafterSubmit, finalizeReviewerSubmit, START } from './run'

const titles: Record<Signer, string> = {
  drafter: '✍️ Ký số và gửi xem xét',
  reviewer: '✍️ Ký số xác nhận xem xét',
  approver: '✍️ Ký số phê duyệt & ban hành',
}

/**
 * The people who may be chosen for the next step. prepare uses the list to suggest somebody and
 * next to fill the select, so both work from the same choice.
 */
const offeredAfter = (role: Signer, document: IsoDocument) =>
  role === 'drafter' ? personItemsOf() : approverItemsOf(document)

/** What is signed is the document as the server has it now. */
async function prepare(id: string, role: Signer): Promise<SignContext> {
  // Reads from the server rather than the local cache, which could still show a step that somebody
  // has already taken.
  const found = await getDocFromServer(doc(db, ISO_DOCUMENTS, id))
  if (!found.exists()) throw new Error('Không tìm thấy tài liệu')
  const document = { ...found.data(), id } as IsoDocument
  // Checked before the file is fetched, so nobody waits for a PDF he may not sign.
  if (!mayTake(signedSteps[role], document, { uid: me.id, isAdmin: isIsoAdmin() }))
    throw new Error('Tài liệu vừa được chuyển bước, hoặc không chờ bạn nữa.')
  if (!document.pdfUrl) throw new Error('Gửi đi cần tệp PDF bản chính thức — thêm trong phần sửa tài liệu')
  const pdf = await fetchStored({ url: document.pdfUrl, path: document.pdfPath })
  const pdfDoc = await openPdf(pdf)
  // Also gives 'approver' for an approver, but his `to` stays empty below, so the value has no
  // effect there.
  const next = role === 'drafter' ? 'reviewer' : 'approver'
  const offered = offeredAfter(role, document)
  // The state shared by the dialog, the pages and the signing run. Page sizes start empty and fill
  // as pages are drawn; signedResult stays null until a signature has succeeded. The next person
  // is the one named in the document, or else what lastPerson suggests. At renderScale 1.5 a page
  // 600 points wide is shown 900px wide.
  return {
    doc: document,
    role,
    pdf,
    pdfDoc,
    totalPages: pdfDoc.numPages,
    currentPage: 1,
    renderScale: 1.5,
    pageWidths: {},
    pageHeights: {},
    signatures: [],
    dragging: null,
    resizing: null,
    signedResult: null,
    to: role === 'approver' ? '' : document[`${next}Uid`] || lastPerson(next, document.department, offered),
    comment: '',
    button: { does: 'sign', label: START },
    line: '',
    left: new AbortController(),
  }
}

/**
 * signCtx is set only after prepare has fetched everything. Until then this flag keeps a second
 * press from opening another dialog; finally clears it after a failure too, so the next attempt is
 * not blocked.
 */
let opening = false
export async function openSignDocument(id: string, role: Signer) {
  if (opening || modules.signCtx) return
  opening = true
  try {
    show(await prepare(id, role))
  } catch (error) {
    console.error('[sign]', error)
    showToast(`Không mở được phần ký số: ${reasonOf(error)}`, 'error')
  } finally {
    opening = false
  }
}

function show(context: SignContext) {
  // Published before the dialog opens, because the overlay, the page drawing and the signing run
  // all find their context through modules.signCtx.
  publish({ signCtx: context })
  openDialog({
    id: 'modalSignDoc',
    title: titles[context.role],
    size: 'xl',
    body: (self) => view(context, self),
    // Aborting ends a wait for the signer and keeps executeSignDocument from going on. Once
    // signCtx is null, a page still being drawn sees that its context is gone and leaves the
    // canvas alone.
    closed() {
      context.left.abort()
      SignTimer.hide()
      void context.pdfDoc.destroy()
      publish({ signCtx: null })
    },
  })
  listenForDrags()
  // Waits for a frame, so that the canvas and the overlay are in the page when renderSignPage
  // looks them up by id.
  requestAnimationFrame(() => void renderSignPage(1))
}

/**
 * The button's `does` decides what a press means. An approver does not come by 'submit': his step
 * follows the signature directly, and a failure sets his button back to 'sign'.
 */
function press(context: SignContext, dialog: Dialog) {
  const { does } = context.button
  if (does === 'close') return dialog.close()
  if (does === 'sign') return void executeSignDocument()
  void (context.role === 'drafter' ? finalizeDrafterSubmit() : finalizeReviewerSubmit())
}

/** The main button stands above the pages: the time panel of the technical staff covers the foot. */
function view(context: SignContext, dialog: Dialog) {
  const { doc: document, button, line, role, signedResult, totalPages } = context
  // Keeps the number between 1 and the last page, and draws nothing if it stays the same: on page
  // 1, going back gives 0, which becomes 1. renderSignPage changes currentPage at once, so two
  // quick presses on page 2 lead to page 4 even if page 3 was not finished.
  const turn = (by: number) => {
    const number = Math.min(totalPages, Math.max(1, context.currentPage + by))
    if (number !== context.currentPage) void renderSignPage(number)
  }
  const turner = (label: string, by: number) =>
    html`<button type="button" class="btn btn-sm btn-outline-secondary" @click=${() => turn(by)}>${label}</button>`
  // Revived documents bring a warning to the approver, and only while he has not yet signed.
  const warning = role === 'approver' && !signedResult && revived(document)
  // The overlay comes from the template below, so its boxes must wait for the next frame.
  requestAnimationFrame(redrawSignOverlay) // drawn apart, for whoever drags a box
  // Boxes that are merely placed do not count as a change; a running request or a signature not
  // yet passed on does.
  dialog.changed = button.does !== 'close' && (!!button.busy || !!signedResult) // leaving would lose a signature
  // The page number, the canvas's size and the boxes are written from outside this template. It
  // has no bindings at those places, so drawing the view again leaves them as they are. The form
  // for the next person shows only between a successful signature and its submission.
  return html`<p class="mb-2"><b>${document.docCode}</b> — ${document.title}</p>
    ${warning ? html`<div class="alert alert-warning p-2 mb-2">${warning}</div>` : nothing}
    ${
      isPlacing(context) && !signaturePicture()
        ? html`<div class="alert alert-warning p-2 mb-2">
            Bạn chưa có ảnh chữ ký.
            <button type="button" class="btn btn-sm btn-outline-secondary" @click=${openUserSignatureModal}>
              Tải ảnh chữ ký
            </button>
          </div>`
        : nothing
    }
    ${signedResult && role !== 'approver' && button.does !== 'close' ? next(context) : nothing}
    <div class="k-bar align-items-center mb-2">
      <button
        type="button"
        id="btnExecSign"
        class=${button.does === 'close' ? 'btn btn-success' : 'btn btn-primary'}
        ?disabled=${!!button.busy}
        aria-busy=${!!button.busy}
        @click=${() => press(context, dialog)}
      >
        ${button.label}
      </button>
      <span role="status" id="signStatus"
        >${line || 'Bấm đúp vào trang để đặt ô ký; kéo để dời, kéo góc để đổi cỡ.'}</span
      >
    </div>
    <div class="k-bar align-items-center mb-2">
      <span class=${totalPages > 1 ? 'k-bar align-items-center' : 'd-none'}>
        ${turner('◀ Trang trước', -1)}<span id="signPageInfo"></span>${turner('Trang sau ▶', 1)}
      </span>
      <select
        class="form-select form-select-sm w-auto"
        id="signBoxType"
        aria-label="Loại ô ký"
        ?hidden=${!isPlacing(context)}
      >
        <option value="main">Chữ ký chính</option>
        <option value="initial">Ký nháy</option>
      </select>
    </div>
    <div class="k-scroll border bg-body-secondary" style="height:60vh">
      <div class="position-relative mx-auto" style="width:max-content">
        <canvas id="signCanvas" class="d-block" style="touch-action:manipulation" @dblclick=${placeBoxAtClick}></canvas>
        <div id="signOverlay" class="position-absolute top-0 start-0" style="pointer-events:none"></div>
      </div>
    </div>`
}

/**
 * Both fields write straight into the context, where submit reads them; nothing is collected from
 * the form when sending. An empty choice is refused by the finalizers, while the comment may stay
 * blank.
 */
function next(context: SignContext) {
  const label = context.role === 'drafter' ? 'Người xem xét' : 'Người phê duyệt'
  // live compares with what the input really holds, not with the value drawn last. Typing changes
  // the input without a new drawing, and a plain binding could miss the difference.
  return html`<div class="row g-2 mb-2">
    <div class="col-12 col-md-5">
      <span class="form-label k-req">${label}</span>${searchSelect({
        id: context.role === 'drafter' ? 'signReviewerSelect' : 'signApproverSelect',
        label,
        items: offeredAfter(context.role, context.doc),
        value: context.to,
        choose: (id) => (context.to = id),
        placeholder: '— Chọn người —',
      })}
    </div>
    <label class="col-12 col-md-7"
      ><span class="form-label">Ý kiến</span
      ><input
        class="form-control"
        id="signReviewerComment"
        .value=${live(context.comment)}
        @input=${({ target }: Event) => (context.comment = (target as HTMLInputElement).value)}
    /></label>
  </div>`
}
