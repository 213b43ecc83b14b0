// `SanluongDiemTN`: where the reception points lie, on the garden page's map and in a table for those who keep it.
import '#sanluong/map/signs.css'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { redraw } from '#components/screens'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { mapParts } from '#sanluong/map/map-layers'
import { flyToPlace, arePlacesShown, togglePlaces, drawPlaces } from './place-layer'
import { napDs } from './place-store'
import { dongBang, takePlacePosition, kiemO, savePlaceTable, moBang, themDiem } from './place-table'

export const SanluongDiemTN = {
  async init() {
    redraw()
    await napDs()
    if (arePlacesShown()) void drawPlaces() // as soon as the map is there
  },
  toggle: togglePlaces,
  moBang,
  dongBang,
  /** Flies to a place of a reception point. */
  bay: flyToPlace,
  themDiem,
  kiemO,
  gps: takePlacePosition,
  luu: savePlaceTable,
}

mapParts.points = () =>
  html`<div class="btn-group">
    <button
      type="button"
      id="mlDiemTN"
      class=${arePlacesShown() ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
      aria-pressed=${arePlacesShown()}
      @click=${() => SanluongDiemTN.toggle()}
    >
      ⛟ Điểm tiếp nhận
    </button>
    ${
      me.may('garden.edit')
        ? button('✏ Toạ độ', () => SanluongDiemTN.moBang(), { id: 'mlDiemTNSua', title: 'Nhập toạ độ điểm tiếp nhận' })
        : nothing
    }
  </div>`

publish({ SanluongDiemTN })
