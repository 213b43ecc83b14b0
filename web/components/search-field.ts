// A search over a list, in a bar of filters: `searchField('paySearch', '🔍 Tên hoặc mã NV', tab.search, (text) => …)`.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { redraw } from './screens'

/** `wanted` is the screen's own state, so that the search stays while another view is shown. */
export const searchField = (
  id: string,
  placeholder: string,
  wanted: string,
  change: (text: string) => unknown,
  label = 'Tìm',
) =>
  html`<div>
    <label class="form-label" for=${id}>${label}</label>
    <input
      class="form-control"
      type="search"
      id=${id}
      placeholder=${placeholder}
      .value=${live(wanted)}
      @input=${({ target }: Event) => {
        change((target as HTMLInputElement).value)
        redraw()
      }}
    />
  </div>`
