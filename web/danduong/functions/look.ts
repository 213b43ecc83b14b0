// The menu's "Bản đồ" and "Chế độ đêm": what lies under the lots, and a map that does not dazzle.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { chooseStyle, keptBase, useOfflineStyle } from '#danduong/map/map'
import { type BaseStyle, baseStyles } from '#danduong/map/styles'
import { menuStates } from '#danduong/menu/menu'
import { page } from '#danduong/page'
import { deviceText, keepOnDevice } from '#utils/device-store'

export const openMapStyles = () =>
  openDialog({
    title: '🗺️ Bản đồ',
    leaveOutside: true,
    guard: false,
    body(dialog) {
      // Returns the click handler for one entry. Called without a base it stands for the entry
      // without a background picture.
      const choose = (base?: BaseStyle) => () => {
        dialog.close()
        if (base) chooseStyle(base)
        else useOfflineStyle('Đã tắt ảnh nền — chọn lại trong menu Bản đồ')
        // Runs after the choice, because the menu's line is worked out from page.usingOfflineStyle
        // and the kept base.
        showStyleInMenu()
      }
      // Undefined while the offline style is in use. The last entry is given no base either, so
      // comparing the two marks that entry, and keptBase() marks one of the others.
      const chosen = page.usingOfflineStyle ? undefined : keptBase()
      const entry = (name: string, about: string, base?: BaseStyle) =>
        html`<button
          type="button"
          class=${chosen === base ? 'dd-entry on' : 'dd-entry'}
          aria-pressed=${chosen === base}
          @click=${choose(base)}
        >
          <span>${name}<small>${about}</small></span>
        </button>`
      return html`<div class="dd-entries">
        ${entry(baseStyles.street.name, 'Tên đường, khu dân cư', 'street')}
        ${entry(baseStyles.satellite.name, 'Ảnh chụp từ trên cao', 'satellite')}
        ${entry('Không ảnh nền', 'Chỉ lô và đường đi, đỡ tốn mạng')}
      </div>`
    },
  })
export function showStyleInMenu() {
  menuStates.mapStyle = { sub: page.usingOfflineStyle ? 'Không ảnh nền' : baseStyles[keptBase()].name }
  redraw()
}

const NIGHT = 'ddCheDoDem'
/**
 * Read once when the module loads; with nothing stored, night mode is off. From then on this
 * variable leads and the device store follows it.
 */
let night = deviceText(NIGHT) === '1'
export function toggleNight() {
  night = !night
  keepOnDevice(NIGHT, night ? '1' : '0')
  applyNight()
}
/** The picture itself is turned dark: that holds for every style, and for lots and routes. */
export function applyNight() {
  // The second argument sets the class to the given state instead of flipping it, so calling this
  // repeatedly changes nothing. If the map element is missing, the menu is still brought up to
  // date.
  document.getElementById('map')?.classList.toggle('dd-night', night)
  menuStates.night = { on: night, sub: night ? 'Đang bật' : 'Đang tắt' }
  redraw()
}
