// The fields of the forms of batches and line records, and the groups of parameters by stage. All are drawn from `form-state`.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { button } from '#components/button'
import { type Choice, choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { type DataAttributes, dataset } from '#components/fields/dataset'
import { redraw } from '#components/screens'
import type { StageParams } from '#records/production-stages'
import { parameterField } from '#sanxuat/core/parameter-fields'
import { parameterLabel } from '#sanxuat/core/parameters'
import { maskMinutes } from '#sanxuat/time-masks'
import { completeTime, showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { formState, isMisread, setField, leaveField, fieldText, typeInField } from './form-state'
import { dryTempHint, fieldsOf, gradeChoices, limitOf, validateTCCSField } from './stage-parameters'
import { getStageLabel, mergesCrumbing, mergesPacking } from '#sanxuat/stages'

/**
 * A claim to the compiler, checked nowhere at run time: the handlers sit on the drawn element
 * itself. The select borrows the type as well and reads no more than `value` from it.
 */
type Event_ = Event & { target: HTMLInputElement }

/**
 * Not every field heeds all of these: `data` reaches `timeInput` alone, while `readonly`, `title`
 * and `placeholder` work in `numberInput` and `textInput`.
 */
export interface InputOptions {
  /**
   * A CSS class for the field. It gives way to `is-invalid` while the text is misread.
   */
  mark?: string
  readonly?: boolean
  title?: string
  label?: string
  placeholder?: string
  small?: boolean
  /** What other modules read from the field. */
  data?: DataAttributes
}

/**
 * One state shows at a time: with the mark `param-warning`, a readable field gets that class, and
 * a misread one gets `is-invalid` in its place, since a limit says nothing about a number that
 * could not be read.
 */
const look = (id: string, { mark = '', small }: InputOptions = {}) =>
  `form-control ${small ? 'form-control-sm' : ''} ${isMisread(id) ? 'is-invalid' : mark}`

/**
 * What number and text fields share. `nothing` takes the attribute off the element; an empty
 * `title` is dropped as well, but an empty `label` or `placeholder` is kept, as `??` lets '' pass.
 */
const controlled = (id: string, { readonly, title, label, placeholder }: InputOptions) => ({
  readonly: !!readonly,
  title: title || nothing,
  label: label ?? nothing,
  placeholder: placeholder ?? nothing,
  // Runs at each input event, so the form state has the text before the next redraw writes
  // `formState.texts` back into the field.
  typed: ({ target }: Event_) => typeInField(id, target.value),
  // Bound to `change`, which the browser fires when an edit is finished, not at each key.
  left: () => leaveField(id),
})

/**
 * A text field with a decimal keypad, not `type="number"`, for which browsers report '' when the
 * text is no number: here the misread text stays in sight with its warning. `live` compares with
 * what the element holds now, not with the last drawing, so a value set back by the state is
 * written even if the template's value did not change.
 */
export function numberInput(id: string, options: InputOptions = {}) {
  const { readonly, title, label, placeholder, typed, left } = controlled(id, options)
  return html`<input
    class="${look(id, options)} text-end"
    id=${id}
    inputmode="decimal"
    autocomplete="off"
    aria-label=${label}
    aria-invalid=${isMisread(id) ? 'true' : nothing}
    title=${isMisread(id) ? 'Số không đọc được, hoặc không thể có' : title}
    placeholder=${placeholder}
    ?readonly=${readonly}
    .value=${live(formState.texts[id] ?? '')}
    @input=${typed}
    @change=${left}
  />`
}

export function textInput(id: string, options: InputOptions = {}) {
  const { readonly, title, label, placeholder, typed, left } = controlled(id, options)
  return html`<input
    class=${look(id, options)}
    id=${id}
    autocomplete="off"
    aria-label=${label}
    title=${title}
    placeholder=${placeholder}
    ?readonly=${readonly}
    .value=${live(formState.texts[id] ?? '')}
    @input=${typed}
    @change=${left}
  />`
}

/** A time that is typed: 730 becomes 07:30. `left` runs when the field is left. */
export const timeInput = (id: string, left?: () => void, options: InputOptions = {}) =>
  html`<input
    class="${look(id, options)} time24"
    id=${id}
    inputmode="numeric"
    maxlength="5"
    autocomplete="off"
    placeholder="HH:MM"
    aria-label=${options.label ?? nothing}
    ${dataset(options.data)}
    .value=${live(formState.texts[id] ?? '')}
    @input=${({ target }: Event_) => {
      const atEnd = target.selectionStart === target.value.length
      typeInField(id, atEnd ? maskMinutes(target.value) : target.value)
    }}
    @change=${() => {
      setField(id, completeTime(fieldText(id)) || fieldText(id))
      left?.()
      redraw()
    }}
  />`

/**
 * A choice has no phase of typing, so one `change` does both steps: the value is entered first,
 * then the field counts as left.
 */
export const selectInput = (
  id: string,
  items: readonly Choice[],
  first?: string,
  { disabled = false, title = '' } = {},
) =>
  html`<select
    class="form-select"
    id=${id}
    title=${title || nothing}
    ?disabled=${disabled}
    @change=${({ target }: Event_) => {
      typeInField(id, target.value)
      leaveField(id)
    }}
  >
    ${choices(withStored(items, fieldText(id)), fieldText(id), first)}
  </select>`

/** What was stored under an older list stays to be seen. */
const withStored = (items: readonly Choice[], value: string) =>
  !value || items.some((item) => item.value === value) ? items : [...items, { value, label: value }]

export const dayInput = (id: string, change?: () => void, disabled = false) =>
  dateField({
    id,
    value: fieldText(id),
    disabled,
    // The order matters: the form state is told the new day and the field is left before the
    // caller's `change` runs, so that the callback does not work with the day before the choice.
    change(day) {
      typeInField(id, day)
      leaveField(id)
      change?.()
    },
  })

// ---- one parameter

/** The line below a field: a calculation, or how the value must be entered. By the field's id. */
const hintIds: Record<string, string> = {
  paramKLHoThucTe: 'klHoHint',
  paramDRCTruoc: 'drcTruocHint',
  paramNuocPhaLoang: 'dilutionHint',
  paramQuyKhoSauPL: 'quyKhoSauPLHint',
  paramNa2S2O5: 'na2s2o5Hint',
  paramHAS: 'hasHint',
  paramKLPhaLoang_TD: 'klPhaLoangHint',
  paramKLBotDayHo: 'botDayHoHint',
  paramKLMoiMuong: 'muongDistHint',
  paramNongDoAxit: 'acidConcHint',
  paramKLDungDichAxit: 'klDungDichHint',
  paramTGBatDauMuong: 'taodongTimeHint',
  paramNhietDoSay: 'dryTempHint',
}
/** Hints that follow from the fields at each drawing. */
export const liveHints: Record<string, () => unknown> = { dryTempHint }
/** Marks of fields whose limit is not in the standard's list of parameters. */
export const ownMarks: Record<string, () => string> = {}

function input(id: string, stage: string) {
  const { kind, choices: offered, derived } = parameterField(id)
  // With `??`, an own mark of '' stands and keeps the standard's check out; `||` would fall
  // through to it.
  const mark = ownMarks[id]?.() ?? validateTCCSField(id, stage)
  // A choice field without a list of its own offers the grades, each value being its own label.
  if (kind === 'choice')
    return selectInput(id, offered ?? gradeChoices().map((value) => ({ value, label: value })), '-- Chọn --')
  if (kind === 'time') return timeInput(id)
  if (kind === 'day') return dayInput(id)
  // Derived numbers are read-only here. The mark goes to number fields alone; any other kind ends
  // as plain text without one.
  return kind === 'number' ? numberInput(id, { mark, readonly: derived }) : textInput(id)
}

/**
 * Three outcomes where there is a limit: `param-warning` gives the red line, another mark the
 * tick, and an empty mark just the limit. `ownMarks` has no say here.
 */
function limitLine(id: string, stage: string) {
  const limit = limitOf(id, stage)
  if (!limit) return nothing
  const mark = validateTCCSField(id, stage)
  return html`<div class=${mark === 'param-warning' ? 'form-text text-danger fw-semibold' : 'form-text'}>
    ${mark === 'param-warning' ? '⚠ Ngoài chuẩn' : mark ? '✓ Chuẩn' : 'Chuẩn'} ${limit}
  </div>`
}

function parameter(id: string, stage: string) {
  const hint = hintIds[id]
  // A live hint comes before a stored one: `paramNhietDoSay` leads to `dryTempHint()`, `paramHAS`
  // to `formState.hints.hasHint`. The element is drawn even with nothing to say, but hidden.
  const said = hint && (liveHints[hint]?.() ?? formState.hints[hint])
  // Sets the width where there is no hint: on a large screen a label of 25 characters takes 3 of
  // 12 columns, one of 24 takes 2. A field with a hint takes 4.
  const long = parameterLabel(id).length > 24
  return html`<div
    class=${hint ? 'col-12 col-sm-6 col-lg-4' : long ? 'col-6 col-sm-4 col-lg-3' : 'col-6 col-sm-4 col-lg-2'}
  >
    <label class="form-label" for=${id}>${parameterLabel(id)}</label>
    ${input(id, stage)} ${limitLine(id, stage)}
    ${hint ? html`<div class="form-text" id=${hint} ?hidden=${!said}>${said}</div>` : nothing}
  </div>`
}

// ---- the groups of the stages

/** What a stage has beside its fields: troughs, trolleys, the oven. */
export const stageParts: Record<string, () => unknown> = {}

/**
 * Stage parameters may also hold lists, objects or null, which have no place in a line of text. An
 * empty string passes here and is sorted out by `reviewGroup`.
 */
const isReadable = (value: unknown) => typeof value === 'string' || typeof value === 'number'
/** As a person reads it. */
export const shownValue = (id: string, value: unknown) => {
  const { kind, choices: offered } = parameterField(id)
  if (kind === 'day') return showDay(String(value))
  // A value that is no longer among the choices has no label and is shown as it was stored,
  // numbers by way of `showNumber`.
  return offered?.find((one) => one.value === value)?.label ?? (typeof value === 'number' ? showNumber(value) : value)
}

/** What was entered at a stage before, to look back at. */
function reviewGroup(stage: string, params: StageParams, edit?: (stage: string) => unknown) {
  // Zero counts as entered: of 0, '' and null, just the 0 is shown. The order is that of
  // `fieldsOf`, and stored keys it does not name are left out.
  const entered = fieldsOf(stage).filter((id) => isReadable(params[id]) && params[id] !== '')
  return html`<details class="card bg-body-tertiary" id="params_${stage}" data-review open>
    <summary class="card-header py-2">
      👁 Thông số bước ${getStageLabel(stage)} — đã nhập trước đó, chỉ để xem lại
    </summary>
    <dl class="card-body row g-2 m-0 py-2">
      ${entered.map(
        (id) =>
          html`<div class="col-6 col-sm-4 col-lg-3">
            <dt class="fw-normal text-secondary">${parameterLabel(id)}</dt>
            <dd class="m-0 fw-semibold">${shownValue(id, params[id])}</dd>
          </div>`,
      )}
      ${
        edit
          ? html`<div class="col-12">
              ${button('✏️ Sửa bước này', () => edit(stage), { look: 'btn btn-link p-0', writes: true })}
            </div>`
          : nothing
      }
    </dl>
  </details>`
}

/**
 * Has the same element id as the review group of that stage, so a stage may be drawn as one or the
 * other, not both.
 */
const stageGroup = (stage: string) =>
  html`<section class="d-grid gap-3" id="params_${stage}" aria-label=${getStageLabel(stage)}>
    <div class="row g-2">${fieldsOf(stage).map((id) => parameter(id, stage))}</div>
    ${stageParts[stage]?.()}
  </section>`

/** The chosen stage, with the one that the factory runs together with it. */
export function stagesTogether() {
  const stage = fieldText('batchStage')
  // Works one way: `epbanh` brings `baogoi` along, but choosing `baogoi` gives that stage alone.
  // The chosen stage comes first and is drawn first.
  if (stage === 'epbanh' && mergesPacking()) return [stage, 'baogoi']
  return stage === 'canmu' && mergesCrumbing() ? [stage, 'taohat'] : [stage]
}

/**
 * The fields of the chosen stage, with those of a stage that the factory runs together with it, and what was entered at
 * others; `edit` goes to one of those.
 */
export function stageGroups(saved: (stage: string) => StageParams | undefined, edit?: (stage: string) => unknown) {
  const shown = stagesTogether()
  // Keeps a stage that is open for entry out of the review, which would otherwise repeat its
  // element id.
  const review = formState.review.filter((one) => !shown.includes(one))
  // A reviewed stage with nothing saved still gets its heading, and the edit button if `edit` is
  // given, over an empty list.
  return html`${shown.map(stageGroup)} ${review.map((one) => reviewGroup(one, saved(one) ?? {}, edit))}`
}
