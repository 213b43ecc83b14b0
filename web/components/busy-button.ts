// The button that works while it saves: it takes no second press, and says beside itself what went wrong.
import { html, nothing } from 'lit-html'
import { AsyncDirective } from 'lit-html/async-directive.js'
import { directive } from 'lit-html/directive.js'
import { askBeforeLeaving } from '#utils/page/leaving'
import { onChanged } from '#utils/news'
import { reasonOf } from '#utils/reason'
import { workingLabel, NOTHING_STORED, logError, LONG_WAIT, NETWORK_WEAK, whyWaiting } from './page/at-work'
import { confirmDoubts, refusalText } from './dialog'
import { isDialogOpen } from './dialog-stack'
import { doubtsIn, formAround, goToField, refusedFields } from './fields/field-marks'
import { redraw } from './screens'
import { complaintPlaces, beginPress, showToast } from './toast'
import { holdsUnsaved } from './fields/unless-typed'

/** A main button that saves, not one that searches or prints. */
export const isSaveButton = (button: Element) =>
  !!button.closest('.k-save, .modal-footer, .card-footer') || /\bLưu\b|💾/.test(button.textContent ?? '')

export interface BusyOptions {
  look?: string
  /** What it reads meanwhile. */
  busy?: string
  id?: string
  title?: string
  disabled?: boolean
}

/** In ms: by then the page shows what was saved. */
const JUST_SAVED = 1000

/** Buttons that are saving: what they complain of stands beside them. */
const working = new Set<BusyButton>()
/** They say that something waits on the device: until it has arrived. */
const unsent = new Set<BusyButton>()
const waits = { writes: 0, entries: 0 }
const waiting = () => waits.writes + waits.entries
function note(now: Partial<typeof waits>) {
  Object.assign(waits, now)
  if (waiting()) return
  for (const button of unsent) button.tell('')
  unsent.clear()
}
onChanged('heldSaves', (writes) => note({ writes }))
onChanged('outbox', ({ left }) => note({ entries: left }))

class BusyButton extends AsyncDirective {
  private saving = false
  private problem = ''
  /** Says it elsewhere, as long as the place may go because of this press. */
  private told: (() => void) | undefined
  private pressedAt: Element | undefined
  private last: [unknown, () => unknown, BusyOptions?] = ['', () => {}]

  render(label: unknown, run: () => unknown, options: BusyOptions = {}) {
    this.last = [label, run, options]
    const { look: kind = 'btn btn-primary', busy, id, title, disabled } = options
    return html`<button
        type="button"
        class=${kind}
        id=${id ?? nothing}
        title=${title ?? nothing}
        ?disabled=${this.saving || disabled}
        aria-busy=${this.saving}
        @click=${this.press}
      >
        ${this.saving ? workingLabel(busy) : label}</button
      >${this.problem && html`<span class="k-problem k-lines" role="alert">${this.problem}</span>`}`
  }

  /** Somebody may have gone on to another tab while it waits for the network. */
  get inSight() {
    return !!this.pressedAt?.isConnected && !this.pressedAt.closest('[hidden]')
  }

  tell(problem: string, asToast?: () => void) {
    this.problem = problem
    this.told = asToast
    this.turn(this.saving)
  }

  /** A bar that stands there while something is unsaved goes with the save, and with it what was said beside its button. */
  protected override disconnected() {
    this.told?.()
    this.told = undefined
  }

  private press = async ({ currentTarget }: Event) => {
    if (this.saving) return
    const button = (this.pressedAt = currentTarget as HTMLElement)
    const isFocused = document.activeElement === button
    const isSave = isSaveButton(this.pressedAt)
    this.tell('')
    // The main button of a form or card takes what stands in its fields.
    if (/-primary/.test(this.last[2]?.look ?? 'btn-primary')) {
      const box = formAround(currentTarget as Element)
      const refused = refusedFields(box)
      if (refused[0]) {
        goToField(refused[0])
        return isSave ? this.tell(refusalText(refused)) : showToast(refusalText(refused), 'warning')
      }
      if (doubtsIn(box).length && !(await confirmDoubts(box))) return
    }
    this.turn(true)
    if (isSave) working.add(this)
    const isUnsent = unsent.delete(this)
    const before = waiting()
    const done = beginPress()
    const tellWhy = (text: string) => {
      if (!this.saving || (text !== NOTHING_STORED && navigator.onLine)) return
      if (isSave) this.tell(text)
      else showToast(text, 'warning', LONG_WAIT)
    }
    const long = setTimeout(() => void whyWaiting().then(tellWhy), LONG_WAIT)
    try {
      await this.last[1]()
      done()
    } catch (error) {
      logError(error)
      showToast(reasonOf(error), 'error')
    } finally {
      clearTimeout(long)
      if (waiting() > before || (isUnsent && waiting())) unsent.add(this)
      working.delete(this)
      const { told } = this
      // By then it may say what came of the next press.
      setTimeout(() => this.told === told && (this.told = undefined), JUST_SAVED)
      if (this.problem === NETWORK_WEAK || this.problem === NOTHING_STORED) this.problem = ''
      this.turn(false)
      // A button that takes no press loses the focus: whoever works by keyboard goes on from here.
      if (isFocused && this.inSight && document.activeElement === document.body) button.focus({ preventScroll: true })
    }
  }

  private turn(saving: boolean) {
    this.saving = saving
    if (this.isConnected) this.setValue(this.render(...this.last))
  }
}

/**
 * A button that reads "Đang lưu…" and takes no second press until `run` is done: `${busyButton('💾 Lưu phiếu', save)}`.
 * What fails is said in a toast.
 */
export const busyButton = directive(BusyButton)

// A save that fails speaks beside its button; in a dialog, the dialog does.
complaintPlaces.push((text, asToast) => {
  const button = [...working].filter(({ inSight }) => inSight).at(-1)
  if (!button || isDialogOpen()) return false
  button.tell(text, asToast)
  redraw()
  return true
})

/** What is typed into a form or card of the page is asked about, as far as its fields show what is stored. */
askBeforeLeaving(() =>
  [...document.querySelectorAll('main .btn-primary')].some(
    (button) =>
      isSaveButton(button) &&
      [...formAround(button).querySelectorAll<HTMLInputElement>('input, textarea')].some(holdsUnsaved),
  ),
)
