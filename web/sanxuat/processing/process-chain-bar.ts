// The chain of stages of the factory, drawn in the processing tab: a press on a stage brings its sheets.
import { html, nothing } from 'lit-html'
import { show } from '#components/screens'
import { processChain } from '#sanxuat/core/process-chain'
import { modules, publish } from '#utils/modules'

const BOX = 'mesProcessChain'
const stageAtWork = () =>
  (modules.TabMES?.getCurrentStage ? modules.TabMES.getCurrentStage() : modules.currentStage) ?? ''

function view() {
  const { icon, type } = modules.getFactoryProcess!()
  return html`<div class="d-flex align-items-center gap-1 overflow-auto position-relative py-1">
    <strong class="text-nowrap me-1">${icon} ${type || 'Quy trình'}:</strong>
    ${processChain(modules.currentFactory ?? '', stageAtWork()).map(
      ({ stage, label, current }, at) =>
        html`${at ? html`<span class="text-secondary" aria-hidden="true">→</span>` : nothing}
          <button
            type="button"
            class=${current ? 'btn btn-sm btn-primary text-nowrap' : 'btn btn-sm btn-outline-secondary text-nowrap'}
            title="Xem công đoạn ${label}"
            data-cur=${current ? '1' : nothing}
            aria-current=${current ? 'step' : nothing}
            @click=${() => modules.selectStage?.(stage)}
          >
            ${at + 1}. ${label}
          </button>`,
    )}
  </div>`
}

export function renderMESProcessChain() {
  modules.applyXulymuSubtabs?.(stageAtWork())
  show(BOX, view) // its place may come with the next drawing
  const strip = document.getElementById(BOX)?.firstElementChild as HTMLElement | null
  modules._scrollActiveIntoView?.(strip ?? null, '[data-cur="1"]')
}

publish({ renderMESProcessChain })
declare module '#utils/modules' {
  interface Modules {
    renderMESProcessChain: typeof renderMESProcessChain
  }
}
