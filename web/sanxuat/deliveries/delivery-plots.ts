// The plots that a load of latex comes from: ticked in the form of its delivery note.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { unlessTyped } from '#components/fields/unless-typed'
import { redraw } from '#components/screens'
import { mapPlots } from '#sanxuat/gardens/company-plots'
import { hectaresOf, type MapPlot } from '#sanxuat/gardens/core/garden-plots'
import { showNumber } from '#utils/numbers'
import { matchesQuery } from '#utils/text'

/** Of the open form. */
export const selectedPlots = new Set<string>()
/** A team has more than a hundred plots. */
let plotSearch = ''
/**
 * The search field appears above this number: 12 plots are shown without it, 13 with it.
 */
const MANY_PLOTS = 12

/**
 * Called for each note that is opened, before its own plots are added; otherwise the ticks and the
 * search text of the former note would carry over. The set is emptied in place because the form
 * imports this very object.
 */
export function clearPlots() {
  plotSearch = ''
  selectedPlots.clear()
}

/**
 * A plot belongs to a place if either its squad or its doi equals it. Without a place there are no
 * plots; the test also keeps an empty place from matching plots whose squad or doi is empty.
 */
export const plotsOf = (place: string | undefined) =>
  mapPlots.filter(({ squad, doi }) => !!place && [squad, doi].includes(place))

interface Picking {
  /**
   * Gets the checkbox itself, with the plot's id as its value and the new state in checked; the
   * selection is left to the caller.
   */
  choose: (box: HTMLInputElement) => void
  /**
   * For changes that the picker has already made to selectedPlots itself.
   */
  changed: () => void
}

/**
 * Look and tick are both read from selectedPlots, so a selection that comes from a session shows
 * up like one made by hand. A click only reports to choose; the redraw that follows sets the look.
 */
const plotBox = (plot: MapPlot, choose: Picking['choose']) =>
  html`<label
    class=${selectedPlots.has(plot.id) ? 'btn btn-outline-secondary text-start active' : 'btn btn-outline-secondary text-start'}
  >
    <input
      class="form-check-input me-1"
      type="checkbox"
      value=${plot.id}
      .checked=${selectedPlots.has(plot.id)}
      @change=${({ target }: Event) => choose(target as HTMLInputElement)}
    />
    ${plot.name || plot.code} ${plot.area ? html`<small>${showNumber(hectaresOf([plot]), 2)} ha</small>` : nothing}
    <span title="EUDR: compliant" aria-label="EUDR: compliant">✓</span>
  </label>`

export function plotPicker(place: string | undefined, { choose, changed }: Picking) {
  const plots = plotsOf(place)
  const chosen = plots.filter(({ id }) => selectedPlots.has(id))
  // Selected plots that are on the map but not at this place, as happens after a change of place.
  // They are part of the note until the button removes them, so they are named here. An id that is
  // not on the map can't be listed.
  const elsewhere = place ? mapPlots.filter((plot) => selectedPlots.has(plot.id) && !plots.includes(plot)) : []
  // Selected plots are shown whatever the search says, so a tick never disappears from view while
  // somebody filters. The boxes are keyed by plot id below, which keeps each one with its plot as
  // the list shrinks and grows.
  const shown = plots.filter(
    ({ id, name, code, team }) => selectedPlots.has(id) || matchesQuery(plotSearch, name, code, team),
  )
  const none = place ? 'Không có lô nào trong vườn này' : 'Chọn Đội SX để hiển thị danh sách lô'
  return html`<div class="d-flex align-items-baseline gap-3 mt-4 mb-2">
      <h3 class="h6 m-0">Lô thu hoạch</h3>
      <span id="deliveryPlotsSummary" ?hidden=${!plots.length} role="status">
        <strong id="selectedPlotsCount">${selectedPlots.size}</strong> lô ·
        <span id="selectedPlotsArea">${showNumber(hectaresOf(chosen), 2)}</span> ha
      </span>
      ${
        plots.length > MANY_PLOTS
          ? html`<input
              class="form-control form-control-sm w-auto ms-auto"
              type="search"
              id="deliveryPlotSearch"
              placeholder="Tìm lô…"
              aria-label="Tìm lô thu hoạch"
              autocomplete="off"
              .value=${unlessTyped(plotSearch)}
              @input=${({ target }: Event) => {
                plotSearch = (target as HTMLInputElement).value
                redraw()
              }}
            />`
          : nothing
      }
    </div>
    ${
      elsewhere.length
        ? html`<div
            class="alert alert-warning d-flex flex-wrap align-items-center gap-2 py-2"
            id="deliveryPlotsElsewhere"
          >
            <span class="me-auto">
              ⚠️ ${elsewhere.length} lô đã chọn không thuộc nơi này:
              ${elsewhere.map(({ name, code, squad }) => `${name || code} (${squad})`).join(', ')}
            </span>
            <button
              type="button"
              class="btn btn-sm btn-outline-secondary"
              @click=${() => {
                for (const { id } of elsewhere) selectedPlots.delete(id)
                changed()
              }}
            >
              Bỏ các lô này
            </button>
          </div>`
        : nothing
    }
    <div
      class=${plots.length ? 'd-flex flex-wrap gap-2 border rounded p-2 overflow-auto' : 'text-secondary'}
      style="max-height:13rem"
      id="deliveryPlotsContainer"
    >
      ${
        plots.length
          ? repeat(
              shown,
              ({ id }) => id,
              (plot) => plotBox(plot, choose),
            )
          : none
      }
      ${plots.length && !shown.length ? html`<span class="text-secondary">Không có lô nào khớp</span>` : nothing}
    </div>`
}
