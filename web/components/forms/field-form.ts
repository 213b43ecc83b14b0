// A dialog whose typed text outlives the page: Android drops pages while the camera is open or the phone in a pocket.
import { html, nothing } from 'lit-html'
import { isDay, showDay, showDayTime, thisMoment } from '#utils/dates'
import { auth } from '#utils/server/backend'
import { fieldStore, fieldStoreReady, type KeptForm, keepTyped, typedForms } from '#utils/offline/field-store'
import { notify } from '#utils/notify'
import { type DialogOptions, openDialog } from '#components/dialog'
import { type Dialog, topDialog } from '#components/dialog-stack'
import { nameOf } from '#components/fields/field-marks'
import { drawNow, redraw } from '#components/screens'

/** What the form holds, as plain values and pictures; taken back as it was. */
export interface KeptFormOptions<State> {
  /** One text lies under each name: the form, and the record that is being edited. */
  name: string
  read: () => State
  restore: (state: State) => unknown
}

/** For a form that stands in its page; a dialog has it by `openFieldForm`. */
export function keptForm<State extends object>(
  { name, read, restore }: KeptFormOptions<State>,
  seen?: KeptForm['seen'],
) {
  const key = () => `${auth.currentUser?.uid}/${name}`
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    /** At every change, also when a photo comes seconds after the press. */
    keepSoon() {
      clearTimeout(timer)
      timer = setTimeout(() => {
        void keepTyped(auth.currentUser?.uid, name, { at: thisMoment().toISOString(), state: read(), seen })
      }, 300)
    },
    /** Saved, or dropped on purpose. */
    drop() {
      clearTimeout(timer)
      void fieldStore()?.delete('typed', key())
    },
    /** Since when it lies there, once it stands in the form; '' where there is none, or somebody types already. */
    async takeBack(isTyped: () => boolean): Promise<string> {
      await fieldStoreReady
      const found = (await fieldStore()?.get('typed', key())) as KeptForm<State> | undefined
      if (!found || isTyped()) return ''
      Object.assign(seen ?? {}, found.seen)
      restore(found.state)
      if (found.isPart)
        notify('Máy đã đầy nên không giữ được ảnh của phiếu này. Hãy chụp hoặc chọn lại ảnh.', 'warning')
      const focused = document.activeElement as HTMLElement | null
      focused?.blur() // a field in which somebody stands does not follow the state
      drawNow()
      focused?.focus()
      return found.at
    },
  }
}

/** Above the fields, when the page or the dialog was opened anew. `met`: what others have stored in them since. */
export const takenBackNote = (since: string, met: readonly string[] = []) =>
  since
    ? html`<p class="alert ${met.length ? 'alert-warning' : 'alert-info'} py-2" role="status">
        Đây là nội dung bạn đang nhập dở lúc
        ${showDayTime(since)}.${met.length ? ` Từ lúc đó người khác đã ghi: ${met.join('; ')}. Hãy kiểm tra trước khi lưu.` : nothing}
      </p>`
    : nothing

const open: { name: string; read: () => object; dialog?: Dialog }[] = []
/** What stands in the dialog on top: for an entry that may be refused when it is long closed. `says`: in words. */
export function typedInDialog() {
  const form = open.at(-1)
  const element = form?.dialog?.element ?? topDialog()
  if (!element) return undefined
  const title = element.querySelector('.modal-title')?.textContent.trim()
  return { title, form: form && { name: form.name, state: form.read() }, says: wordsIn(element) }
}
type Field = HTMLInputElement | HTMLSelectElement
const fieldsIn = (form: Element) => [...form.querySelectorAll<Field>('input, select, textarea')]
const calledOf = (field: Field) => nameOf(field as HTMLInputElement)
function textIn(field: Field) {
  const { value, type } = field
  if (type === 'checkbox' || type === 'radio') return (field as HTMLInputElement).checked ? 'có' : ''
  if ('selectedOptions' in field) return value && (field.selectedOptions[0]?.text ?? '')
  return isDay(value) ? showDay(value) : value
}
const wordsIn = (form: Element) =>
  fieldsIn(form).flatMap((field) => {
    const [name, text] = [calledOf(field), textIn(field)]
    if (!name || !text) return []
    return field.type === 'checkbox' || field.type === 'radio' ? name : `${name}: ${text}`
  })
const textsIn = (form: Element) =>
  Object.fromEntries(fieldsIn(form).flatMap((field) => (calledOf(field) ? [[calledOf(field)!, textIn(field)]] : [])))

const openers = new Map<string, (record: string) => unknown>()
const WANTED = 'formToOpen'
/** How the forms are opened whose names begin so; the rest of a name is the record, '' for a new one. */
export function formsOpenBy(beginning: string, open: (record: string) => unknown) {
  openers.set(beginning, open)
  const wanted = sessionStorage.getItem(WANTED)
  if (wanted?.startsWith(beginning)) setTimeout(() => void openForm(wanted)) // when the rest of its file is there
}

/** Its tab and its record may still be on their way, ms. */
const [PAUSE, PATIENCE] = [500, 5000]
/** Opens the form of this name, also on the page that follows this one. False: nobody here knows how. */
export async function openForm(name: string): Promise<boolean> {
  sessionStorage.setItem(WANTED, name)
  const isOpen = () => open.some((form) => form.name === name)
  for (let waited = 0; waited < PATIENCE && !isOpen(); waited += PAUSE) {
    const beginning = [...openers.keys()].find((one) => name.startsWith(one)) ?? ''
    openers.get(beginning)?.(name.slice(beginning.length))
    if (!isOpen()) await new Promise((done) => setTimeout(done, PAUSE))
  }
  sessionStorage.removeItem(WANTED)
  return isOpen()
}

/** Saved, or dropped on purpose: then it goes. */
export function openFieldForm<State extends object>(typed: KeptFormOptions<State>, options: DialogOptions): Dialog {
  const seen: Record<string, string> = {}
  let met: string[] = []
  let stored: typeof seen = {}
  const restore = (state: State) => {
    drawNow()
    stored = textsIn(dialog.element)
    typed.restore(state)
  }
  const kept = keptForm({ ...typed, restore }, seen)
  const here: (typeof open)[number] = { name: typed.name, read: typed.read }
  open.push(here)
  let since = ''
  let closed = false
  let isKept = false
  let isHeld = false
  const keepSoon = (own: Dialog) => {
    if (closed || isHeld) return
    if (own.changed) kept.keepSoon()
    else if (isKept) kept.drop() // saved, and still open
    isKept = own.changed
  }
  const entry = {
    entered(now: boolean) {
      isHeld = now
      if (now) kept.drop()
      else keepSoon(dialog)
    },
  }
  typedForms.push(entry)
  const dialog = openDialog({
    ...options,
    body(own) {
      keepSoon(own)
      return html`${takenBackNote(since, met)} ${options.body(own)}`
    },
    closed() {
      closed = true
      open.splice(open.indexOf(here), 1)
      typedForms.splice(typedForms.indexOf(entry), 1)
      kept.drop()
      options.closed?.()
    },
  })
  here.dialog = dialog
  /** What stood there before anything was typed: what came since, the form may have filled in by itself. */
  let found: typeof seen = {}
  const see = (target: EventTarget | null) => {
    if (!dialog.changed) found = textsIn(dialog.element)
    const name = target instanceof HTMLElement && 'value' in target && calledOf(target as Field)
    if (name && name in found) seen[name] ??= found[name]!
  }
  dialog.element.addEventListener('focusin', ({ target }) => see(target))
  if (dialog.element.contains(document.activeElement)) see(document.activeElement) // the first field has it already
  const typedOn = () => {
    isHeld = false
    keepSoon(dialog)
  }
  for (const type of ['input', 'change']) dialog.element.addEventListener(type, typedOn)
  void kept
    .takeBack(() => dialog.changed || closed)
    .then((at) => {
      if (!at) return
      since = at
      const mine = textsIn(dialog.element)
      met = Object.keys(seen).flatMap((name) => {
        const [before, now] = [seen[name], stored[name]]
        return now === undefined || now === before || now === mine[name] ? [] : `${name} “${now || 'trống'}”`
      })
      Object.assign(seen, stored)
      dialog.changed = true
      redraw()
    })
  return dialog
}
