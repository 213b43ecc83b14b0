// Marks in the document's text that lead from a finding to its passage, and the way back to the findings.
import { html, nothing } from 'lit-html'
import { goToTab } from '#components/page/frame'
import { redraw } from '#components/screens'
import { page } from './page'

/** One finding's passage or citation at a time. */
export const SINGLE_MARKS = ['issue-highlight', 'reg-highlight'] as const
export const OVERLAY_MARKS = ['overlay-fail', 'overlay-warning', 'overlay-pass', 'overlay-missing'] as const

/** Puts the marks' own text back; pieces that belong together become one again, so that a search finds them. */
export function removeMarks(kinds: readonly string[], root = document.getElementById('documentViewer')) {
  for (const mark of root?.querySelectorAll(kinds.map((kind) => `.${kind}`).join()) ?? []) {
    const parent = mark.parentNode!
    mark.replaceWith(...mark.childNodes)
    parent.normalize()
  }
}

let offered = false

export function showBackToResultsBtn() {
  offered = true
  redraw()
}

export function hideBackToResultsBtn() {
  offered = false
  redraw()
}

/** The text as it was opened, without marks and what belongs to them. */
export function endMarks() {
  removeMarks([...SINGLE_MARKS, ...OVERLAY_MARKS])
  for (const id of ['overlayLegend', 'overlayPopup', 'overlayStyleOverride']) document.getElementById(id)?.remove()
  page.endOverlay?.()
  page.endOverlay = null
}

export async function goBackToResults() {
  endMarks()
  hideBackToResultsBtn()
  await goToTab('results')
}

export const backButton = () =>
  offered
    ? html`<div class="k-bar px-3 pt-2">
        <button type="button" class="btn btn-outline-secondary" id="btnBackToResults" @click=${goBackToResults}>
          ← Quay lại kết quả
        </button>
      </div>`
    : nothing
