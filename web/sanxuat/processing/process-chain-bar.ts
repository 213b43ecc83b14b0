// The chain of stages of the factory, drawn in the processing tab: a press on a stage brings its sheets.
import { html, nothing } from 'lit-html'
import { show } from '#components/screens'
import { processChain } from '#sanxuat/core/process-chain'
import { getFactoryProcess } from '#sanxuat/page'
import { modules, publish } from '#utils/modules'
import { applyXulymuSubtabs } from './processing-panes'
import { processing } from './processing-state'
import { showStage, takeWaiting } from './stage-in-view'

/**
 * The id of an empty element that the processing tab draws; the bar is put into it from here.
 */
const BOX = 'mesProcessChain'

/**
 * Stages are numbered from 1, and an arrow stands before each but the first, whose index 0 counts
 * as false. `data-cur` marks the current stage for the scrolling below.
 */
function view() {
  const { icon, type } = getFactoryProcess()
  return html`<div class="d-flex align-items-center gap-1 overflow-auto position-relative py-1">
    <strong class="text-nowrap me-1">${icon} ${type || 'Quy trình'}:</strong>
    ${processChain(modules.currentFactory ?? '', processing.stage).map(
      ({ stage, label, current }, at) =>
        html`${at ? html`<span class="text-secondary" aria-hidden="true">→</span>` : nothing}
          <button
            type="button"
            class=${current ? 'btn btn-sm btn-primary text-nowrap' : 'btn btn-sm btn-outline-secondary text-nowrap'}
            title="Xem công đoạn ${label}"
            data-cur=${current ? '1' : nothing}
            aria-current=${current ? 'step' : nothing}
            @click=${() => selectStage(stage)}
          >
            ${at + 1}. ${label}
          </button>`,
    )}
  </div>`
}

/**
 * Sets the panes for the stage first, then draws the bar. While its place is not in the page yet,
 * `strip` is null and there is nothing to scroll.
 */
export function renderMESProcessChain() {
  applyXulymuSubtabs(processing.stage)
  show(BOX, view) // its place may come with the next drawing
  const strip = document.getElementById(BOX)?.firstElementChild as HTMLElement | null
  modules._scrollActiveIntoView?.(strip ?? null, '[data-cur="1"]')
}

/**
 * The bar is drawn last because it reads the current stage from `processing`; drawn before
 * `showStage`, it could still mark the old one.
 */
export function selectStage(stage: string) {
  takeWaiting()
  showStage(stage)
  renderMESProcessChain()
}

publish({ renderMESProcessChain })
