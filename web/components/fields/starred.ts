// The label of a field that must be filled: in "Mã kho *" the star is red, as `k-req` draws it where the text has none.
import { html } from 'lit-html'

export const starred = (label: unknown) =>
  typeof label === 'string' && label.endsWith(' *')
    ? html`${label.slice(0, -1)}<span class="text-danger">*</span>`
    : label
