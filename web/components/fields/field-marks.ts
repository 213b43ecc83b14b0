// What is wrong with what stands in a field: said there in words, and no save of its form goes past it.
type Field = HTMLInputElement

export interface Objection {
  /** In words for the person: "Diện tích: từ 0 đến 300 ha". */
  text: string
  /** It can be, but hardly is: asked about once, and not marked. */
  unlikely?: true
  /** The save itself judges it anew, with other fields: it is marked, and does not stop that save. */
  again?: true
}
/** An objection holds for the text that it was made to: whoever types or sets another one is free of it. */
interface Note extends Objection {
  typed: string
  sure?: true
}
const notes = new WeakMap<Element, Note>()
const words = new WeakMap<Element, HTMLElement>()

/** As people see it: a date field's `value` is another one (`date-text`). */
export const textShownIn = (input: Field) =>
  Reflect.get(Object.getPrototypeOf(input) as object, 'value', input) as string
/** Half a date, or one that no calendar has, reads as an empty field. */
export const isHalfDate = (input: Field) => !input.value && !!textShownIn(input)
const noteOf = (input: Field) => {
  const note = notes.get(input)
  return note?.typed === textShownIn(input) ? note : undefined
}

/** Why the field cannot be saved as it stands; '' when it can. */
export function refusalOf(input: Element | null) {
  const note = input ? noteOf(input as Field) : undefined
  return note && !note.unlikely ? note.text : ''
}

/** Marks a field that somebody has left, or frees it. */
export function markField(input: Element, objection?: Objection) {
  const field = input as Field
  if (objection) notes.set(field, { ...objection, typed: textShownIn(field) })
  else notes.delete(field)
  if (objection) field.addEventListener('input', follow)
  show(field)
}

const follow = ({ currentTarget }: Event) => show(currentTarget as Field)

function show(input: Field) {
  const text = refusalOf(input)
  input.classList.toggle('is-invalid', !!text)
  if (text) input.setAttribute('aria-invalid', 'true')
  else input.removeAttribute('aria-invalid')
  if (input.closest('.mf-form-row')) return // has a place for words of its own
  const box = words.get(input) ?? document.createElement('div')
  if (!text) return box.remove()
  words.set(input, box)
  box.className = 'invalid-feedback d-block'
  box.setAttribute('role', 'alert')
  if (box.textContent !== text) box.textContent = text
  const group = input.closest('.input-group')
  if (group) group.append(box)
  else (input.closest('.k-date') ?? input).after(box)
}

/** `d-none d-lg-block` is there on wide screens. */
const AWAY = '[hidden], .d-none:not([class*="d-md-"], [class*="d-lg-"])'

const notesIn = (box: Element) =>
  [...box.querySelectorAll('input')].flatMap((input) => {
    const note = input.disabled || input.closest(AWAY) ? undefined : noteOf(input)
    return note ? [{ input, note }] : []
  })

/** The name that people read beside a field. Of a label around its field only the first words: the unit stands behind the field. */
export function nameOf(input: HTMLInputElement) {
  // Templates leave comments of their own between the words.
  const words = [...(input.labels?.[0]?.childNodes ?? [])].filter((node) => node.nodeType !== Node.COMMENT_NODE)
  const texts = words.map((node) => node.textContent?.trim())
  const label = input.getAttribute('aria-label') ?? texts.find(Boolean)
  return label?.replace(/\s*[:*]+$/, '')
}

/** To type it anew. */
export function goToField(input: Field) {
  input.closest('details')?.setAttribute('open', '')
  input.focus()
  input.select()
}

/** The fields that keep their form from being saved. */
export const refusedFields = (box: Element) =>
  notesIn(box).flatMap(({ input, note }) => (note.unlikely || note.again ? [] : [input]))

/** Unlikely values that nobody has confirmed yet, with their fields. */
export const doubtsIn = (box: Element) =>
  notesIn(box).flatMap(({ input, note }) => (note.unlikely && !note.sure ? [{ input, note: note as Note }] : []))

/** The fields that a button saves: those of its form or card, or of the tab around a bar that has none. */
export function formAround(button: Element) {
  let box = button.closest('form, .modal, .card, main') ?? document.body
  while (!box.querySelector('input') && box.parentElement) box = box.parentElement
  return box
}
