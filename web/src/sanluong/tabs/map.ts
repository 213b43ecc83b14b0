// The map tab: key figures, the map with its tool bar, and what other layers add to them.
import { html, nothing } from 'lit-html'
import { empty } from '#components/screens'
import { inBar, mapParts } from '#sanluong/map-layers'
import { modules } from '#utils/modules'

const base = (layer: 'satellite' | 'osm', label: string) =>
  html`<button
    type="button"
    class="btn btn-outline-secondary map-layer-btn"
    data-layer=${layer}
    @click=${() => modules.SanluongMap?.toggleLayer(layer)}
  >
    ${label}
  </button>`

mapParts.base = () => [base('osm', '🗺️ Bản đồ'), base('satellite', '🛰️ Vệ tinh')]

export const view = () =>
  html`<div id="mapKpis"></div>
    ${modules.SanluongMap ? nothing : empty('Chưa tải xong mô-đun bản đồ.', 'Tải lại trang rồi thử lại.', '🗺️')}
    <div class="card" id="slMapBox" ?hidden=${!modules.SanluongMap}>
      <div class="card-header k-bar">${mapParts.search?.()} ${inBar.map((part) => mapParts[part]?.())}</div>
      ${mapParts.belowBar?.()}
      <div class="position-relative" id="slMapWrap">
        <div id="slMap" style="height:64vh;min-height:18rem"></div>
        ${mapParts.overMap?.()}
        <div class="k-over" id="slMapLegend" style="left:.6rem;bottom:.6rem"></div>
        <div class="k-over small d-none d-md-block" id="slMapCoords" style="right:.6rem;bottom:.6rem"></div>
      </div>
    </div>`
