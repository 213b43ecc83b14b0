// Screens are views of plain state, by element id: whoever changed something says `redraw()`.
import { html, nothing } from 'lit-html'
import { networkIsAway } from '#utils/network'
import { reasonOf } from '#utils/reason'

export { drawNow, redraw, show, type View } from './page/drawing'

/** What stands in the field with this id, without blanks around it. */
export function typed(id: string) {
  return (document.getElementById(id) as HTMLInputElement | null)?.value.trim() ?? ''
}

/** What a field holds when it tells that somebody typed or chose: `@input=${(event: Event) => (form.name = valueOf(event))}`. */
export const valueOf = ({ target }: Event) => (target as HTMLInputElement).value

/** Grey lines in the place of what is being loaded. Without a network only what lies on the device is, and the rest comes later. */
export const skeleton = (text = 'Đang tải…') =>
  networkIsAway()
    ? html`<p class="card-body m-0" role="status">📴 Mất mạng. Phần nào máy này chưa có sẽ hiện ra khi có mạng lại.</p>`
    : html`<div class="card-body placeholder-glow" aria-busy="true">
        <p class="text-secondary" role="status">${text}</p>
        ${['col-12', 'col-9', 'col-11', 'col-7'].map((width) => html`<span class="placeholder mb-3 ${width}"></span>`)}
      </div>`

/** What could not be read, what to do, and the button that tries again. */
export const failure = (what: string, todo: string, again: () => void, label = 'Thử lại') =>
  html`<div class="alert alert-danger k-bar align-items-center m-0" role="alert">
    <span class="flex-fill" style="flex-basis:14rem"
      ><strong>✕ ${what.replace(/\.\.$/, '.')}</strong> ${reasonOf(todo)}</span
    >
    <button type="button" class="btn btn-outline-danger" data-again @click=${again}>↻ ${label}</button>
  </div>`

/** Nothing to show: what is missing, and the way out. */
export const empty = (what: string, todo: unknown = nothing, icon = '📭') =>
  html`<div class="k-state"><span class="k-icon" aria-hidden="true">${icon}</span><strong>${what}</strong>${todo}</div>`
