// The page around the map. Each panel is an element that its subject fills: `show('navPanel', view)`.
import { html, nothing } from 'lit-html'
import { redraw, show } from '#components/screens'
import { accountView } from './account/account'
import { farmFilterView, legendView } from './map/lot-layer'
import { mapUpdateView } from './map/lot-map'
import { menuButtons, menuView } from './menu/menu'
import { page } from './page'
import { positionButton } from './position/marker'

/**
 * Goes from true to false once, in `hideLoading`; nothing here sets it back.
 */
let loading = true
/**
 * Holds only what the button was last set to. Guidance hides the bar without touching it, so
 * afterwards the bar is as it was before.
 */
let searchShown = true

/** Empty until their subject comes: search and its sheet, route options, guidance, and what the menu opens. */
const panels = [
  'navPanel',
  'routeOptionsPanel',
  'turnInstruction',
  'speedometer',
  'arrivalOverlay',
  'menuPanels',
  'roadside',
  'listening',
  'entrance',
  'help',
]

/** One above the other at the foot of the map. */
const bars = ['learnedRoads', 'measuring']

/**
 * Built again from `page` and the two flags at each redraw. The map, the search bar and the panels
 * are bare elements here: the template binds nothing inside them, so a redraw leaves alone what
 * others have put there. For the same reason the search bar is hidden and not left out, while the
 * farm filter, which is drawn here, can go and come back.
 */
const frame = () =>
  html`<header class="k-top">
      <a class="btn btn-sm" href="/" title="Quay lại trang chủ" aria-label="Quay lại trang chủ">‹</a>
      <h1 class="k-title"><span aria-hidden="true">🌿</span> Dẫn Đường Lô Cao Su</h1>
      <button
        type="button"
        class="btn btn-sm"
        title="Ẩn/hiện thanh tìm kiếm"
        aria-pressed=${searchShown}
        @click=${() => {
          searchShown = !searchShown
          redraw()
        }}
      >
        🔍
      </button>
      ${accountView()}
    </header>
    <main class="k-map">
      <div id="map"></div>
      <div class="dd-top" ?hidden=${!searchShown || page.isNavigating}>
        <div id="searchBar"></div>
        ${page.optionsOpen || page.navPanelOpen ? nothing : farmFilterView()}
      </div>
      <div class="dd-side">${page.isNavigating ? nothing : menuButtons()}</div>
      <div class=${page.navPanelOpen ? 'dd-corner raised' : 'dd-corner'}>${legendView()} ${positionButton()}</div>
      ${panels.map((id) => html`<div id=${id}></div>`)}
      <div class="dd-foot">${bars.map((id) => html`<div id=${id}></div>`)} ${mapUpdateView()}</div>
      ${menuView()} ${page.isNavigating ? html`<i hidden aria-busy="true"></i>` : nothing}
      <div class="dd-loading" ?hidden=${!loading} role="status">
        <span class="spinner-border" aria-hidden="true"></span>Đang tải bản đồ...
      </div>
    </main>`

/**
 * Hands over the function, not its result, so that each drawing reads the state afresh.
 */
export const startFrame = () => show('page', frame)

export function hideLoading() {
  loading = false
  redraw()
}
