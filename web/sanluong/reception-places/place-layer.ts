// The reception points on the map.
import type * as Leaflet from 'leaflet'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { elementOf } from '#components/pictures/map'
import { redraw } from '#components/screens'
import { doiName, teamName } from '#sanluong/core/names'
import { SanluongMap } from '#sanluong/map/lot-map'
import { fullLabelOfPoint, labelOfPoint, coordinateText } from '#sanluong/reception-places/core/place-rules'
import { mapReady } from '#sanluong/map/map-layers'
import { me } from '#utils/me'
import { notify } from '#utils/notify'
import { pointLabel } from '#utils/map/reception-points'
import { MauDoi } from '#utils/map/team-colours'
import { type KnownPoint, napDs, knownPoints } from './place-store'

/** From these zooms on a sign has its label, and the label says the team, too: further out the colour must do. */
const LABEL_FROM = 13
const FULL_FROM = 14

/**
 * What the user wants, set before any drawing. `drawPlaces` and `togglePlaces` look at it again
 * after their waits, so a change made meanwhile still counts.
 */
let shown = false
let layer: Leaflet.LayerGroup | undefined
/** What the labels were like at the last drawing. */
let form = 0
/**
 * Keyed by point id and place index, as in "id#0", because one point can have several places. Each
 * drawing replaces all the markers, so look one up when it is needed and do not hold on to it.
 */
const markers = new Map<string, Leaflet.Marker>()

/**
 * 0 is the sign alone, 1 adds the label, 2 adds the team to it: zoom 12 gives 0, 13 gives 1, 14
 * and above give 2.
 */
const formAt = (zoom: number) => Number(zoom >= LABEL_FROM) + Number(zoom >= FULL_FROM)

export const arePlacesShown = () => shown
const mapNow = SanluongMap.getMap
/** The table lies above: it shows places on the map. */
const openTable = async (id?: string) => (await import('./place-table')).moBang(id)

/**
 * A place without a name of its own is told by its position, such as "2/3", but only where the
 * point has several.
 */
const labelOf = ({ ten, diem }: KnownPoint, at: number, label: string) => {
  const own = diem[at]!.ten || (diem.length > 1 ? `${at + 1}/${diem.length}` : '')
  return [label || ten, own].filter(Boolean).join(' · ')
}

/**
 * Rebuilds every marker from `knownPoints`, also while the layer is hidden; `shown` decides only
 * at the end whether it goes on the map.
 */
export async function drawPlaces() {
  const { L, map } = await mapReady
  if (!layer) {
    layer = L.layerGroup()
    // Registered once, together with the layer. It draws again only when the label form changes:
    // from 13 to 14 it does, from 14 to 15 it does not.
    map.on('zoomend', () => {
      if (shown && form !== formAt(map.getZoom())) void drawPlaces()
    })
  }
  form = formAt(map.getZoom())
  // Remembered before the markers are cleared, since the open popup goes with its marker; it is
  // opened again on the new one.
  const open = [...markers].find(([, marker]) => marker.isPopupOpen())?.[0]
  layer.clearLayers()
  markers.clear()
  for (const point of knownPoints.values()) {
    const team = doiName(point.idphongban)
    const colour = MauDoi.of(team)
    const long = fullLabelOfPoint(point.ten, team)
    for (const [at, { lat, lng }] of point.diem.entries()) {
      const sign = elementOf(
        html`<span class="sl-dtn-sign" style="background:${colour}">⛟</span> ${
            form
              ? html`<span class="sl-dtn-name" style="border-color:${colour}">
                  ${labelOf(point, at, form > 1 ? long : labelOfPoint(point.ten))}
                </span>`
              : nothing
          }`,
      )
      const icon = L.divIcon({
        html: sign,
        className: 'sl-dtn',
        iconSize: [22, 22],
        iconAnchor: [11, 11],
        popupAnchor: [0, -12],
      })
      const marker = L.marker([lat, lng], {
        icon,
        title: labelOf(point, at, long),
        zIndexOffset: 500,
        riseOnHover: true,
      })
      // The content is a function, so it is built when the popup opens and the right to edit is
      // asked then, not at drawing time.
      marker.bindPopup(() => elementOf(popup(point, at)), { className: 'sl-pop' }).addTo(layer)
      markers.set(`${point.idbophan}#${at}`, marker)
    }
  }
  if (shown) layer.addTo(map)
  else layer.remove()
  if (shown && open) markers.get(open)?.openPopup()
  redraw()
}

function popup({ idbophan, idphongban, ten, diem }: KnownPoint, at: number) {
  const place = diem[at]!
  const team = teamName(idphongban)
  const order = diem.length > 1 ? ` ${at + 1}/${diem.length}` : ''
  // Goes over the whole list and skips the current place, so that `index` stays the one in the
  // marker keys. Filtering first would send the buttons to the wrong place.
  const others = diem.flatMap((other, index) =>
    index === at
      ? []
      : [
          html`<button type="button" class="btn btn-link p-0 me-2" @click=${() => flyToPlace(idbophan, index)}>
            ${other.ten || `điểm ${index + 1}`}
          </button>`,
        ],
  )
  return html`<div class="sl-popup">
    <div class="sl-pop-h"><span class="sl-pop-ten">⛟ ${pointLabel(ten)}</span></div>
    <div class="sl-pop-sub">Vị trí${order} · ${team}</div>
    ${place.ten ? html`<div>${place.ten}</div>` : nothing}
    <div class="font-monospace">${place.lat.toFixed(6)}, ${place.lng.toFixed(6)}</div>
    ${others.length ? html`<div>Vị trí khác: ${others}</div>` : nothing}
    <div class="sl-popup-act">
      <a
        class="btn btn-sm btn-primary"
        target="_blank"
        rel="noopener"
        href="https://www.google.com/maps/dir/?api=1&destination=${coordinateText(place).replace(' ', '')}"
        >🧭 Chỉ đường</a
      >
      ${
        me.may('garden.edit')
          ? button('✏ Sửa toạ độ', () => openTable(idbophan), { look: 'btn btn-sm btn-outline-secondary' })
          : nothing
      }
    </div>
  </div>`
}

/**
 * The wish is kept even when there is no map yet; only the drawing is left out.
 */
export async function show(visible: boolean) {
  shown = visible
  redraw()
  if (mapNow()) await drawPlaces()
}

export async function togglePlaces() {
  if (!mapNow()) return notify('Bản đồ chưa sẵn sàng', 'error')
  if (shown) return show(false)
  // Set before the list is fetched, so a second press during the wait takes the branch above and
  // hides the layer. The check of `shown` below then also keeps the messages and the table away.
  shown = true
  await napDs()
  await drawPlaces()
  if (knownPoints.size || !shown) return
  // Without the right to edit, a message is all there is; the others are led on to the table.
  if (!me.may('garden.edit')) return notify('Chưa có điểm tiếp nhận nào được nhập toạ độ.', 'info')
  notify('Chưa có điểm tiếp nhận nào — mở bảng để dán toạ độ Google Maps.', 'info')
  await openTable()
}

/**
 * Does nothing for an unknown id, a place index that is gone, or a missing map. The layer is shown
 * first, because the popup needs its marker.
 */
export async function flyToPlace(id: string, at = 0) {
  const place = knownPoints.get(id)?.diem[at]
  const map = mapNow()
  if (!place || !map) return
  if (!shown) await show(true)
  // Moves in to 16 at least but never out: from 12 it goes to 16, at 18 it stays.
  map.setView([place.lat, place.lng], Math.max(16, map.getZoom()), { animate: true })
  // The marker is looked up inside the timer, because the zoom can cross a label step and make
  // `drawPlaces` replace them all.
  setTimeout(() => markers.get(`${id}#${at}`)?.openPopup(), 250)
}
