// A stored value in a field: `.value=${unlessTyped(lot.note)}`, also `.checked`. The field follows the store,
// but not while somebody corrects what stands there, or it holds what the store has not.
import { noChange } from 'lit-html'
import { Directive, directive, type PropertyPart } from 'lit-html/directive.js'
import { redraw } from '#components/screens'

const given = new WeakMap<Element, unknown>()
const ticked = new WeakMap<Element, unknown>()
/** Somebody typed or ticked here what the store has not. */
export const holdsUnsaved = (field: HTMLInputElement | HTMLTextAreaElement) =>
  (given.has(field) && given.get(field) !== field.value) ||
  (ticked.has(field) && ticked.get(field) !== (field as HTMLInputElement).checked)

/** What the store had when the field was last drawn; undefined where nobody said. */
export const storedValue = (field: HTMLInputElement | HTMLTextAreaElement) => given.get(field) as string | undefined

/** The screen was told of what stands in the field: what it keeps of it is its own matter. */
export const noteValueTold = (field: HTMLInputElement) => given.has(field) && given.set(field, field.value)

/** What is typed next replaces all that stands there: somebody has only just come to the field, or it is empty. */
const isTypedAnew = ({ selectionStart, selectionEnd, value }: HTMLInputElement) =>
  selectionStart === 0 && selectionEnd === value.length

class UnlessTyped extends Directive {
  private written: unknown
  private chosen: string | undefined
  private wasOffered = false
  private readonly own = document.createElement('option')

  /** `offeredOnly`: a select takes no value that its options lack. */
  render(_stored: unknown, _offeredOnly = false) {
    return noChange
  }

  override update({ element, name }: PropertyPart, [stored, offeredOnly]: [unknown, boolean?]) {
    const value = name === 'value' ? String(stored ?? '') : stored
    if (element instanceof HTMLSelectElement) this.choose(element, String(value), offeredOnly)
    else this.write(element as HTMLInputElement, name, value)
    return noChange
  }

  private write(element: HTMLInputElement, name: string, value: unknown) {
    const field = element as unknown as Record<string, unknown>
    const first = this.written === undefined
    if (field[name] !== value) {
      const hasFocus = document.activeElement === element && name === 'value'
      const anew = hasFocus && isTypedAnew(element)
      if (!first && (field[name] !== this.written || (hasFocus && !anew))) {
        if (hasFocus) element.addEventListener('blur', redraw, { once: true })
        return
      }
      field[name] = value
      if (anew) element.select()
    }
    this.written = field[name]
    const known = { value: given, checked: ticked }[name]
    known?.set(element, this.written)
  }

  // A select loses its choice when its options are replaced, and gets them after this call.
  private choose(select: HTMLSelectElement, value: string, offeredOnly = false) {
    if (this.written === undefined) select.addEventListener('change', () => (this.chosen = select.value))
    if (this.written !== value) this.wasOffered = false
    this.written = value
    queueMicrotask(() => {
      if (this.chosen === this.written) this.chosen = undefined
      const wanted = this.chosen ?? value
      this.offer(select, offeredOnly ? '' : value)
      if (select.value !== wanted) select.value = wanted
      if (select.selectedIndex < 0) select.value = '' // what is offered no longer: the option for none
    })
  }

  // A stored value that the options lack stands among them by its own text: else any save would empty it. Once they
  // had it they decide: a team goes when another department is chosen.
  private offer(select: HTMLSelectElement, value: string) {
    const { own } = this
    this.wasOffered ||= [...select.options].some((option) => option !== own && option.value === value)
    if (!value || this.wasOffered) return own.remove()
    if (own.value !== value) own.value = own.textContent = value
    if (own.parentNode !== select) select.append(own)
  }
}

export const unlessTyped = directive(UnlessTyped)
