// Documents on their way to being issued, with bulk review and approval.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { drawLater } from '#components/tables/behind'
import { tabBar } from '#components/page/frame'
import { ask } from '#components/dialog'
import { partInAddress } from '#components/page/place'
import { empty, redraw, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { searchSelect } from '#components/fields/select'
import { showToast } from '#components/toast'
import { longList } from '#components/tables/unroll'
import { statusBadge } from '#iso/badges'
import { openDocDetail, openUserSignatureModal } from '#iso/operations'
import { allDocs, docOf, isIsoAdmin } from '#iso/page'
import { approverItemsOf } from '#iso/pickers/people'
import { missingDocs, noDocs, unknownDocs } from '#iso/unknown'
import type { IsoDocument } from '#records/iso-documents'
import { me } from '#utils/me'
import { byText, matchesQuery } from '#utils/text'
import { getAllInWorkflow, getMyProcessed, waitingFor } from './core/queues'
import { isAsShown } from './core/signatures'
import { mayTake } from './core/workflow'
import { openCreateDocModal } from '#iso/editor/editor'
import { renderWorkflowActions, renderWorkflowRoles } from './step-actions'
import { revived, signerOf, takeStep } from './steps'

type Bulk = 'review_pass' | 'approve'
const actor = () => ({ uid: me.id, isAdmin: isIsoAdmin() })
/**
 * Functions, so that every drawing works on the documents of that moment. A further view also
 * needs its key in the call below and a tab in view().
 */
const views = {
  mine: () => waitingFor(allDocs, me.id),
  processed: () => getMyProcessed(allDocs, actor()),
  all: () => getAllInWorkflow(allDocs),
}
/**
 * The address decides first, and 'mine' is the fallback. The value is handed over as a function
 * because shown has no value yet while this call runs; reading it directly here would throw.
 */
let shown: keyof typeof views =
  partInAddress({ of: 'workflow', keys: ['mine', 'processed', 'all'], read: () => shown, open: turnTo }) ?? 'mine'
/**
 * Ticks and the chosen approver survive the change of tab. A batch can therefore hold documents
 * that the present tab does not list, which is why wfBulkRun names them.
 */
function turnTo(key: typeof shown) {
  shown = key
  redraw()
}
/** As they were when they were ticked: what comes back with another file has to be read anew. */
const _wfSel = new Map<string, IsoDocument>()
/**
 * A tick lapses by comparison, without being deleted: the entry stays in the map, but the box is
 * drawn empty and the run leaves the document out. Ticking it again stores the newer copy.
 */
const isTicked = (doc: IsoDocument) => _wfSel.has(doc.id) && isAsShown(_wfSel.get(doc.id)!, doc)
/**
 * One person for the whole batch of reviews. It is not reset after a run, so the next batch begins
 * with the same choice.
 */
let approver = ''
/**
 * Progress text and lock in one: while it is not empty, the bulk buttons are disabled and another
 * wfBulkRun returns at once.
 */
let running = ''

/** What is signed is signed one by one. */
const bulkOf = (doc: IsoDocument): Bulk | undefined =>
  (['review_pass', 'approve'] as const).find((step) => mayTake(step, doc, actor()) && !signerOf(doc, step))

/**
 * Looks the ids up anew, so callers get the present documents and not the copies from the time of
 * ticking. An id without a document drops out. The order is that of ticking, as a Map keeps it.
 */
const ticked = () => [..._wfSel.keys()].map(docOf).filter((doc): doc is IsoDocument => !!doc && isTicked(doc))
/**
 * Used for drawing and for finding what a batch contains unseen. The filter makes a new array,
 * which list() may sort in place without disturbing the shared one.
 */
const rows = () => {
  const search = typed('searchWorkflow')
  return views[shown]().filter(({ docCode, title }) => matchesQuery(search, docCode, title))
}

/** One after the other; what fails is counted, and the others go on. */
export async function wfBulkRun(step: Bulk) {
  // The batch is fixed here, before the question. Documents ticked for the other step are left out
  // and keep their ticks.
  const documents = ticked().filter((doc) => bulkOf(doc) === step)
  const ids = documents.map(({ id }) => id)
  if (!ids.length || running) return
  if (step === 'review_pass' && !approver) return showToast('Chọn người phê duyệt cho cả lô', 'error')
  const label = step === 'approve' ? 'PHÊ DUYỆT & BAN HÀNH' : 'xác nhận xem xét ĐẠT và gửi phê duyệt'
  const title = `Bạn sắp ${label} cho ${ids.length} tài liệu.`
  // Compared by object, not by id. With "TT-b" in the search field and TT-a ticked, TT-a is
  // missing from this set and gets its own line in the question.
  const listed = new Set(rows())
  const hidden = documents.filter((doc) => !listed.has(doc)).map(({ docCode, title: name }) => `• ${docCode} — ${name}`)
  const also = hidden.length ? `Gồm cả tài liệu đã chọn mà danh sách không hiện:\n${hidden.join('\n')}\n\n` : ''
  // Issuing a revision can put a withdrawn parent back into force, which a passed review cannot.
  // revived answers '' where there is nothing to warn of, and the filter drops those.
  const warnings = step === 'approve' ? documents.map(revived).filter(Boolean) : []
  if (!(await ask({ title, text: `${also}${warnings.map((one) => `⚠️ ${one}\n\n`).join('')}Tiếp tục?` }))) return
  const failed: string[] = []
  // Each document has a transaction of its own, so a failure undoes nothing that went before.
  for (const [at, document] of documents.entries()) {
    const { id } = document
    running = `⏳ Đang xử lý ${at + 1}/${ids.length}...`
    redraw()
    // The copy from before the question goes along as shown: if the stored document has changed
    // since, takeStep throws and the person reads why. The catch turns this into a line of the
    // report, and the loop goes on.
    await takeStep(id, step, { to: step === 'approve' ? '' : approver, shown: document }).catch((error: Error) =>
      failed.push(`${docOf(id)?.docCode ?? id}: ${error.message}`),
    )
  }
  running = ''
  // Failed documents lose their ticks too, so another try begins with looking at them and ticking
  // them again.
  for (const id of ids) _wfSel.delete(id)
  // With three documents of which one failed, this reads 2/3, followed by the code and reason of
  // the failed one, as a warning.
  const done = `Đã xử lý ${ids.length - failed.length}/${ids.length} tài liệu`
  showToast([done, ...failed].join('\n'), failed.length ? 'warning' : 'success')
  redraw()
}

function bulkBar() {
  // A tick whose document no longer allows a bulk step, or now needs a signature, is not counted.
  const chosen = ticked().filter(bulkOf)
  if (!chosen.length && !running) return nothing
  const count = (step: Bulk) => chosen.filter((doc) => bulkOf(doc) === step).length
  // Mixed ticks give both buttons, and each handles its own share: two documents in review and one
  // awaiting approval show (2) and (1).
  const button = (step: Bulk, label: string) =>
    count(step)
      ? html`<button
          type="button"
          class="btn btn-primary"
          id="wfBulkBtn"
          ?disabled=${!!running}
          @click=${() => wfBulkRun(step)}
        >
          ${running || `${label} (${count(step)})`}
        </button>`
      : nothing
  return html`<div class="k-bar align-items-center">
    ${
      count('review_pass')
        ? html`<div style="min-width:16rem">
            ${searchSelect({
              id: 'wfBulkApprover',
              label: 'Người phê duyệt cho cả lô',
              items: approverItemsOf(...chosen.filter((doc) => bulkOf(doc) === 'review_pass')),
              value: approver,
              choose: (id) => (approver = id),
              placeholder: '— Người phê duyệt cho cả lô —',
            })}
          </div>`
        : nothing
    }
    ${button('review_pass', '✅ Xác nhận xem xét')} ${button('approve', '⚡ Ban hành')}
  </div>`
}

/**
 * The box is there if a bulk step is open to this person and he may write. His click changes the
 * box before anything is drawn, so live compares with the box itself and not with the value drawn
 * last. Ticking stores the document of this drawing, the one he had before him.
 */
function row(doc: IsoDocument) {
  const open = () => openDocDetail(doc.id)
  return html`<tr>
    <td class="k-wrap" data-label="">
      <div class="d-flex align-items-center">
        ${
          bulkOf(doc) && me.writes
            ? html`<input
                class="form-check-input flex-shrink-0 mt-0 me-2"
                type="checkbox"
                aria-label="Chọn ${doc.docCode}"
                .checked=${live(isTicked(doc))}
                @change=${({ target }: Event) => {
                  if ((target as HTMLInputElement).checked) _wfSel.set(doc.id, doc)
                  else _wfSel.delete(doc.id)
                  redraw()
                }}
              />`
            : nothing
        }
        <button type="button" class="btn btn-link text-start text-wrap" @click=${open}>
          <b>${doc.docCode}</b> — ${doc.title}
        </button>
      </div>
    </td>
    <td>${statusBadge(doc.status)}</td>
    <td>${doc.currentVersion ?? '0'}${doc.revisionOfDocId ? ' (soát xét)' : ''}</td>
    <td>${renderWorkflowRoles(doc)}</td>
    <td data-label=""><div class="d-flex flex-wrap gap-1">${renderWorkflowActions(doc)}</div></td>
  </tr>`
}

/**
 * A document without a code sorts as if its code were empty.
 */
function list() {
  const found = rows().sort(byText(({ docCode = '' }) => docCode))
  return html`<div class="card">
    ${
      found.length
        ? html`<div class="k-scroll">
            <table class="table table-hover k-table k-stack tbl">
              <thead>
                <tr>
                  <th>Tài liệu</th>
                  <th>Trạng thái</th>
                  <th>Lần SX</th>
                  <th>Người</th>
                  <th>Việc cần làm</th>
                </tr>
              </thead>
              <tbody>
                ${longList(found, 5, row, ({ id }) => id)}
              </tbody>
            </table>
          </div>`
        : noDocs(empty(shown === 'mine' ? 'Không có tài liệu nào chờ bạn' : 'Không có tài liệu nào', nothing, '✅'))
    }
  </div>`
}

/**
 * Whatever unknownDocs answers takes the place of the whole screen, so no counts or lists are
 * drawn then. The bulk bar stands outside the list and follows the ticks, not the tab or the
 * search: it stays usable when the ticked rows are out of sight.
 */
export function view() {
  const unknown = unknownDocs()
  if (unknown) return unknown
  const tabs = [
    { key: 'mine', label: `Chờ tôi (${views.mine().length})` },
    { key: 'processed', label: 'Tôi đã xử lý' },
    { key: 'all', label: 'Tất cả đang xử lý' },
  ]
  return html`${missingDocs()}
    <div class="k-bar">
      ${tabBar(tabs, shown, (key) => turnTo(key as typeof shown))}
      ${filterSearch('searchWorkflow', 'Tìm tài liệu', '🔍 Tìm mã, tên…', undefined, undefined, 'k-push')}
      ${
        me.writes
          ? html`<button type="button" class="btn btn-outline-secondary" @click=${() => openUserSignatureModal()}>
                ✍️ Chữ ký của tôi
              </button>
              <button type="button" class="btn btn-primary" @click=${() => openCreateDocModal()}>
                + Tạo tài liệu
              </button>`
          : nothing
      }
    </div>
    ${bulkBar()} ${drawLater(list)}`
}
