// The map of the map tab with its tool bar, and what other layers add to them.
import { html, nothing } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { narrow } from '#components/page/narrow'
import { failure, redraw } from '#components/screens'
import { me } from '#utils/me'
import { shownBaseLayer, areClustersOutlined, isFollowing, mapTrouble, SanluongMap, areTeamsOutlined } from './lot-map'
import { toolBarOrder, mapParts } from './map-layers'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { barButton } from './map-button'
import { isWeatherShown } from './map-tools'

/**
 * Holds '1' for folded and '0' for open. With nothing stored, a window of at most 820px starts
 * folded.
 */
const KEPT = 'sl_map_gon'

/** The layer buttons are folded away. */
let folded = (deviceText(KEPT) ?? (matchMedia('(max-width:820px)').matches ? '1' : '0')) === '1'

/**
 * A boolean sets the state; anything else, no argument or an event included, flips it. The choice
 * is stored before the redraw, so the next visit starts the same way.
 */
function slMapGon(on?: unknown) {
  folded = typeof on === 'boolean' ? on : !folded
  keepOnDevice(KEPT, folded ? '1' : '0')
  redraw()
  // The delay lets the new layout reach the page before the map is told that its room has changed.
  setTimeout(SanluongMap.invalidate, 60)
}

/** What gives the lots other colours: on a phone the tools fill the screen, and the map would change out of sight. */
const COLOURING = { click: '#mlStatus, #mlAlert, #mlNangsuat, #mlThoiTiet', change: '#mlChuyenDe' }
/**
 * One handler for both listeners on the layer bar: the event's type picks the selector, and
 * `closest` also accepts a press on something inside a button. It only ever folds, so a change of
 * #mlChuyenDe on a narrow screen leaves folded tools folded.
 */
function showMap({ type, target }: Event) {
  if (narrow.matches && (target as Element).closest(COLOURING[type as keyof typeof COLOURING])) slMapGon(true)
}

/**
 * The current base layer is read at each drawing, so both the look and `aria-pressed` follow the
 * map, not the press.
 */
const base = (layer: 'satellite' | 'osm', label: string, owner: string) =>
  html`<button
    type="button"
    class=${classMap({ btn: true, 'btn-outline-secondary': true, 'map-layer-btn': true, active: shownBaseLayer() === layer })}
    aria-pressed=${shownBaseLayer() === layer}
    data-layer=${layer}
    title="Hình nền: ${owner}"
    @click=${() => SanluongMap.toggleLayer(layer)}
  >
    ${label}
  </button>`

/**
 * The redraw is needed because the button reads isFollowing() only while it is drawn.
 */
function toggleDinhVi() {
  SanluongMap.dinhVi()
  redraw()
}
/**
 * Hands over the opposite of the present state; the map holds that state, and the button reads it
 * back at the redraw.
 */
function toggleDoiOutline() {
  SanluongMap.setDoiOutlines(!areTeamsOutlined())
  redraw()
}

// Its place in the bar comes from toolBarOrder, not from the order of these assignments.
mapParts.base = () =>
  html`<div class="btn-group" role="group" aria-label="Nền bản đồ">
    ${base('osm', '🗺️ Bản đồ', '© OpenStreetMap')} ${base('satellite', '🛰️ Vệ tinh', '© Esri')}
  </div>`
mapParts.teams = () =>
  barButton({ id: 'mlDoiOutline', label: '▢ Viền đội', on: areTeamsOutlined(), press: toggleDoiOutline })

/**
 * Only the icon is visible, so the name serves as tooltip and as the label for screen readers.
 */
const onMap = (id: string, icon: string, name: string, press: () => unknown, on = false) =>
  html`<button
    type="button"
    id=${id}
    class=${on ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
    aria-label=${name}
    title=${name}
    @click=${press}
  >
    ${icon}
  </button>`

/**
 * Parts are looked up at each drawing, and one that nobody has registered is left out by `?.()`.
 * Clicks and changes of the layer buttons bubble to the one wrapper that folds the tools. The
 * element #slMap is left empty here, so a redraw has no content of its own to put into it.
 */
export const view = () =>
  html`${mapTrouble() ? failure(mapTrouble(), 'Kiểm tra mạng rồi thử lại.', () => void SanluongMap.render()) : nothing}
    <div class=${classMap({ card: true, 'map-gon': folded })} id="slMapBox">
      <div class="card-header k-bar">
        ${mapParts.search?.()}
        ${barButton({ id: 'slMapGon', label: folded ? '🧰 Công cụ ▾' : '🧰 Thu gọn ▴', press: () => slMapGon() })}
        <div class="k-bar sl-map-layers" @click=${showMap} @change=${showMap}>
          ${toolBarOrder.map((part) => mapParts[part]?.())}
        </div>
      </div>
      <div class="sl-map-below">${mapParts.belowBar?.()}</div>
      ${mapParts.drawing?.()}
      <div id="slMapWrap">
        <div id="slMap"></div>
        ${mapParts.overMap?.()} ${mapParts.routePanel?.()} ${mapParts.scenes?.()}
        <div class="btn-group-vertical sl-map-buttons">
          ${onMap('mlDinhVi', '📍', 'Vị trí của tôi', toggleDinhVi, isFollowing())}
          ${onMap('mlToanBo', '🎯', 'Xem toàn bộ lô', SanluongMap.fitBounds)}
          ${onMap('mlToanManHinh', '⛶', 'Toàn màn hình', SanluongMap.toggleFullscreen)}
        </div>
        <div
          class="k-over"
          id="slMapLegend"
          style=${me.writes ? nothing : 'bottom:2.6rem'}
          ?hidden=${areClustersOutlined() || isWeatherShown()}
        ></div>
        <div class="k-over" id="slMapCoords"></div>
      </div>
    </div>`

publish({ slMapGon, toggleDinhVi, toggleDoiOutline })
