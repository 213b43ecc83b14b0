// A dialog whose typed text outlives the page: Android drops pages while the camera is open or the phone in a pocket.
import { html, nothing } from 'lit-html'
import { showDayTime } from '#utils/dates'
import { auth } from '#utils/backend'
import { fieldStore, fieldStoreReady } from '#utils/field-store'
import { type Dialog, type DialogOptions, openDialog } from './dialog'
import { redraw } from './screens'

/** What the form holds, as plain values and pictures; taken back as it was. */
export interface Typed<State> {
  /** One text lies under each name: the form, and the record that is being edited. */
  name: string
  read: () => State
  restore: (state: State) => unknown
}

/** Saved, or dropped on purpose: then it goes. */
export function openFieldForm<State extends object>(typed: Typed<State>, options: DialogOptions): Dialog {
  const key = `${auth.currentUser?.uid}/${typed.name}`
  let since = ''
  let closed = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const keep = () => {
    if (!closed) void fieldStore()?.put('typed', { at: new Date().toISOString(), state: typed.read() }, key)
  }
  const keepSoon = (own: Dialog) => {
    clearTimeout(timer)
    if (own.changed) timer = setTimeout(keep, 300)
  }
  const dialog = openDialog({
    ...options,
    body(own) {
      keepSoon(own) // a photo comes seconds after the press
      return html`${
        since
          ? html`<p class="alert alert-info py-2" role="status">
              Đây là nội dung bạn đang nhập dở lúc ${showDayTime(since)}.
            </p>`
          : nothing
      }
      ${options.body(own)}`
    },
    closed() {
      closed = true
      clearTimeout(timer)
      void fieldStore()?.delete('typed', key)
      options.closed?.()
    },
  })
  for (const type of ['input', 'change']) dialog.element.addEventListener(type, () => keepSoon(dialog))
  void fieldStoreReady.then(async () => {
    const found = (await fieldStore()?.get('typed', key)) as { at: string; state: State } | undefined
    if (!found || dialog.changed || closed) return
    typed.restore(found.state)
    since = found.at
    dialog.changed = true
    redraw()
  })
  return dialog
}
