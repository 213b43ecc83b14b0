import { html, nothing } from 'lit-html'
import type { LiveList } from '#utils/lists/live-list'

/** Offers the changes that other devices made while somebody works in the lists. */
export function updateBanner(...lists: (LiveList | undefined)[]) {
  const waiting = lists.filter((list) => list?.waiting)
  if (!waiting.length) return nothing
  const apply = () => waiting.forEach((list) => list?.apply())
  return html`<div
    class="alert alert-info position-fixed start-50 translate-middle-x d-flex align-items-center gap-3 m-0 shadow"
    style="bottom:5rem;z-index:20"
    role="status"
  >
    <span>🔄 Có cập nhật từ máy khác</span>
    <button type="button" class="btn btn-sm btn-primary" @click=${apply}>Làm mới</button>
  </div>`
}
