// The small buttons at the end of a row; `of` names the record for those who don't see the row.
import { html } from 'lit-html'

export const rowButton = (icon: string, title: string, of: string | undefined, click: () => unknown) =>
  html`<button type="button" class="btn btn-link" title=${title} aria-label="${title} ${of}" @click=${click}>
    ${icon}
  </button>`
