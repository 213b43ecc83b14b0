// Dialogs of the procurement page.
import { html } from 'lit-html'
import { type Dialog, openDialog } from '#components/dialog'

export interface DialogButton {
  label: string
  /** "danger": it deletes. */
  look?: 'main' | 'danger'
  /** The dialog closes afterwards, unless the answer is false. */
  run?: (element: HTMLElement) => unknown
}
const looks = { '': 'btn btn-outline-secondary', main: 'btn btn-primary', danger: 'btn btn-danger' }

/** A dialog with its own buttons; the main one stands last. */
export function showDialog(
  title: string,
  body: unknown,
  buttons: DialogButton[],
  closed?: () => void,
  size?: 'lg' | 'xl',
): Dialog {
  const press = (button: DialogButton, dialog: Dialog) => () => {
    if (button.run?.(dialog.element) !== false) dialog.close()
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
        .sort((a, b) => Number(!!a.look) - Number(!!b.look))
        .map(
          (button) =>
            html`<button type="button" class=${looks[button.look ?? '']} @click=${press(button, dialog)}>
              ${button.label}
            </button>`,
        ),
  })
}
