// A select with its label, in a form or over a list: `selectField('payTeam', 'Đội', choices(teams, tab.team, 'Mọi đội'), (team) => …)`.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { starred } from './starred'

/** The views are drawn again after the change: without a `change` they read the choice by `typed(id)`. */
const changes = (change?: (value: string) => unknown) => (event: Event) => {
  change?.((event.target as HTMLSelectElement).value)
  redraw()
}

/** `options` come from `choices`. `look`: the classes of the box around both; `required` marks the label. */
export const selectField = (
  id: string,
  label: unknown,
  options: unknown,
  change?: (value: string) => unknown,
  { look = '', required = false, disabled = false } = {},
) =>
  html`<div class=${look || nothing}>
    <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${starred(label)}</label>
    <select class="form-select" id=${id} ?disabled=${disabled} @change=${changes(change)}>
      ${options}
    </select>
  </div>`

/** The same in a bar of filters, as wide as its choice: the label is read aloud, the first option shows it to all others. */
export const filterSelect = (
  id: string,
  label: string,
  options: unknown,
  change?: (value: string) => unknown,
  look = '',
) =>
  html`<select
    class="form-select w-auto mw-100 ${look}"
    id=${id || nothing}
    aria-label=${label}
    @change=${changes(change)}
  >
    ${options}
  </select>`
