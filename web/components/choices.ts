// The options of a select, keyed: a new one in front does not move the choice to its neighbour.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { inParts } from './tables/behind'
import { type DataAttributes, dataset } from './fields/dataset'

export interface Choice {
  value: string
  label: string
  disabled?: boolean
  /** What other modules read from the option. */
  data?: DataAttributes
}

/**
 * With `chosen` the select follows the state: `choices(teams, page.team, 'Tất cả các đội')`. Without it the select
 * keeps its own choice; a stored one goes in through `<select .value=${unlessTyped(lot.team)}>${choices(teams)}`.
 * `first` is the text of an option without a value in front. Records that lack their name are left out.
 * What is chosen and no longer offered (a team that closed) stays a choice, or the select would show another one.
 */
export function choices(items: readonly (string | Choice)[], chosen?: string | null, first?: string) {
  const all = entries(items)
  if (chosen && all.length && !all.some(({ value }) => value === chosen)) all.push({ value: chosen, label: chosen })
  if (first !== undefined) all.unshift({ value: '', label: first })
  return options(all, chosen)
}

/**
 * The same for hundreds of them, or for many selects in one form: what is chosen stands at once, with the first `atOnce`;
 * the others follow in the next frames, or as soon as somebody opens the select.
 */
export const longChoices = (
  items: readonly (string | Choice)[],
  chosen: string | null | undefined,
  first?: string,
  atOnce = 100,
) => {
  const own = chosen ? items.find((item) => (typeof item === 'string' ? item : item.value) === chosen) : undefined
  const draw = (some: typeof items) => choices(!own || some.includes(own) ? some : [...some, own], chosen, first)
  return inParts(items, draw, 100, atOnce)
}

/** Some of a select's options under a heading. */
export const choiceGroup = (label: string, items: readonly (string | Choice)[], chosen?: string | null) =>
  html`<optgroup label=${label}>${options(entries(items), chosen)}</optgroup>`

const entries = (items: readonly (string | Choice)[]) =>
  items.flatMap((item?: string | Choice) => (typeof item === 'string' ? { value: item, label: item } : (item ?? [])))

/** Hundreds of them are drawn at once: what no choice of a list has needs no place in them. */
const plain = ({ disabled, data }: Choice) => disabled === undefined && data === undefined
const options = (all: Choice[], chosen?: string | null) =>
  repeat(
    all,
    ({ value }) => value,
    (choice) => {
      const { value, label, disabled, data } = choice
      if (plain(choice))
        return chosen === undefined
          ? html`<option value=${value}>${label}</option>`
          : html`<option value=${value} .selected=${live(value === (chosen ?? ''))}>${label}</option>`
      return chosen === undefined
        ? html`<option value=${value} ?disabled=${disabled} ${dataset(data)}>${label}</option>`
        : html`<option
            value=${value}
            ?disabled=${disabled}
            ${dataset(data)}
            .selected=${live(value === (chosen ?? ''))}
          >
            ${label}
          </option>`
    },
  )

/** The same for a field that suggests: `<input list="plates"><datalist id="plates">${suggestions(plates)}` */
export const suggestions = (values: readonly string[]) =>
  values.length
    ? repeat(
        values,
        (value) => value,
        (value) => html`<option value=${value}></option>`,
      )
    : nothing
