// The strip above the menu: how much data this person's unit has to correct, as the assistant tells it.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import type { WorkList } from '#utils/assistant/protocol'
import { modules } from '#utils/modules'

let open: WorkList['ds'] = []

function take({ ds }: WorkList) {
  open = ds.filter(({ trangThai }) => trangThai === 'mo')
  redraw()
}

document.addEventListener('hoiai:sansang', () => void modules.HoiAI?._noi.demViec())
document.addEventListener('hoiai:viec', (event) => take((event as CustomEvent<WorkList>).detail))
document.addEventListener('hoiai:doinguoi', () => take({ ds: [] }))

export function workStrip() {
  if (!open.length) return nothing
  const oldest = Math.max(...open.map(({ soNgay }) => soNgay))
  return html`<button
    type="button"
    class="btn btn-outline-secondary w-100 mb-3"
    id="viecCanXuLy"
    @click=${() => modules.HoiAI?._noi.moViec()}
  >
    ✅ <b>${open.length} việc cần xử lý</b>${oldest > 0 ? ` · lâu nhất ${oldest} ngày` : nothing}
  </button>`
}
