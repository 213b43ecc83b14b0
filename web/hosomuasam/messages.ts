// Dialogs of the procurement page.
import { html } from 'lit-html'
import { type Dialog, openDialog } from '#components/dialog'

export interface DialogButton {
  nhan: string
  /** "chinh": the main one; "do": it deletes. */
  loai?: 'chinh' | 'do'
  /** The dialog closes afterwards, unless the answer is false. */
  xuLy?: (element: HTMLElement) => unknown
}
const looks = { '': 'btn btn-outline-secondary', chinh: 'btn btn-primary', do: 'btn btn-danger' }

/** A dialog with its own buttons; the main one stands last. */
export function showDialog(
  title: string,
  body: unknown,
  buttons: DialogButton[],
  closed?: () => void,
  size?: 'lg' | 'xl',
): Dialog {
  const press = (button: DialogButton, dialog: Dialog) => () => {
    if (button.xuLy?.(dialog.element) !== false) dialog.close()
  }
  return openDialog({
    title,
    size,
    body: () => (typeof body === 'function' ? (body as () => unknown)() : body),
    cancel: '',
    guard: false,
    closed,
    buttons: (dialog) =>
      [...buttons]
        .sort((a, b) => Number(!!a.loai) - Number(!!b.loai))
        .map(
          (button) =>
            html`<button type="button" class=${looks[button.loai ?? '']} @click=${press(button, dialog)}>
              ${button.nhan}
            </button>`,
        ),
  })
}
