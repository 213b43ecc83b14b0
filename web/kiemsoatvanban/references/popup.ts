// What the register knows of a clicked citation.
import { html, nothing, render } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { placeBeside } from '#components/page/mount'
import { buildSearchUrl, formatDateVN, safeUrl } from '#kiemsoatvanban/core/format'
import { typeLabel } from '#kiemsoatvanban/document-types/labels'
import { findInOriginalPdf } from '#kiemsoatvanban/intake/pdf-view'
import { page } from '#kiemsoatvanban/page'
import { effectiveReplacement, isOut } from '#kiemsoatvanban/register/core/law'
import { beginsAhead, resolveExpDate } from '#kiemsoatvanban/updates/core/alerts'
import { today } from '#utils/dates'
import { me } from '#utils/me'
import { later } from '#utils/modules'
import { addCited } from './add'
import { citedNumber } from './core/citations'

/**
 * The register list is imported only when a function asks for it, so this popup has no static
 * dependency on that module.
 */
const { navigateToDoc } = later(() => import('#kiemsoatvanban/register/list'), 'navigateToDoc')

/**
 * Room reserved for the card in pixels. The card itself is drawn at 400, so one pushed against the
 * right edge still keeps 20 pixels of distance.
 */
const WIDTH = 420

/** `index`: the citation's place in `page.detectedReferences`. */
export function showRefPopup(event: Event, index: number) {
  // With an earlier popup open, the document already listens for clicks. If this click got that
  // far, closeRefPopupHandler would empty the popup that has just been drawn here.
  event.stopPropagation()
  const reference = page.detectedReferences[index]
  if (!reference) return
  const clicked = event.target as Element
  // The click may land on an element inside the citation, so the box is taken from the citation
  // around it. These are viewport coordinates, which suit a card with fixed position.
  const { left, bottom } = (clicked.closest('.legal-ref') ?? clicked).getBoundingClientRect()
  const { text, type, matchedLegalDocId } = reference
  const law = page.legalDocsCache.find(({ id }) => id === matchedLegalDocId)
  // Whoever took out a wrong replacement does not read here that the law ended with it.
  const laws = law?._replacedByCleared ? [] : page.legalDocsCache
  // An empty end stands for no law or no known last day, and both are falsy in the tests below.
  const end = law ? resolveExpDate(law, laws) : ''
  // A known date decides alone; the record's own state counts only without one. Dates compare as
  // yyyy-mm-dd text, and the end day itself is already over: an end of 2025-07-01 gives true on
  // 2025-07-01.
  const isOver = !!law && (end ? end <= today() : isOut(law))
  const facts = law && [
    isOver && `⚠ Đã hết hiệu lực${end && ` từ ${formatDateVN(end)}`}`,
    !isOver && beginsAhead(law, today()) && '⚠ Chưa có hiệu lực',
    effectiveReplacement(law) && `Văn bản thay thế: ${effectiveReplacement(law)}`,
    law.issuedBy && `Cơ quan: ${law.issuedBy}`,
    law.effectiveDate && `Hiệu lực: ${formatDateVN(law.effectiveDate)}`,
    law.summary,
  ]
  // Entries that do not apply are false, empty or undefined and drop out here. A record with
  // nothing to tell still gets a line, so that it differs from a citation that has no record.
  const said = facts ? facts.filter(Boolean).join('\n') || 'Đã lưu trong CSDL' : 'Chưa có trong CSDL.'
  // The link is drawn only where a law was found, which is what `law!` rests on. Its address is
  // not followed, as the default is prevented.
  const follow = (event: Event) => {
    event.preventDefault()
    closeRefPopup()
    void navigateToDoc(law!.number!)
  }
  const findOriginal = () => {
    closeRefPopup()
    findInOriginalPdf(text)
  }
  // In a window 1000 wide, a citation at 900 puts the card at 580, so it ends at 980. In one 360
  // wide the limit would be -60, and 8 is used instead.
  const place = `left:${Math.max(8, Math.min(left, innerWidth - WIDTH))}px;top:${bottom + 8}px`
  render(
    html`<div
      class="card shadow position-fixed"
      id="refPopup"
      role="dialog"
      aria-labelledby="popupTitle"
      style="${place};width:${WIDTH - 20}px;max-width:calc(100vw - 16px);max-height:60vh;overflow:auto;z-index:1000"
    >
      <div class="card-body d-grid gap-2">
        <div class="d-flex gap-2">
          <strong class="flex-fill" id="popupTitle">${typeLabel('external', type)}: ${text}</strong>
          <button type="button" class="btn-close" aria-label="Đóng" @click=${closeRefPopup}></button>
        </div>
        <div class="k-lines" id="popupInfo">${said}</div>
        <div class="k-bar">
          <a
            class="btn btn-outline-secondary"
            id="popupLink"
            target="_blank"
            rel="noopener"
            href=${law?.fullTextUrl ? safeUrl(law.fullTextUrl) : buildSearchUrl(text)}
            >🔗 Xem văn bản</a
          >
          ${
            law
              ? html`<a class="btn btn-outline-secondary" id="popupCsdlLink" href="?tab=database" @click=${follow}
                  >📚 Mở trong CSDL</a
                >`
              : nothing
          }
          ${
            // An article has no record of its own, nor has a citation without a number.
            !law && citedNumber(text) && me.writes
              ? html`<span id="popupAddBtn" data-index=${index}>${busyButton('➕ Thêm vào CSDL', addRefToCSDL)}</span>`
              : nothing
          }
          ${page.pdfBlobUrl ? button('🔍 Tìm trong file gốc', findOriginal, { id: 'popupFindOriginal' }) : nothing}
        </div>
      </div>
    </div>`,
    holder(),
  )
  // The pause lets the opening click pass before the document listens. Opening again without
  // closing adds no second listener, because it is the same function each time.
  setTimeout(() => document.addEventListener('click', closeRefPopupHandler), 10)
}

/**
 * One container serves all openings, so a second citation redraws the card in place and `refPopup`
 * stays a single id.
 */
let box: HTMLElement | undefined
function holder() {
  box ??= document.createElement('div')
  // The container is put back if the page around it has been emptied since the last opening.
  if (!box.isConnected) placeBeside('dialogs').append(box)
  return box
}

export function closeRefPopup() {
  document.removeEventListener('click', closeRefPopupHandler)
  // Only the content goes; the container stays for the next opening. Before the first one there is
  // nothing to empty.
  if (box) render(nothing, box)
}

export function closeRefPopupHandler(event: Event) {
  // Clicks inside the card leave it open. If the card is already gone, the test is true as well,
  // and closing then just takes the listener off.
  if (!document.getElementById('refPopup')?.contains(event.target as Node)) closeRefPopup()
}

/** Adds the citation whose position the button carries. */
export async function addRefToCSDL() {
  // The index is read as text, so "0" is truthy and the first citation is not mistaken for a
  // missing button.
  const at = document.getElementById('popupAddBtn')?.dataset.index
  const reference = at ? page.detectedReferences[Number(at)] : undefined
  if (!reference) return
  // The card stays until the adding is done, and its button with it.
  await addCited([reference])
  closeRefPopup()
}
