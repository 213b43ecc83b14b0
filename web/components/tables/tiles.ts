// Figure tiles: `tiles([{ label: '⚖️ Quy khô', value: 9862, unit: 'kg', rise: 4.2, note: 'so với hôm qua' }])`
import { html, nothing } from 'lit-html'
import { showNumber } from '#utils/numbers'

export interface Tile {
  label: unknown
  /** A missing value shows a dash, never 0. */
  value: number | string | null | undefined
  decimals?: number
  unit?: string
  note?: unknown
  /** Change in percent: the arrow is its direction. */
  rise?: number | null
  /** Element id of the figure. */
  id?: string
  /** Of the edge, where tiles belong to different subjects. */
  colour?: string
  /** Says more about a press on it. */
  title?: string
  onClick?: () => void
}

/** Many tiles fill rows of one length; a lonely one below the others looks forgotten. */
const rows = (count: number) => (count > 8 ? 'k-five' : count > 6 ? 'k-four' : '')

/**
 * `line`: on phones one line that scrolls, where people come for what stands below. `read` is false until the records
 * behind the figures have come: nobody may take that for 0.
 */
export const tiles = (all: readonly Tile[], label = 'Số liệu', { line = false, read = true } = {}) =>
  html`<section class="k-kpis ${line ? 'k-line' : ''} ${rows(all.length)}" aria-label=${label}>
    ${all.map((one) => {
      const tile = read ? one : { ...one, value: null, note: undefined }
      const edge = tile.colour ? `border-left-color:${tile.colour}` : nothing
      return tile.onClick
        ? html`<button
            type="button"
            class="k-kpi d-flex align-items-start text-start"
            style=${edge}
            title=${tile.title ?? nothing}
            @click=${tile.onClick}
          >
            <span class="w-100">${inside(tile)}</span>
          </button>`
        : html`<div class="k-kpi" style=${edge}>${inside(tile)}</div>`
    })}
  </section>`

function inside({ label, value, decimals, unit = '', note, rise, id }: Tile) {
  const figure = typeof value === 'number' ? showNumber(value, decimals) : value
  const shown = figure === null || figure === undefined || figure === '' ? '–' : figure
  return html`${label}<b id=${id ?? nothing}
      >${shown}${unit && shown !== '–' ? html`<small>${unit === '%' ? '%' : ` ${unit}`}</small>` : nothing}</b
    >${
      rise
        ? html`<span class=${rise > 0 ? 'k-up text-success' : 'k-down text-danger'}
            >${showNumber(Math.abs(rise), 1)}%</span
          > `
        : nothing
    }${note}`
}
