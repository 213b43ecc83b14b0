// The dialog of the minutes, and how a failed write is told.
import { type Dialog, openDialog } from '#components/dialog'
import { showToast } from '#components/toast'
import { reasonOf } from '#utils/reason'
import { bbLoad } from './minutes'

let open: Dialog | undefined

/** One at a time. It stays when `confirm` answers false or fails. */
export function openMinutesDialog(title: unknown, body: unknown, confirm: () => unknown) {
  open?.close()
  const dialog = openDialog({
    id: 'bbModal',
    title,
    body: () => (typeof body === 'function' ? (body as () => unknown)() : body),
    cancel: 'Huỷ',
    guard: false,
    save: {
      label: 'Xong',
      async run() {
        try {
          return await confirm()
        } catch (error) {
          bbLoi(error)
          return false
        }
      },
    },
    closed() {
      if (open === dialog) open = undefined
    },
  })
  open = dialog
  return dialog
}

/** A refusal means that the form is old: it is read again. */
export function bbLoi(error: unknown) {
  console.error(error)
  const { code = '' } = Object(error) as { code?: string }
  if (!/insufficient permissions|permission.denied/i.test(`${code} ${String(error)}`))
    return showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  showToast(
    'Không ghi được — biên bản đã đủ chữ ký và bị khoá, hoặc bạn không có quyền với mục này. Đang nạp lại…',
    'error',
  )
  setTimeout(() => void bbLoad(), 400)
}
