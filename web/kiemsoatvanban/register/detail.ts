// A law as the register knows it: facts, related documents, and its full text with the laws that it cites.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { type Dialog, openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { buildSearchUrl, formatDateVN, safeUrl } from '#kiemsoatvanban/core/format'
import { changesOf } from '#kiemsoatvanban/earlier'
import { typeLabel } from '#kiemsoatvanban/document-types/labels'
import { openTVPL } from '#kiemsoatvanban/library'
import type { LegalEntry, LegalReference } from '#kiemsoatvanban/page'
import { detectLegalReferences } from '#kiemsoatvanban/references/detect'
import { clearDocField, clearExpiredDate, restoreDocStatus } from '#kiemsoatvanban/updates/actions'
import { me } from '#utils/me'
import { deleteLegalDoc } from './clean-up'
import { LEGAL_DOCUMENTS } from '#records/legal-documents'
import { allAmending, effectiveReplacement, isOut, relationName, STATUS_NAMES } from './core/law'
import { lawById, loadLegalDocs, storedLaw } from './documents'
import { editLegalDoc } from './editor'
import { lawLink, renderAmendedByLinks } from './links'
import { lawState } from './state'

/**
 * There is one detail window at a time, and it draws from the variables below. Code that changes
 * them while it is open has to call `redraw` afterwards.
 */
let dialog: Dialog | undefined
let law: LegalEntry | undefined
let fullText: unknown
let changes: ReturnType<typeof changesOf> | undefined
let tooltip: { reference: LegalReference; left: number; top: number } | undefined

/**
 * Opens at once with the record from the page's list, then `readText` puts the stored one in its
 * place. An id that the list lacks closes the earlier window and opens none.
 */
export async function showLegalDetail(docId: string) {
  closeLegalDetailModal()
  law = lawById(docId)
  if (!law) return
  // `nothing` is the mark for "no text": `view` turns it into "Chưa có nội dung."
  fullText = law.hasFullText ? html`<p class="text-secondary" role="status">Đang tải nội dung…</p>` : nothing
  const mine = openDialog({
    id: 'legalDetailModal',
    // A getter, because `law` is replaced once the stored record arrives; a plain value would keep
    // the listed number.
    get title() {
      return law?.number || law?.title
    },
    size: 'lg',
    body: () => law && view(law),
    buttons: () => (law ? actions(law) : nothing),
    closed: () => {
      // The comparison keeps a window that reports its closing late from emptying the state of the
      // one opened after it.
      if (dialog === mine) dialog = law = tooltip = undefined
    },
  })
  dialog = mine
  // This is set after the window opens, so a drawing may come before it; hence the `?.` where
  // `view` calls it.
  changes = changesOf(LEGAL_DOCUMENTS, docId, STATUS_NAMES)
  await readText(docId, mine)
}

/**
 * `mine` is the window that asked. The retry button passes the same one on, so a later answer is
 * held to the same test as the first.
 */
async function readText(docId: string, mine: Dialog) {
  try {
    const stored = await storedLaw(docId)
    // During the read the window may have been closed or another law opened; without this test the
    // answer would overwrite what that window shows.
    if (dialog !== mine) return
    if (!stored) {
      closeLegalDetailModal()
      showToast('Văn bản này đã bị xóa khỏi CSDL', 'error')
      // The list still holds the deleted law, so it is read again from the start.
      return void loadLegalDocs(true)
    }
    law = stored
    fullText = stored.fullText ? highlightRefsInFullText(stored.fullText, docId) : nothing
  } catch (error) {
    console.error('[register]', error)
    if (dialog !== mine) return
    // `law` stays the listed record, so the facts remain readable and just the text gives way to
    // the alert. On a retry the alert stands until the new answer is there.
    fullText = html`<div class="alert alert-danger k-bar align-items-center">
      <span class="flex-fill">✕ Không tải được nội dung.</span>
      <button type="button" class="btn btn-outline-danger" data-again @click=${() => readText(docId, mine)}>
        ↻ Thử lại
      </button>
    </div>`
  }
  redraw()
}

export const closeLegalDetailModal = () => dialog?.close()

/**
 * An entered address wins; else a search by number, and by title where there is no number. Without
 * all three the search text is empty.
 */
const addressOf = ({ number, title, fullTextUrl }: LegalEntry) =>
  fullTextUrl ? safeUrl(fullTextUrl) : buildSearchUrl(number || title || '')

/** The law's page in the legal library, or the search for it. */
export function openUrlForDoc(docId: string) {
  const one = lawById(docId)
  if (one) openTVPL(addressOf(one))
}

const actions = (one: LegalEntry) => {
  const { id, number = '', title = '' } = one
  const edit = () => {
    closeLegalDetailModal()
    void editLegalDoc(id)
  }
  // The window closes when the deletion reports success; a result that is false leaves it open.
  const remove = async () => (await deleteLegalDoc(id, title || number)) && closeLegalDetailModal()
  return html`<a class="btn btn-outline-secondary" target="_blank" rel="noopener" href=${addressOf(one)}
      >🔗 Thư viện pháp luật</a
    >
    ${me.isAdmin ? button('🗑️ Xóa văn bản', remove, { look: 'btn btn-outline-danger' }) : nothing}
    ${me.writes ? button('✏️ Sửa văn bản', edit, { look: 'btn btn-primary' }) : nothing}`
}

/**
 * An empty value drops the name along with it. A template counts as a value even when it draws
 * little, so the status line is there for every law.
 */
const fact = (name: string, value: unknown) =>
  value
    ? html`<dt>${name}</dt>
        <dd class="m-0">${value}</dd>`
    : nothing

/** Whatever a wrong press or the AI has entered can be taken out again. */
function undo(label: string, title: string, run: () => Promise<boolean>) {
  // `run` answers whether the change was made. The window closes then, as its facts are out of
  // date; otherwise it stays for another try.
  const press = async () => {
    if (await run()) closeLegalDetailModal()
  }
  return me.writes
    ? html`<button type="button" class="btn btn-link text-danger py-0" title=${title} @click=${press}>${label}</button>`
    : nothing
}

function view(one: LegalEntry) {
  const replacement = effectiveReplacement(one)
  // For a law out of force with a known replacement the amendments are left out. An expired law
  // without a replacement still lists them, and a law in force can show both. The button that
  // takes them out depends on the record's own `amendedBy`: numbers that come from related
  // documents alone have none.
  const amending = isOut(one) && replacement ? '' : allAmending(one)
  const { id } = one
  return html`<h3 class="h6">${one.title}</h3>
    <dl class="k-facts mb-3">
      ${fact('Loại', typeLabel('external', one.type))}
      ${fact(
        'Tình trạng',
        html`${lawState(one)}
        ${isOut(one) ? undo('↩ Khôi phục', 'Văn bản vẫn còn hiệu lực', () => restoreDocStatus(id)) : nothing}`,
      )}
      ${fact('Cơ quan ban hành', one.issuedBy)} ${fact('Ngày ban hành', one.issuedDate && formatDateVN(one.issuedDate))}
      ${fact('Ngày hiệu lực', one.effectiveDate && formatDateVN(one.effectiveDate))}
      ${fact(
        'Ngày hết hiệu lực',
        one.expiredDate &&
          html`${formatDateVN(one.expiredDate)}
          ${undo('✕ Xóa', 'Xóa ngày hết HL (AI điền sai)', () => clearExpiredDate(id))}`,
      )}
      ${fact(
        'Thay thế bởi',
        replacement &&
          html`${lawLink(replacement, closeLegalDetailModal)}
          ${undo('✕ Xóa', 'Xóa thông tin thay thế (AI điền sai)', () => clearDocField(id, 'replacedBy'))}`,
      )}
      ${fact(
        'Sửa đổi bởi',
        amending &&
          html`${renderAmendedByLinks(amending, nothing, '', closeLegalDetailModal)}
          ${
            one.amendedBy
              ? undo('✕ Xóa', 'Xóa thông tin sửa đổi (AI điền sai)', () => clearDocField(id, 'amendedBy'))
              : nothing
          }`,
      )}
      ${fact('Tóm tắt', one.summary)} ${fact('Từ khóa', one.keywords)}
    </dl>
    ${
      one.relatedDocs?.length
        ? html`<h3 class="h6">Văn bản liên quan</h3>
            <ul class="list-unstyled">
              ${one.relatedDocs.map(
                ({ relation, number, title, note }) =>
                  html`<li>
                    <span class="k-st info">${relationName(relation)}</span>
                    ${number ? lawLink(number, closeLegalDetailModal) : nothing} ${title}
                    ${note ? html`<em>– ${note}</em>` : nothing}
                  </li>`,
              )}
            </ul>`
        : nothing
    }
    <h3 class="h6">Nội dung toàn văn</h3>
    ${fullText === nothing ? html`<p class="text-secondary">Chưa có nội dung.</p>` : fullText} ${changes?.()}
    ${tooltipCard()}`
}

// ---- the full text and its citations

/** Each citation opens what the register knows of it; one of this law itself leads nowhere. */
export function highlightRefsInFullText(text: string, currentDocId = '') {
  const pieces: unknown[] = []
  let end = 0
  // Relies on the references coming in text order without overlaps. One at 20–35 gives the text
  // 0–20, then the link, and `end` becomes 35 for the next stretch; whatever follows the last one
  // is added after the loop. `data-ref` counts from 1 and includes this law's own citations. A
  // missing `matchedLegalDocId` is tested first, so that an empty one does not equal the default
  // `currentDocId`.
  for (const [at, reference] of detectLegalReferences(text).entries()) {
    pieces.push(
      text.slice(end, reference.startIndex),
      reference.matchedLegalDocId && reference.matchedLegalDocId === currentDocId
        ? reference.text
        : html`<a
            href="#ref"
            class="legal-ref"
            data-type=${reference.type}
            data-ref=${at + 1}
            @click=${(event: Event) => showRefTooltip(event, reference)}
            >${reference.text}</a
          >`,
    )
    end = reference.endIndex
  }
  return html`<div class="k-lines border rounded p-3" id="legalFullText">${pieces}${text.slice(end)}</div>`
}

const WIDTH = 360

export function showRefTooltip(event: Event, reference: LegalReference) {
  event.preventDefault()
  event.stopPropagation()
  const { left, bottom } = (event.currentTarget as Element).getBoundingClientRect()
  // Keeps the card 8 pixels inside the window: at a width of 1000, a citation at 900 puts it at
  // 632. On a screen too narrow for it the left edge is 8, and the card's `max-width` does the
  // rest.
  tooltip = { reference, left: Math.max(8, Math.min(left, innerWidth - WIDTH - 8)), top: bottom + 8 }
  redraw()
  // The listener waits until the present click is over, or that click could close the card again.
  // Adding the same function twice has no effect, so a second citation just moves the card.
  setTimeout(() => document.addEventListener('click', closeRefTooltipHandler), 10)
}

export function closeRefTooltip() {
  document.removeEventListener('click', closeRefTooltipHandler)
  tooltip = undefined
  redraw()
}

export function closeRefTooltipHandler({ target }: Event) {
  // A click inside the card leaves it open. When the card is gone with its window, the next click
  // lands here as well and takes the listener off.
  if (!document.getElementById('refTooltip')?.contains(target as Node)) closeRefTooltip()
}

function tooltipCard() {
  if (!tooltip) return nothing
  const { reference, left, top } = tooltip
  // Looked up at each drawing, so a law that joins the list meanwhile is found. Without a match
  // the card offers just the search.
  const known = lawById(reference.matchedLegalDocId)
  return html`<div
    class="card shadow position-fixed"
    id="refTooltip"
    style="left:${left}px;top:${Math.min(top, innerHeight - 180)}px;width:${WIDTH}px;max-width:calc(100vw - 16px);z-index:5"
  >
    <div class="card-body d-grid gap-2 py-2">
      <strong>${typeLabel('external', reference.type)}: ${reference.text}</strong>
      <span>${known ? known.title : 'Chưa có trong CSDL.'}</span>
      <div class="k-bar">
        ${known?.number ? lawLink(known.number, closeLegalDetailModal) : nothing}
        <a target="_blank" rel="noopener" href=${buildSearchUrl(reference.text)}>🔍 TVPL</a>
        <button type="button" class="btn btn-link py-0 k-push" @click=${closeRefTooltip}>Đóng</button>
      </div>
    </div>
  </div>`
}
