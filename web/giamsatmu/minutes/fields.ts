// The fields of a block. On paper their text stands in their place.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { refusalOf } from '#components/fields/field-marks'
import { narrow } from '#components/page/narrow'
import { type NumberForm, settleNumber } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { BLOCK_FIELDS, type Field } from './core/blocks'
import { readTime, afterTick } from './core/values'
import { mayEdit, mayEditField, typeField, valueOf } from './minutes'

/**
 * The one place that builds these ids: wrongIn looks the inputs up by them and the labels in
 * field() point to them, so an input with another id would lose its label and its check.
 */
const idOf = (block: string, field: string) => `bb_${block}_${field}`
/** What stands in a field of the block and cannot be; '' without any. */
export const wrongIn = (block: string) =>
  (BLOCK_FIELDS[block] ?? []).map(({ name }) => refusalOf(document.getElementById(idOf(block, name)))).find(Boolean) ??
  ''

/**
 * Filled from the same valueOf as the input beside it, at the moment of drawing.
 */
const printed = (block: string, field: string) => html`<span class="bb-printed">${valueOf(block, field)}</span>`
/**
 * Returns the listener for one field, which hands on the raw text at each keystroke. Numbers and
 * times run it again on change, after their text has been put in order, so the settled form
 * replaces the raw one.
 */
const keep =
  (block: string, field: string) =>
  ({ target }: Event) =>
    typeField(block, field, (target as HTMLInputElement).value)

/** People or trees; what is measured. */
const numbers: Record<'number' | 'percent', NumberForm> = { number: { decimals: 0 }, percent: { unit: '%' } }

/** A line of text, or a number. */
export const textField = (block: string, field: string, numeric?: NumberForm) =>
  html`<input
      class=${numeric ? 'form-control no-print text-end' : 'form-control no-print'}
      style=${numeric ? 'width:7rem' : nothing}
      id=${idOf(block, field)}
      inputmode=${numeric ? 'decimal' : nothing}
      autocomplete="off"
      ?disabled=${!mayEditField(block, field)}
      .value=${live(valueOf(block, field))}
      @input=${keep(block, field)}
      @change=${(event: Event) => {
        if (!numeric) return
        settleNumber(event.target as HTMLInputElement, numeric)
        keep(block, field)(event)
      }}
    />${printed(block, field)}`

/** Text that is only read must be seen whole: a field that is switched off does not scroll under a finger. */
const rowsOf = (text: string) => {
  // Estimated letters to a line on a narrow and on a wide screen.
  const letters = narrow.matches ? 34 : 50
  // Each typed line takes at least one row, also an empty one. A line of 120 letters takes 3 rows
  // at 50 letters and 4 at 34.
  return text.split('\n').reduce((rows, line) => rows + Math.max(1, Math.ceil(line.length / letters)), 0)
}

/**
 * The height comes from the stored text with a minimum of two rows, so it follows the text at the
 * next drawing.
 */
export const textArea = (block: string, field: string) =>
  html`<textarea
      class="form-control no-print"
      id=${idOf(block, field)}
      rows=${Math.max(2, rowsOf(valueOf(block, field)))}
      ?disabled=${!mayEditField(block, field)}
      .value=${live(valueOf(block, field))}
      @input=${keep(block, field)}
    ></textarea
    >${printed(block, field)}`

// ---- times

/** While somebody types: digits, with the colon once there are four. */
export function bbGioGo(input: HTMLInputElement) {
  // A colon that was typed by hand stays, everything else but digits goes.
  const digits = input.value.replace(/[^\d:]/g, '')
  // Only exactly four digits match: "0730" becomes "07:30", while "073" and "07:3" stay as they
  // are, so deleting backwards is not disturbed.
  input.value = digits.replace(/^(\d\d)(\d\d)$/, '$1:$2')
}

/** When the field is left. */
export function bbGioChuan(input: HTMLInputElement) {
  // "7" gives "07:00", an empty field gives '', and "2460" gives undefined because 24 is no hour.
  const time = readTime(input.value)
  // A refused time is emptied here, and the change listener then stores the empty text instead of
  // the wrong one.
  input.value = time ?? ''
  // Must tell undefined from '': a field left empty is no mistake and gets no message.
  if (time !== undefined) return
  input.style.backgroundColor = '#fee2e2'
  setTimeout(() => (input.style.backgroundColor = ''), 900)
  showToast('Giờ phải trong khoảng 00:00 – 23:59', 'error')
}

/**
 * Both listeners rewrite the input first and call keep after it, because keep reads the text out
 * of the input. In the other order the unformatted text would be stored.
 */
export const timeField = (block: string, field: string) =>
  html`<input
      class="form-control text-center no-print"
      style="width:6rem"
      id=${idOf(block, field)}
      placeholder="hh:mm"
      inputmode="numeric"
      maxlength="5"
      autocomplete="off"
      ?disabled=${!mayEditField(block, field)}
      .value=${live(valueOf(block, field))}
      @input=${(event: Event) => {
        bbGioGo(event.target as HTMLInputElement)
        keep(block, field)(event)
      }}
      @change=${(event: Event) => {
        bbGioChuan(event.target as HTMLInputElement)
        keep(block, field)(event)
      }}
    />${printed(block, field)}`

// ---- ticks

/** What a tick box says of itself is all that this needs. */
export function bbTick(box: HTMLInputElement) {
  // `mot` is missing on a box of a field that takes several values, since tickBox leaves the
  // attribute out there.
  const { khoi = '', truong = '', giatri = '', mot } = box.dataset
  // A single choice is replaced, or emptied when its own box is unticked. With several, unticking
  // "a" in "a|b" leaves "b", and ticking it again gives "b|a".
  const value = mot ? (box.checked ? giatri : '') : afterTick(valueOf(khoi, truong), giatri, box.checked)
  typeField(khoi, truong, value)
  // Each box works out its tick from the stored value, so this drawing is what clears the other
  // boxes of a single choice.
  redraw()
}

export function tickBox(block: string, field: string, value: string, label: string, single = true) {
  const now = valueOf(block, field)
  // Compares whole values after the split, so a value that is merely part of a longer one does not
  // count as ticked.
  const on = single ? now === value : now.split('|').includes(value)
  // A tick asks for the right to the whole block, while the other inputs ask for the right to
  // their own field.
  return html`<label class="d-inline-flex align-items-center align-middle gap-2 me-3">
    <input
      class="form-check-input m-0 flex-shrink-0 no-print"
      type="checkbox"
      data-khoi=${block}
      data-truong=${field}
      data-giatri=${value}
      data-mot=${single ? '1' : nothing}
      .checked=${live(on)}
      ?disabled=${!mayEdit(block)}
      @change=${({ target }: Event) => bbTick(target as HTMLInputElement)}
    /><span class="bb-printed bb-box">${on ? '✓' : ' '}</span>${label}
  </label>`
}

// ---- a block

function field(block: string, one: Field) {
  const { name, label } = one
  // Has to return before the lookup below, which has no entry for ticks. A group of boxes has no
  // single input for a label to point to, so the group carries the name itself.
  if (one.kind === 'tick')
    return html`<div role="group" aria-label=${label} class="w-100">
      <span class="me-2 align-middle">${label}:</span>
      ${one.values.map(([value, text]) => tickBox(block, name, value, text, !one.several))}
    </div>`
  const input = {
    time: timeField,
    text: (b: string, f: string) => textField(b, f),
    // The wrappers supply the number form that textField takes as its third argument; without it
    // the input would be plain text and never be settled.
    number: (b: string, f: string) => textField(b, f, numbers.number),
    percent: (b: string, f: string) => textField(b, f, numbers.percent),
    area: textArea,
  }[one.kind]
  return html`<div class=${one.kind === 'area' ? 'bb-area' : ''}>
    <label class="form-label m-0" for=${idOf(block, name)}>${label}:</label> ${input(block, name)}
  </div>`
}

/**
 * Fields appear in the order of BLOCK_FIELDS; a block without an entry there gives an empty frame.
 */
export const blockFields = (block: string) =>
  html`<div class="bb-times">${(BLOCK_FIELDS[block] ?? []).map((one) => field(block, one))}</div>`
