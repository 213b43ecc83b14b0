// The source plots of a trace on satellite pictures.
import { html, nothing } from 'lit-html'
import type { MapHolder } from '#components/pictures/map'
import { mount } from '#components/page/mount'
import { EudrCompliance } from '#eudr/compliance'
import type { TracedPlot } from '#eudr/trace/core/way-back'
import { bilingual, language } from './trace-language'

/**
 * Kept as a promise, so its identity tells which map is current even while it loads.
 */
let holder: Promise<MapHolder> | undefined
let drawn: readonly TracedPlot[] | undefined
let layer: { remove: () => void } | undefined

const open = (box: HTMLElement) => {
  const mine = import('#components/pictures/map').then(({ openMap }) =>
    openMap(box, { centre: { lat: 11.75, lng: 106.88 }, zoom: 11 }),
  )
  holder = mine
  // The new map is empty: forgetting what was drawn makes the next draw run and leaves the former
  // map's layer alone.
  drawn = undefined
  void draw(wanted)
  return () => {
    if (holder === mine) holder = undefined // another trace opens a map of its own
    void mine.then((map) => map.remove())
  }
}

let wanted: readonly TracedPlot[] = []

async function draw(plots: readonly TracedPlot[]) {
  const mine = holder
  const map = await mine
  // Stops if the map was replaced during the wait. The same array is not drawn twice, so a redraw
  // of the page keeps the reader's zoom and position.
  if (!map || mine !== holder || drawn === plots) return
  if (drawn) layer?.remove()
  drawn = plots
  const lots = map.drawLots(
    plots.filter(({ geometry }) => geometry),
    {
      style: ({ status }) => ({
        color: '#fff',
        weight: 2,
        fillColor: EudrCompliance.statusColor(status),
        fillOpacity: 0.6,
      }),
      popup: ({ code, status }) =>
        html`${bilingual('Lô', 'Plot')} ${code} — ${EudrCompliance.statusLabel(status, language)}`,
    },
  )
  layer = lots
  map.measure()
  lots.fit()
}

export function mapPanel(plots: readonly TracedPlot[] | undefined) {
  if (!plots?.length) return nothing
  wanted = plots
  // Serves a map that is already open. At first there is no holder and this does nothing; open
  // then draws what stands in wanted.
  void draw(plots)
  return html`<section class="card overflow-hidden" id="traceMap">
    <div style="height:min(60vh,26rem)" ${mount(open)}></div>
  </section>`
}
