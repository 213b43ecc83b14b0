// The veil over the page during a long step on the minutes, which "Hủy" ends at its next stop.
import { html, render } from 'lit-html'
import { button } from '#components/button'
import { placeBeside } from '#components/page/mount'
import { showToast } from '#components/toast'

export interface OverlayTask {
  /** Cancelled: the step stops at its next `bbBanThoi`. */
  huy: boolean
  /** The running upload. */
  task?: { cancel: () => unknown }
  batDau: number
  hen?: ReturnType<typeof setInterval>
}

/** How a cancelled step ends. */
export class BbDaHuy extends Error {
  readonly daHuy = true
}
export const isCancelled = (error: unknown) => !!(error as Partial<BbDaHuy> | null)?.daHuy

let open:
  | { task: OverlayTask; title: string; step: string; locked: boolean; holder: HTMLElement; below?: HTMLElement }
  | undefined

export const bbDangBan = () => !!open

export function bbBanMo(title: string, step: string): OverlayTask {
  if (open) bbBanDong(open.task)
  const task: OverlayTask = { huy: false, batDau: Date.now() }
  const holder = document.createElement('div')
  holder.className = 'no-print'
  // What lies below cannot be typed in meanwhile, unless another step has it.
  const page = document.getElementById('page')
  const below = page && !page.inert ? page : undefined
  if (below) below.inert = true
  open = { task, title, step, locked: false, holder, below }
  placeBeside('dialogs').append(holder)
  draw()
  task.hen = setInterval(draw, 1000)
  return task
}

export function bbBanBuoc(task: OverlayTask, step: string, locked = false) {
  if (open?.task !== task) return
  Object.assign(open, { step, locked })
  draw()
}

/** Stands behind every wait of a long step. */
export function bbBanThoi(task: OverlayTask | undefined) {
  if (task?.huy) throw new BbDaHuy('Đã hủy')
}

/** From here on nothing can be taken back. */
export function bbBanKhoaHuy(task: OverlayTask, step: string) {
  bbBanBuoc(task, step, true)
}

export function bbBanDong(task: OverlayTask) {
  clearInterval(task.hen)
  if (open?.task !== task) return
  open.holder.remove()
  if (open.below) open.below.inert = false
  open = undefined
}

function cancel() {
  if (!open || open.locked) return
  const { task } = open
  task.huy = true
  task.task?.cancel()
  bbBanDong(task)
  showToast('Đã hủy — biên bản giữ nguyên như trước, bấm lại khi cần', 'info')
}

function draw() {
  if (!open) return
  const { task, title, step, locked, holder } = open
  const seconds = Math.round((Date.now() - task.batDau) / 1000)
  render(
    html`<div class="modal-backdrop show k-veil"></div>
      <div class="modal d-block k-veil" role="dialog" aria-modal="true" aria-label=${title} id="bbBan">
        <div class="modal-dialog modal-dialog-centered">
          <div class="modal-content">
            <div class="modal-body d-grid gap-2 text-center p-4">
              <span class="spinner-border text-success mx-auto" aria-hidden="true"></span>
              <strong>${title}</strong>
              <span role="status">${step}</span>
              <span>Đã chờ ${seconds} giây</span>
              <small
                >Vui lòng đợi, không cần bấm thêm. Đổi ý hoặc chờ quá lâu thì bấm <strong>Hủy</strong> rồi làm
                lại.</small
              >
              ${button('Hủy', cancel, { look: 'btn btn-outline-secondary mx-auto', disabled: locked })}
            </div>
          </div>
        </div>
      </div>`,
    holder,
  )
}
