// "Bản đồ vườn cây": its key figures first; the map, with what lies on it beside the lots, is ten times as heavy.
import { html } from 'lit-html'
import { loadMaps } from '#components/pictures/map'
import { redraw, skeleton } from '#components/screens'
import { renderMapKpis } from '#sanluong/map/map-kpis'

let map: typeof import('#sanluong/map/map-tab') | undefined

export const view = () =>
  html`<div id="mapKpis"></div>
    ${map ? map.view() : html`<section class="card">${skeleton()}</section>`}`

export async function open() {
  renderMapKpis()
  loadMaps().catch(() => {}) // beside the tab's own files; the map tells of a failure
  const [tab, garden] = await Promise.all([import('#sanluong/map/map-tab'), import('./garden')])
  map = tab
  redraw()
  garden.openMap()
}
