// Dialogs above the page, confirmations, and the question for a reason.
import { html, nothing } from 'lit-html'
import { publish } from '#utils/modules'
import { reasonOf } from '#utils/reason'
import { workingLabel, NOTHING_STORED, logError, LONG_WAIT, NETWORK_WEAK, whyWaiting } from './page/at-work'
import { doubtsIn, goToField, refusalOf, refusedFields } from './fields/field-marks'
import { backdrop, beginDialog, removeDialog, type Dialog, dialogLook, putDialog, dialogStack } from './dialog-stack'
import { redraw } from './screens'
import { forgetMessages, beginPress } from './toast'

export type { Dialog }

export interface DialogOptions {
  /** A getter may follow what the dialog shows. */
  title: unknown
  /** Drawn at every redraw, like any view. */
  body: (dialog: Dialog) => unknown
  /**
   * The main button, also reached by Enter. The dialog closes when `run` is done, and stays with all that was typed
   * when it answers false or fails; what failed is then said in the dialog.
   */
  save?: {
    label: string
    run: (dialog: Dialog) => unknown
    danger?: boolean
    /** What it reads meanwhile; a getter may say how far it is. */
    busy?: string
    id?: string
    /** There is nothing to save, as the dialog says in words. */
    disabled?: () => boolean
    /** `run` says itself what is wrong in the fields; else a marked one stops it. */
    checks?: boolean
  }
  /** Further buttons, in front of the main one. */
  buttons?: (dialog: Dialog) => unknown
  /** The button that leaves: "Hủy" beside a main button, "Đóng" alone; '' for none. */
  cancel?: string
  /** Only the buttons at its foot close it: no ✕, and not Esc. For codes that are on their way by mail. */
  firm?: boolean
  /** `lg`: two columns; `xl`: a wide table. */
  size?: 'lg' | 'xl'
  /** Element id of the dialog, where others look for it. */
  id?: string
  /** A press beside the dialog leaves it, as Esc does. */
  leaveOutside?: boolean
  /**
   * False: what was typed may be lost without a question (a search, a choice). A function says whether anything would be:
   * for dialogs with several parts that are saved one by one.
   */
  guard?: boolean | (() => boolean)
  closed?: () => void
}

const sizes = { md: 'modal-dialog', lg: 'modal-dialog modal-lg', xl: 'modal-dialog modal-xl' }

export function openDialog(options: DialogOptions): Dialog {
  const { save, size = 'md', guard = true } = options
  forgetMessages()
  // Over a weak network a form comes late, and its button was pressed again: the second one takes the place of the first.
  const twin = options.id ?? (typeof options.title === 'string' ? options.title : undefined)
  const first = dialogStack.at(-1)
  if (twin && first?.twin === twin) removeDialog(first)
  const dialog = beginDialog(options.closed)
  dialog.twin = twin
  dialog.isRead = !save
  for (const type of ['pointerdown', 'keydown', 'click', 'input'])
    dialog.element.addEventListener(type, () => (dialog.twin = undefined), { capture: true, once: true })
  closeFieldsWhile(() => dialog.saving, dialog.element)
  const { id: name } = dialog.element
  dialog.holds = () => dialog.changed && (typeof guard === 'function' ? guard() : guard)
  dialog.leave = async () => {
    if (dialog.saving || options.firm) return
    if (!dialog.holds() || (await askToDrop())) dialog.close()
  }
  dialog.save = async () => {
    if (!save || dialog.saving || save.disabled?.()) return
    if (!save.checks) {
      const refused = refusedFields(dialog.element)
      if (refused[0]) {
        goToField(refused[0])
        dialog.problem = `✕ ${refusalText(refused)}`
        return redraw()
      }
      dialog.problem = ''
      if (doubtsIn(dialog.element).length && !(await confirmDoubts(dialog.element, dialog))) return
    }
    dialog.saving = true
    dialog.problem = ''
    dialog.told = []
    redraw()
    const done = beginPress()
    // Only while nothing is asked above it: a person may think as long as he likes.
    let waited = 0
    const waiting = setInterval(() => {
      if (dialogStack.at(-1) !== dialog || (waited += 1000) < LONG_WAIT) return
      clearInterval(waiting)
      if (dialog.problem || save.busy || !dialog.saving) return
      void whyWaiting().then((text) => {
        if (dialog.problem || !dialog.saving) return
        dialog.problem = text
        redraw()
      })
    }, 1000)
    try {
      if ((await save.run(dialog)) !== false) {
        dialog.close()
        done()
        // It went all the same, and the place beside its button with it.
        for (const asToast of dialog.told) asToast()
      }
    } catch (error) {
      logError(error)
      dialog.problem = `✕ ${reasonOf(error)}`
    } finally {
      clearInterval(waiting)
      if ([NETWORK_WEAK, NOTHING_STORED].includes(dialog.problem)) dialog.problem = ''
      dialog.saving = false
      redraw()
    }
  }
  const submit = (event: Event) => {
    event.preventDefault()
    void dialog.save()
  }
  const leave = () => void dialog.leave()
  const view = () =>
    html`${backdrop(dialog)}
      <div
        class=${dialogLook(dialog)}
        id=${options.id ?? nothing}
        role="dialog"
        aria-modal="true"
        aria-labelledby="${name}-title"
        @mousedown=${(event: Event) => {
          if (options.leaveOutside && event.target === event.currentTarget) leave()
        }}
        @input=${(event: Event) => {
          if ((event.target as HTMLInputElement).type !== 'search') dialog.changed = true
        }}
      >
        <form class="${sizes[size]} modal-dialog-scrollable" novalidate @submit=${submit}>
          <div class="modal-content">
            <div class="modal-header">
              <h2 class="modal-title h5" id="${name}-title">${options.title}</h2>
              ${
                options.firm
                  ? nothing
                  : html`<button type="button" class="btn-close" aria-label="Đóng" @click=${leave}></button>`
              }
            </div>
            <div class="modal-body">${options.body(dialog)}</div>
            <div class="modal-footer">
              ${dialog.problem && html`<span class="k-problem k-lines" role="alert">${reasonOf(dialog.problem)}</span>`}
              ${
                options.cancel === ''
                  ? nothing
                  : html`<button
                      type="button"
                      class="btn btn-outline-secondary"
                      ?disabled=${dialog.saving}
                      @click=${options.firm ? dialog.close : leave}
                    >
                      ${options.cancel ?? (save ? 'Hủy' : 'Đóng')}
                    </button>`
              }
              ${options.buttons?.(dialog)}
              ${
                save &&
                html`<button
                  id=${save.id ?? nothing}
                  class=${save.danger ? 'btn btn-danger' : 'btn btn-primary'}
                  ?disabled=${dialog.saving || !!save.disabled?.()}
                  aria-busy=${dialog.saving}
                >
                  ${dialog.saving ? workingLabel(save.busy) : save.label}
                </button>`
              }
            </div>
          </div>
        </form>
      </div>`
  putDialog(dialog, view)
  return dialog
}

/**
 * What is typed while a dialog saves would go with it: its fields take nothing. Not by `inert`: a save that refuses a field
 * leads to it, and only a field that can have the focus takes it.
 */
export function closeFieldsWhile(isSaving: () => boolean, dialog: HTMLElement) {
  const keepOut = (event: Event) => {
    const field = (event.target as HTMLElement).closest('.modal-body') && (event.target as HTMLElement)
    if (!field || !isSaving() || ['Tab', 'Escape'].includes((event as KeyboardEvent).key)) return
    event.preventDefault()
    event.stopPropagation()
    if (!event.cancelable) field.blur() // the word that a telephone's keyboard is still composing
  }
  for (const type of ['beforeinput', 'keydown', 'mousedown', 'click']) dialog.addEventListener(type, keepOut, true)
}

export interface Question {
  title: unknown
  text?: unknown
  /** Verb and thing: "Xóa phiếu". */
  yes?: string
  /** The safe answer, which has the focus: "Giữ lại" for a deletion. */
  no?: string
  danger?: boolean
  /** Enter agrees: for steps of the daily work that can be taken back. */
  enter?: boolean
  /** Element id of the dialog, where others look for it. */
  id?: string
}

/** Asks before something is done: true only for a press on `yes`. */
export function ask({ title, text, yes = 'Đồng ý', no = 'Hủy', danger, enter, id }: Question) {
  return new Promise<boolean>((answer) => {
    let sure = false
    const dialog = beginDialog(() => answer(sure))
    const { id: name } = dialog.element
    const agree = () => {
      sure = true
      dialog.close()
    }
    putDialog(
      dialog,
      () =>
        html`${backdrop(dialog)}
          <div
            class=${dialogLook(dialog)}
            id=${id ?? nothing}
            role="alertdialog"
            aria-modal="true"
            aria-labelledby="${name}-title"
            aria-describedby="${name}-text"
          >
            <div class="modal-dialog modal-dialog-centered">
              <div class="modal-content">
                <div class="modal-body p-4">
                  <h2 class="h5" id="${name}-title">${title}</h2>
                  <div class="k-lines" id="${name}-text">${text}</div>
                </div>
                <div class="modal-footer">
                  ${
                    no &&
                    html`<button type="button" class="btn btn-outline-secondary" @click=${dialog.close}>${no}</button>`
                  }
                  <button
                    type="button"
                    class=${danger ? 'btn btn-danger' : 'btn btn-primary'}
                    ?autofocus=${enter}
                    @click=${agree}
                  >
                    ${yes}
                  </button>
                </div>
              </div>
            </div>
          </div>`,
    )
  })
}

/** The page's confirmation, by the name that other modules call. `enter`: see `Question`. */
export function showConfirm(message: string, title: unknown = 'Xác nhận', enter = false) {
  return ask({ title, text: message, enter })
}

/** A message that has to be read. */
export async function showAlert(message: string, title: unknown = 'Thông báo') {
  await ask({ title, text: reasonOf(message), yes: 'Đóng', no: '' })
}

export interface ReasonOptions {
  text?: unknown
  label?: string
  yes?: string
  value?: string
  danger?: boolean
  /** May be left empty. */
  optional?: boolean
}

/** Asks for a reason or another short text; null when the person leaves. */
export function askReason(title: unknown, options: ReasonOptions = {}) {
  const { text, label = 'Lý do', yes = 'Xác nhận', value = '', danger, optional } = options
  return new Promise<string | null>((answer) => {
    let result: string | null = null
    openDialog({
      title,
      guard: false,
      body: ({ problem, element }) =>
        html`${text && html`<p class="k-lines">${text}</p>`}
          <label class=${optional ? 'form-label' : 'form-label k-req'} for="${element.id}-text">${label}</label>
          <textarea
            class=${problem ? 'form-control is-invalid' : 'form-control'}
            id="${element.id}-text"
            rows="3"
            .defaultValue=${value}
          ></textarea>`,
      save: {
        label: yes,
        danger,
        run(dialog) {
          const written = dialog.element.querySelector('textarea')!.value.trim()
          if (!written && !optional) {
            dialog.problem = `✕ Chưa nhập ${label.toLowerCase()}.`
            dialog.element.querySelector('textarea')!.focus()
            return false
          }
          result = written
        },
      },
      closed: () => answer(result),
    })
  })
}

// ---- what stands in the fields

export const refusalText = (refused: HTMLInputElement[]) =>
  refused.length > 1 ? `Còn ${refused.length} ô cần sửa` : refusalOf(refused[0]!)

const confirmed = new WeakMap<object, Set<string>>()

/** What hardly can be is asked about once; `owner` remembers what was confirmed. */
export async function askOnce(doubts: readonly string[], owner: object) {
  const known = confirmed.get(owner) ?? new Set()
  const left = [...new Set(doubts)].filter((text) => !known.has(text))
  if (!left.length) return true
  const text = left.join('\n\n') // on a phone each of them takes several lines
  const sure = await ask({ title: 'Có đúng như vậy không?', text, yes: 'Vẫn lưu', no: 'Xem lại' })
  if (sure) confirmed.set(owner, new Set([...known, ...left]))
  return sure
}

/** The same for the unlikely values in the fields of an element; who looks again begins at the first of them. */
export async function confirmDoubts(box: Element, owner: object = {}) {
  const doubts = doubtsIn(box)
  const sure = await askOnce(
    doubts.map(({ note }) => note.text),
    owner,
  )
  if (sure) for (const { note } of doubts) note.sure = true
  else if (doubts[0]) goToField(doubts[0].input)
  return sure
}

export const askToDrop = () =>
  ask({
    title: 'Bỏ những gì vừa nhập?',
    text: 'Nội dung vừa nhập chưa được lưu.',
    yes: 'Bỏ, không lưu',
    no: 'Nhập tiếp',
    danger: true,
  })

publish({ showConfirm, showAlert })
declare module '#utils/modules' {
  interface Modules {
    showConfirm: typeof showConfirm
    showAlert: typeof showAlert
  }
}
