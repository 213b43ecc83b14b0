// The card with the map: what can be switched on it, and what its signs mean.
import { html } from 'lit-html'
import type { MapBase } from '#components/pictures/map'
import { isCompanyAdmin, isAuditor, isSecurityGuard } from '#diemdanh/page'
import { later, publish } from '#utils/modules'
import { focusCard } from './focus'
import { isLocating, toggleUserLocationTracking } from './locate-me'
import { mapCover, isFull, pageFullscreen, toggleGpsFullscreen, toggleGpsMapLayer } from './map'
import { gps } from './map-state'
import { shownMarkers, toggleGpsShowOff, updateMapMarkers } from './markers'
import { loadEmployeeLocations, positionsLoad } from './people'
import { clearSecurityPolylines, hasRoutes, routeLegend } from './routes'

/**
 * The key does two things: it is compared with gps.base to mark the pressed button, and it is what
 * toggleGpsMapLayer gets on a click. The id is only for the element.
 */
const bases: readonly [key: MapBase, id: string, text: string][] = [
  ['satellite', 'btnGpsSatellite', '🛰️ Vệ tinh'],
  ['osm', 'btnGpsOsm', '🗺️ Bản đồ'],
  ['hybrid', 'btnGpsHybrid', '🌍 Hybrid'],
]
/**
 * Only explains the signs below the map; the markers do not take their colours from here, so a
 * change of a marker's colour has to be repeated in this list. The last value chooses a round key
 * instead of a square one.
 */
const signs: readonly [text: string, colour: string, round: boolean][] = [
  ['BV Online', '#2563eb', false],
  ['BV Offline', '#dc2626', false],
  ['Trong khu vực', '#16a34a', true],
  ['Ngoài khu vực', '#d97706', true],
  ['Cảnh báo', '#dc2626', true],
  ['Lô cao su', 'rgba(34,197,94,.35)', false],
]

/**
 * The import stands inside a function, so this module does not load the deletion code by itself.
 * The name given beside it is the one under which the button below finds its handler.
 */
const deletion = later(() => import('./deletion'), 'deleteGpsHistoryToday')

/** Loads the people again. */
export async function refreshGpsLocations() {
  // The markers are drawn after the load has ended; drawn earlier, they would still show the
  // former positions.
  await loadEmployeeLocations()
  updateMapMarkers()
}

/**
 * One button on the map. Those that only do something leave out active, and those that everybody
 * may see leave out hidden; both then count as false.
 */
interface MapButton {
  id: string
  icon: string
  title: string
  press: () => unknown
  active?: boolean
  hidden?: boolean
}
/**
 * The one value active sets both the look and aria-pressed, so what is seen and what a screen
 * reader says agree. A hidden button stays in the page with its id and is only not shown.
 */
const button = ({ id, icon, title, press, active = false, hidden = false }: MapButton) =>
  html`<button
    type="button"
    class=${active ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
    id=${id}
    title=${title}
    aria-label=${title}
    aria-pressed=${active}
    ?hidden=${hidden}
    @click=${press}
  >
    ${icon}
  </button>`

/**
 * Holds no state of its own: each call reads the current base, load, fullscreen, routes and focus,
 * so a change shows at the next redraw. The two fullscreen buttons share one handler and hide on
 * opposite conditions, which leaves exactly one visible. Reloading is disabled while positions
 * load, so a second press cannot start another load meanwhile. The button for deleting the history
 * appears only for a company admin who is not an auditor, and the one for locating oneself is
 * hidden from guards. The div gpsMap is left empty for the map itself.
 */
export const mapCard = () =>
  html`<div class="card">
    <div class="card-header d-flex flex-wrap align-items-center gap-2">
      <h2 class="h6 m-0 me-auto">🗺️ Bản đồ vị trí nhân viên</h2>
      <button
        type="button"
        class="btn btn-sm btn-outline-secondary"
        title="Tải lại vị trí"
        aria-label="Tải lại vị trí"
        ?disabled=${positionsLoad.state === 'loading'}
        @click=${refreshGpsLocations}
      >
        🔄
      </button>
      <div class="btn-group btn-group-sm" role="group" aria-label="Nền bản đồ">
        ${bases.map(
          ([key, id, text]) =>
            html`<button
              type="button"
              class=${gps.base === key ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
              id=${id}
              aria-pressed=${gps.base === key}
              @click=${() => toggleGpsMapLayer(key)}
            >
              ${text}
            </button>`,
        )}
      </div>
    </div>
    <div id="gpsMapWrapper" class=${pageFullscreen.full ? 'mobile-fullscreen' : ''}>
      <div id="gpsMapContainer">
        <div id="gpsMap"></div>
        <div id="gpsMapLoading" ?hidden=${!mapCover.on}>Đang tải bản đồ...</div>
        <div class="dd-map-buttons">
          ${[
            {
              id: 'gpsLocateMeBtn',
              icon: '📍',
              title: 'Định vị vị trí của tôi',
              press: toggleUserLocationTracking,
              active: isLocating(),
              hidden: isSecurityGuard(),
            },
            { id: 'gpsFullscreenBtn', icon: '⛶', title: 'Toàn màn hình', press: toggleGpsFullscreen, hidden: isFull() },
            { id: 'gpsMinimizeBtn', icon: '✕', title: 'Thu nhỏ', press: toggleGpsFullscreen, hidden: !isFull() },
            {
              id: 'gpsPolylineBtn',
              icon: '👥',
              title: 'Hiện/ẩn bảo vệ hết ca, chưa vào ca',
              press: toggleGpsShowOff,
              active: shownMarkers.off,
            },
            {
              id: 'gpsClearPolylinesBtn',
              icon: '🧹',
              title: 'Xóa đường di chuyển',
              press: clearSecurityPolylines,
              hidden: !hasRoutes(),
            },
            {
              id: 'gpsXoaLichSuBtn',
              icon: '🗑️',
              title: 'Xoá lịch sử di chuyển GPS (chỉ admin)',
              press: deletion.deleteGpsHistoryToday!,
              hidden: !isCompanyAdmin() || isAuditor(),
            },
          ].map(button)}
          <button
            type="button"
            class="btn btn-outline-secondary"
            id="gpsTruSoBtn"
            title="Trụ sở công ty, nhà máy, các đội"
            aria-label="Trụ sở công ty, nhà máy, các đội"
          >
            🏢
          </button>
        </div>
        ${routeLegend()} ${focusCard()}
      </div>
    </div>
    <div class="card-footer d-flex flex-wrap gap-3">
      ${signs.map(
        ([text, colour, round]) =>
          html`<span
            ><span class=${round ? 'dd-key round' : 'dd-key'} style="background:${colour}"></span>${text}</span
          >`,
      )}
      <small class="text-secondary ms-auto">${gps.base === 'satellite' ? '© Esri' : '© OpenStreetMap'}</small>
    </div>
  </div>`

// Spreading deletion publishes its deferred function under its own name, beside the one for
// reloading.
publish({ refreshGpsLocations, ...deletion })
