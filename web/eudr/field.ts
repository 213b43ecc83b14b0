// A labelled field in the columns of a form.
import { html } from 'lit-html'

export const formField = (id: string, label: unknown, content: unknown, width = 'col-6 col-md-4') =>
  html`<div class=${width}>
    <label class="form-label" for=${id}>${label}</label>
    ${content}
  </div>`
