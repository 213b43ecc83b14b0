// The legal citations of the open document, and how many of them the register knows.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { redraw, show } from '#components/screens'
import { typeLabel } from '#kiemsoatvanban/document-types/labels'
import { type LegalReference, page } from '#kiemsoatvanban/page'
import { me } from '#utils/me'
import { addAllMissingToCSDL, missingFromRegister } from './add'
import { findCitations, matchLaw } from './core/citations'

/** Matches are those of the register as the page has it now. */
export function detectLegalReferences(text: string): LegalReference[] {
  const laws = new Map<string, string>() // a long law cites the same ones again and again
  return findCitations(text).map((one) => {
    if (!laws.has(one.text)) laws.set(one.text, matchLaw(one.text, page.legalDocsCache)?.id ?? '')
    return { ...one, matchedLegalDocId: laws.get(one.text)! }
  })
}

let shown: readonly LegalReference[] = []

/** Fills `refStats`; none hide it. */
export function updateRefStats(references: readonly LegalReference[] = page.detectedReferences) {
  shown = references
  show('refStats', stats)
  redraw()
}

function stats() {
  if (!shown.length) return nothing
  const kinds = new Map<string, number>()
  for (const { type } of shown) kinds.set(type, (kinds.get(type) ?? 0) + 1)
  const missing = missingFromRegister(shown).length
  const known = shown.filter(({ matchedLegalDocId }) => matchedLegalDocId).length
  return html`<div class="k-bar align-items-center">
    <strong>${shown.length} tham chiếu pháp luật</strong>
    ${[...kinds].map(([type, count]) => html`<span class="k-st">${typeLabel('external', type)}: ${count}</span>`)}
    <span class="k-st ok">Có trong CSDL: ${known}</span>
    ${missing ? html`<span class="k-st warn">Văn bản chưa có trong CSDL: ${missing}</span>` : nothing}
    ${
      missing && me.writes
        ? busyButton(`➕ Thêm ${missing} văn bản vào CSDL`, addAllMissingToCSDL, { look: 'btn btn-outline-secondary' })
        : nothing
    }
  </div>`
}
