// The page's own question and veil, by the names that its modules and the console call.
import { html, nothing } from 'lit-html'
import { ask } from '#components/dialog'
import { type Progress, withProgress } from '#components/page/progress'
import { showToast } from '#components/toast'

export interface Confirmation {
  title?: string
  subtitle?: string
  icon?: string
  /** A colour of the theme: `var(--bs-danger-bg-subtle)`. */
  iconBg?: string
  /** A template; dynamic text in it is escaped by itself. */
  body?: unknown
  /** Plain text, where there is no `body`. */
  message?: string
  confirmText?: string
  cancelText?: string
  /** The confirm button deletes something. */
  danger?: boolean
}

/** True only for a press on the confirm button. */
export function showCustomConfirm({
  title = 'Xác nhận',
  subtitle,
  icon = '🔍',
  iconBg = 'var(--bs-secondary-bg)',
  body,
  message = '',
  confirmText = 'Xác nhận',
  cancelText = 'Hủy',
  danger,
}: Confirmation = {}) {
  return ask({
    id: 'customConfirmDialog',
    title: html`<span class="d-flex align-items-center gap-2" id="confirmDialogHeader">
      <span class="rounded p-2 lh-1" style="background:${iconBg}" aria-hidden="true">${icon}</span>
      <span>${title}${subtitle ? html`<small class="d-block text-secondary fs-6">${subtitle}</small>` : nothing}</span>
    </span>`,
    text: html`<div id="confirmDialogBody">${body ?? message}</div>`,
    yes: confirmText,
    no: cancelText,
    danger,
  })
}

let veil: { progress: Progress; end: () => void } | undefined

/** A veil until `hideLoading`; a second message takes the place of the first. New code says `withProgress(text, run)`. */
export function showLoading(message: string) {
  if (veil) return veil.progress.say(message)
  void withProgress(message, (progress) => new Promise<void>((end) => (veil = { progress, end })))
}

export function hideLoading() {
  veil?.end()
  veil = undefined
}

export async function copyText(text: string) {
  try {
    await navigator.clipboard.writeText(text)
    showToast('Đã sao chép', 'success')
  } catch {
    showToast('Trình duyệt không cho sao chép. Hãy chọn đoạn chữ rồi sao chép bằng tay.', 'warning')
  }
}
