// The legend on the lot map.
import { html, nothing } from 'lit-html'
import { redraw, show } from '#components/screens'
import type { LegendRow } from './lot-colours'

const ID = 'slMapLegend'
/**
 * Limits the folded legend only: 20 rows give 14 chips and a "+", while the open legend lists all
 * 20.
 */
const MAX_CHIPS = 14

let title = ''
let rows: LegendRow[] = []
/**
 * Starts folded on screens up to 820 px wide. The typeof test lets the module load where
 * matchMedia doesn't exist; the legend is then open.
 */
let folded = typeof matchMedia === 'function' && matchMedia('(max-width:820px)').matches

export function setLegend(newTitle: string, newRows: LegendRow[]) {
  title = newTitle
  rows = newRows
  redraw()
}

export function toggleLegend() {
  folded = !folded
  redraw()
}

const swatch = ({ color, b }: LegendRow) =>
  html`<span class="k-key" style="background:${color};border-color:${b};border-width:2px"></span>`

function view() {
  // The class belongs to the box around this view, which the template can't reach, so it is set by
  // hand at each drawing. Without rows it is taken off, even while folded.
  document.getElementById(ID)?.classList.toggle('lg-collapsed', folded && rows.length > 0)
  if (!rows.length) return nothing
  return html`<button
      type="button"
      class="btn btn-link p-0 text-reset fw-bold"
      aria-expanded=${!folded}
      title=${folded ? 'Mở chú giải' : 'Thu gọn chú giải'}
      @click=${toggleLegend}
    >
      ${title} <span class="fw-normal">(${rows.length})</span> <span aria-hidden="true">${folded ? '▸' : '▾'}</span>
    </button>
    ${
      folded
        ? html`<div class="sl-lg-chips">
            ${rows.slice(0, MAX_CHIPS).map(({ color }) => html`<i style="background:${color}"></i>`)}
            ${rows.length > MAX_CHIPS ? html`<b>+</b>` : nothing}
          </div>`
        : html`<ul class="sl-lg-rows">
            ${rows.map((row) => html`<li>${swatch(row)}${row.label} <span>(${row.count})</span></li>`)}
          </ul>`
    }`
}
/** Its place comes with the map. */
export const showLegend = () => show(ID, view)
