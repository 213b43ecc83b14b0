// A search over a list, in a bar of filters: `searchField('paySearch', '🔍 Tên hoặc mã NV', tab.search, (text) => …)`.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { redraw } from '#components/screens'

const changes =
  (change?: (text: string) => unknown) =>
  ({ target }: Event) => {
    change?.((target as HTMLInputElement).value)
    redraw()
  }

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
      @input=${changes(change)}
    />
  </div>`

/** The same without a label to be seen, beside a `filterSelect`. Without `wanted` the view reads it by `typed(id)`. */
export const filterSearch = (
  id: string,
  label: string,
  placeholder: string,
  wanted?: string,
  change?: (text: string) => unknown,
  look = '',
) =>
  html`<input
    class="form-control w-auto ${look}"
    type="search"
    id=${id || nothing}
    aria-label=${label}
    size=${Math.min(Math.max(20, placeholder.length), 34)}
    placeholder=${placeholder}
    .value=${wanted === undefined ? nothing : live(wanted)}
    @input=${changes(change)}
  />`
