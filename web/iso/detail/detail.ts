// A controlled document as every list opens it: its PDF and where it stands, files, readers, history, and what can be done.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { type Dialog, openDialog } from '#components/dialog'
import { tabBar } from '#components/page/frame'
import { openMenu } from '#components/page/menu'
import { inAddress } from '#components/page/place'
import { empty, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { renderLevelBadge, renderStandardsBadges, statusBadge } from '#iso/badges'
import { TYPE_LABELS } from '#iso/constants'
import { reviewDaysLeft } from '#iso/documents/core/review-day'
import { mayDelete, mayEdit } from '#iso/documents/core/workflow'
import { openAttachmentsEditor, openEditDoc } from '#iso/editor/editor'
import { ackReadDocument, isUnread } from '#iso/documents/reading'
import { mayReassign, openReassignDoc } from '#iso/documents/reassign'
import {
  mayStartRevision,
  canAddHistory,
  deleteDocument,
  markExpired,
  openHistoricalVersionModal,
  openNewVersionModal,
  pendingRevisionOf,
} from '#iso/documents/revisions'
import { renderWorkflowActions, renderWorkflowRoles } from '#iso/documents/step-actions'
import { getDeptName, getDocLevel, getDocStandards, getPersonName, isForAll } from '#iso/names'
import { allVersions, docOf, loaded, isIsoAdmin } from '#iso/page'
import { PdfViewer } from '#iso/viewers/pdf-viewer'
import type { IsoDocument } from '#records/iso-documents'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { openVersionCompare } from './compare'
import { downloadDocFile, downloadDocPdfWithWatermark, isOpenStatus } from './downloads'
import { annexFrame, historyFrame, qrFrame, readerFrame, recordFrame, versionFrame } from './frames'
import { documentStatusNote } from './status-note'

/**
 * Each key serves three times: as the tab, as the id of the panel below it, and in the comparisons
 * in content(). A key that content() does not compare falls through to the document tab.
 */
const groups = [
  { key: 'dtMain', label: '📄 Tài liệu' },
  { key: 'dtFiles', label: '📎 Phụ lục & hồ sơ' },
  { key: 'dtDist', label: '📢 Phân phối' },
  { key: 'dtHistory', label: '🕒 Lịch sử & nhật ký' },
]

/**
 * One detail dialog at a time: this variable, the viewer and openId are shared by all openings,
 * and the closing code checks this one to know whether they are still its own.
 */
let open: Dialog | undefined
const viewer = new PdfViewer('detailPdf')

const fileOf = ({ pdfPath, pdfUrl }: IsoDocument) => pdfPath ?? pdfUrl ?? ''
/** Loaded once for each stored file: it takes seconds. */
function showPdf(doc: IsoDocument) {
  // The key joins document and file, because content() calls this at every draw of the first tab.
  // While the key is unchanged nothing is loaded again; when a new PDF is stored, d1|a.pdf becomes
  // d1|b.pdf and the viewer follows.
  const key = `${doc.id}|${fileOf(doc)}`
  if (viewer.shownFor !== key) void viewer.load(key, doc.pdfUrl ? { url: doc.pdfUrl, path: doc.pdfPath } : undefined)
}

/**
 * An empty value drops the whole line, so callers can pass whatever they have. An array is truthy
 * even when empty, which is why side() checks the length of the related documents itself and joins
 * the clauses into text.
 */
const fact = (name: string, value: unknown) =>
  value
    ? html`<dt>${name}</dt>
        <dd>${value}</dd>`
    : nothing
function standardsOf(doc: IsoDocument) {
  const codes = getDocStandards(doc)
  return codes.length ? (isForAll(codes) ? 'Toàn hệ thống (IMS)' : renderStandardsBadges(codes)) : ''
}
function side(doc: IsoDocument) {
  // Ids that no longer lead to a known document are dropped, so each button drawn below has
  // something to open.
  const related = (doc.relatedDocs ?? []).map(docOf).filter((one) => one !== undefined)
  return html`${documentStatusNote(doc)}
    <dl class="k-facts">
      ${fact('Loại', TYPE_LABELS[doc.type ?? ''] ?? doc.type)} ${fact('Chủ tài liệu', getPersonName(doc.owner))}
      ${fact('Điều khoản', (doc.isoClauses ?? []).join(', '))} ${fact('Mô tả', doc.description)}
      ${fact('Thay đổi', doc.changeNote)} ${fact('Người thực hiện', renderWorkflowRoles(doc))}
      ${fact('Tiêu chuẩn', standardsOf(doc))}
      ${
        related.length
          ? fact(
              'Liên quan',
              related.map(
                (one) =>
                  html`<button
                    type="button"
                    class="btn btn-link p-0 d-block text-start text-wrap"
                    @click=${() => openDocDetail(one.id)}
                  >
                    ${one.docCode} — ${one.title}
                  </button>`,
              ),
            )
          : nothing
      }
    </dl>`
}

const summary = (doc: IsoDocument) =>
  html`<div class="d-flex flex-wrap gap-2 align-items-center mb-2" id="docDetailSummary">
    ${renderLevelBadge(getDocLevel(doc))} ${statusBadge(doc.status)}
    ${doc.revisionOfDocId ? html`<span class="badge text-bg-warning">Bản soát xét</span>` : nothing}
    <span>Lần soát xét ${doc.currentVersion || '—'}</span>
    ${doc.effectiveDate ? html`<span>· Ban hành ${showDay(doc.effectiveDate)}</span>` : nothing}
    ${doc.department ? html`<span>· ${getDeptName(doc.department)}</span>` : nothing}
  </div>`

function download(doc: IsoDocument) {
  // Without a stored PDF there is nothing to offer. Otherwise the status decides: an open one
  // gives the file itself, any other gives it through the watermarked download.
  if (!doc.pdfUrl) return nothing
  return isOpenStatus(doc.status)
    ? html`<button
        type="button"
        class="btn btn-sm btn-outline-secondary"
        @click=${() => downloadDocFile(doc.id, 'pdf')}
      >
        ⤓ Tải về
      </button>`
    : html`<button
        type="button"
        class="btn btn-sm btn-outline-secondary"
        @click=${() => downloadDocPdfWithWatermark(doc.id)}
      >
        ⤓ Tải kèm watermark
      </button>`
}

function content(doc: IsoDocument, group: string) {
  const button = (label: string, click: () => unknown) =>
    html`<button type="button" class="btn btn-sm btn-outline-secondary" @click=${click}>${label}</button>`
  if (group === 'dtFiles') {
    // Two separate conditions: the workflow must allow this person to edit this document, and the
    // person must be able to write at all.
    const edit = mayEdit(doc, { uid: me.id, isAdmin: isIsoAdmin() }) && me.writes
    return [
      annexFrame(doc, edit ? button('✏️ Sửa phụ lục', () => openAttachmentsEditor(doc.id)) : nothing),
      recordFrame(doc),
    ]
  }
  if (group === 'dtDist')
    return html`<div class="row g-3">
      <div class="col-lg-7">${readerFrame(doc)}</div>
      <div class="col-lg-5">${qrFrame(doc)}</div>
    </div>`
  if (group === 'dtHistory') {
    const versions = allVersions.some(({ parentDocId }) => parentDocId === doc.id)
    const actions = html`${versions ? button('⇄ So sánh', () => openVersionCompare(doc.id)) : nothing}
    ${canAddHistory(doc) && me.writes ? button('+ Thêm bản lịch sử', () => openHistoricalVersionModal(doc.id)) : nothing}`
    return [versionFrame(doc, actions), historyFrame(doc)]
  }
  // Reached for the first tab only, so drawing the other tabs starts no PDF load. The load is
  // begun before the view is drawn and is not awaited.
  showPdf(doc)
  return html`<div class="row g-3">
    <div class="col-lg-8 order-2 order-lg-1">${viewer.view(download(doc))}</div>
    <div class="col-lg-4 order-1 order-lg-2">${side(doc)}</div>
  </div>`
}

const mayRevise = (doc: IsoDocument) => doc.status === 'active' && me.writes && mayStartRevision(doc)
/** Its owner was sent here to look it through again. */
const isDue = (doc: IsoDocument) => (reviewDaysLeft(doc) ?? Infinity) <= 30 && !pendingRevisionOf(doc.id)

/** What is done seldom. */
function further(doc: IsoDocument, dialog: Dialog) {
  const writes = me.writes
  const actor = { uid: me.id, isAdmin: isIsoAdmin() }
  // Wraps work that takes the document away from here. The dialog closes only when the work
  // reports true, so it stays open after a false.
  const leave = (work: (id: string) => Promise<boolean>) => async () => {
    if (await work(doc.id)) dialog.close()
  }
  // Each entry is either an item or false, and the filter removes exactly false. That is why
  // softUrl is turned into a boolean: an undefined or empty one would pass the filter and reach
  // the menu as an entry. Revising is listed here only while it is not due; when it is due, the
  // footer shows it as a button of its own, so it never appears twice.
  return [
    !!doc.softUrl && { label: '📝 Tải file Word/Excel', run: () => downloadDocFile(doc.id, 'soft') },
    mayRevise(doc) && !isDue(doc) && { label: '🔁 Soát xét mới', run: () => openNewVersionModal(doc.id) },
    writes && mayReassign() && { label: '🏢 Đổi phòng ban / chủ tài liệu', run: () => openReassignDoc(doc.id) },
    writes &&
      actor.isAdmin &&
      doc.status === 'active' && { label: '📛 Đánh dấu hết hiệu lực', run: leave(markExpired), apart: true },
    writes &&
      mayDelete(doc, actor) && { label: '🗑️ Xóa tài liệu', run: leave(deleteDocument), danger: true, apart: true },
  ].filter((item) => item !== false)
}

/** The viewer follows by itself: whoever has read the earlier file would decide on one that he has not. */
const replaced = (doc: IsoDocument, read: string) =>
  doc.pendingFor === me.id && fileOf(doc) !== read
    ? html`<p class="alert alert-warning py-2" role="status">
        ⚠️ Tệp PDF vừa được thay từ lúc bạn mở tài liệu này. Đọc lại bản mới trước khi quyết định.
      </p>`
    : nothing

let openId = ''
export function openDocDetail(id: string) {
  const shown = docOf(id)
  if (!shown) return showToast('Không tìm thấy tài liệu', 'error')
  // Remembers the file as it was on opening. The viewer moves on to a replaced file by itself, and
  // comparing with this value is how replaced() can warn the person whose decision is pending.
  const read = fileOf(shown)
  // The earlier dialog goes first, while open still points to it, so its closing code can release
  // the viewer and the published id before the new dialog claims them.
  open?.close()
  let group = 'dtMain'
  // Looked up anew at each draw and not kept, so the dialog follows changes to the document and
  // notices when it is deleted.
  const doc = () => docOf(id)
  const dialog = openDialog({
    id: 'modalDocDetail',
    size: 'xl',
    guard: false,
    // A getter, so that the title too is made from the document as it is when read, not as it was
    // on opening.
    get title() {
      return html`${doc()?.docCode} — ${doc()?.title}`
    },
    body: () => {
      const now = doc()
      if (!now) return empty(loaded.has('docs') ? 'Tài liệu này vừa bị xoá' : 'Không tìm thấy tài liệu')
      return html`${summary(now)} ${replaced(now, read)}
        ${tabBar(groups, group, (key) => {
          group = key
          dialog.element.querySelector('.modal-body')?.scrollTo(0, 0)
          redraw()
        })}
        <div class="pt-3" id=${group}>${content(now, group)}</div>`
    },
    // A document that has vanished gets no buttons, since every action here would need it. The
    // menu button is likewise left out when further() returns no items.
    buttons: (one) => {
      const now = doc()
      if (!now) return nothing
      const edit = me.writes && mayEdit(now, { uid: me.id, isAdmin: isIsoAdmin() })
      const items = further(now, one)
      return html`${
        items.length
          ? html`<button
              type="button"
              class="btn btn-outline-secondary"
              aria-haspopup="menu"
              @click=${(event: Event) => openMenu(event, items)}
            >
              ⋯ Thêm
            </button>`
          : nothing
      }
      ${edit ? html`<button type="button" class="btn btn-outline-secondary" @click=${() => openEditDoc(id)}>✏️ Sửa</button>` : nothing}
      ${
        mayRevise(now) && isDue(now)
          ? html`<button type="button" class="btn btn-outline-secondary" @click=${() => openNewVersionModal(id)}>
              🔁 Soát xét mới
            </button>`
          : nothing
      }
      ${renderWorkflowActions(now, nothing)}
      ${me.writes && isUnread(now) ? busyButton('✅ Đã đọc và hiểu', () => ackReadDocument(id)) : nothing}`
    },
    closed: () => {
      // A dialog that has already been succeeded by another must not clear up: that would close
      // the viewer the new one is using and wipe its published id.
      if (open !== dialog) return
      open = undefined
      viewer.close()
      publish({ currentDocId: null })
    },
  })
  // Both are set before the redraw, because the address takes openId only while open holds a
  // dialog. On closing only open is cleared; the id left in openId is then not read.
  open = dialog
  openId = id
  publish({ currentDocId: id })
  redraw() // the address names it
}

// The address in a document's QR code, too.
inAddress('docId', { read: () => (open ? openId : ''), take: (id) => id && openDocDetail(id) })

publish({ openDocDetail })
