// The cameras on the map, and their list below its tool bar.
import type * as Leaflet from 'leaflet'
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { elementOf } from '#components/pictures/map'
import { redraw } from '#components/screens'
import type { Plot } from '#records/plots'
import { shortName } from '#sanluong/cameras/core/camera-places'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { SanluongMap } from '#sanluong/map/lot-map'
import { mapReady } from '#sanluong/map/map-layers'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { me } from '#utils/me'
import { onChanged } from '#utils/news'
import { notify } from '#utils/notify'
import { datCamera, datTaiCho, moForm, deleteCamera } from './camera-form'
import { chepSN, chupAnh } from './camera-snapshot'
import { cameras, loadCameras, type PlacedCamera, placing } from './camera-store'
import { moBangTD } from './camera-table'

/**
 * Draws the cameras as signs on the map, with a popup for each and a list below the tool bar.
 * Signs, popups and list all read the shared camera list, and a drawing throws the old signs away
 * and builds them again. Whether the layer is visible is kept in one flag, which the button also
 * stores on the device. News of a placed camera switches the layer on, while other news and a zoom
 * that needs another sign size only draw again.
 */
const KEPT = 'sl_map_camera'
const READY = '#0891b2'
const NO_SERIAL = '#f59e0b'

/**
 * A device that has stored nothing yet starts with the cameras shown.
 */
let shown = (deviceText(KEPT) ?? '1') === '1'
let listOpen = false
let layer: Leaflet.LayerGroup | undefined
/**
 * Size of the last drawing, in pixels; the zoom handler compares it to see whether a new drawing
 * is needed.
 */
let size = 0
/**
 * By camera id, and valid until the next drawing, which empties and refills it. Look a marker up
 * when it is needed instead of keeping it.
 */
const markers = new Map<string, Leaflet.Marker>()

export const areCamerasShown = () => shown
/**
 * Taken off its object, so getMap must not rely on `this`.
 */
const mapNow = SanluongMap.getMap
/**
 * Zoom 12 gives 12 pixels, 13 and 14 give 16, 15 and 16 give 22, and from 17 on it is 28.
 */
const sizeAt = (zoom: number) => (zoom < 13 ? 12 : zoom < 15 ? 16 : zoom < 17 ? 22 : 28)

/**
 * Waits until the map is ready, then runs to its end without another wait, so two calls at once
 * cannot mix their signs.
 */
export async function drawCameras() {
  const { L, map } = await mapReady
  if (!layer) {
    layer = L.layerGroup()
    // Registered together with the layer, thus once; adding it on each drawing would pile up
    // handlers. From zoom 15 to 16 the size stays 22 and nothing is drawn.
    map.on('zoomend', () => {
      if (shown && size !== sizeAt(map.getZoom())) void drawCameras()
    })
  }
  size = sizeAt(map.getZoom())
  layer.clearLayers()
  markers.clear()
  for (const camera of cameras) {
    const { id, ten, serial, lat, lng } = camera
    // A camera without a place stays in the list below the map but gets no sign.
    if (!lat || !lng) continue
    const colour = serial ? READY : NO_SERIAL
    // The smallest sign, of 12 pixels, goes without a name; from 16 on the short name is shown.
    const tag = size >= 14 ? shortName(ten) : ''
    // A sign of 28 pixels gets a border of 2, while 16 would round to 1 and is raised to 1.5.
    const border = Math.max(1.5, Math.round(size / 13))
    const sign = elementOf(
      html`<span
          class="sl-cam-sign"
          style="width:${size}px;height:${size}px;font-size:${size / 2}px;background:${colour};border-width:${border}px"
          >📷</span
        >${tag ? html`<span class="sl-cam-name" style="color:${colour}">${tag}</span>` : nothing}`,
    )
    // The anchor is the middle of the sign, so its centre marks the place at any size. The popup
    // opens just above: for 28 pixels it is moved up by 16.
    const icon = L.divIcon({
      html: sign,
      className: 'sl-cam',
      iconSize: [size, size],
      iconAnchor: [size / 2, size / 2],
      popupAnchor: [0, -Math.round(size / 2) - 2],
    })
    const marker = L.marker([lat, lng], { icon, title: ten, riseOnHover: true })
    // The popup is given as a function and built when it opens, so its content is read from the
    // camera at that moment.
    marker.bindPopup(() => elementOf(popup(camera)), { className: 'sl-pop' }).addTo(layer)
    markers.set(id, marker)
  }
  // Signs are built even while hidden; the flag only decides whether the layer is on the map.
  if (shown) layer.addTo(map)
  else layer.remove()
  redraw()
}

/** For this page only: what the person chose with the button stays. */
async function show(visible: boolean) {
  shown = visible
  redraw()
  // Without a map only the flag and the button change.
  if (mapNow()) await drawCameras()
}

// A removal must not switch on a layer that the person has hidden, so it only draws.
onChanged('cameras', (what) => (what === 'placed' ? show(true) : drawCameras()))

export async function toggleCameras() {
  if (!mapNow()) return notify('Bản đồ chưa sẵn sàng', 'error')
  // Stores the opposite of the present state, so it has to run before `shown` changes.
  keepOnDevice(KEPT, shown ? '0' : '1')
  if (shown) {
    // A position still being fetched for a new camera is given up too, and no form opens after the
    // layer was switched off.
    placing.turn++
    return show(false)
  }
  shown = true
  redraw()
  await loadCameras(true)
  await drawCameras()
  // The button may have been pressed again during the loading; then the hint about an empty map is
  // left out.
  if (cameras.length || !shown) return
  notify(
    me.isAdmin
      ? 'Chưa có camera nào — bấm "📋 Bảng toạ độ" rồi dán toạ độ Google Maps của từng camera.'
      : 'Chưa có camera nào được đặt lên bản đồ.',
    'info',
  )
}

export async function flyToCamera(id: string) {
  const map = mapNow()
  const camera = cameras.find((one) => one.id === id)
  if (!map || !camera?.lat) return
  // Awaited, so that the marker exists before the popup is asked for.
  if (!shown) await show(true)
  // Another zoom draws all signs anew: only those have a popup that stays.
  map.once('moveend', () => setTimeout(() => markers.get(id)?.openPopup()))
  // The listener above is registered first because a map that already stands there reports the end
  // of the move during this call. The zoom is raised to 17 if lower and otherwise kept.
  map.setView([camera.lat, camera.lng], Math.max(17, map.getZoom()), { animate: true })
}

const lotOf = ({ loName, loCode }: PlacedCamera) => loName || loCode

const action = (label: string, press: () => unknown, look = 'btn btn-sm btn-outline-secondary') =>
  html`<button type="button" class=${look} @click=${press}>${label}</button>`

function popup(camera: PlacedCamera) {
  const { id, ten, serial, ghiChu } = camera
  const lot = lotOf(camera)
  return html`<div class="sl-popup">
    <div class="sl-pop-h"><span class="sl-pop-ten">📷 ${ten || '(chưa đặt tên)'}</span></div>
    <div class="sl-pop-sub">${lot ? `Lô ${lot}` : 'ngoài mọi lô'}${serial ? ` · ${serial}` : ''}</div>
    ${ghiChu ? html`<div class="k-lines">${ghiChu}</div>` : nothing}
    ${serial ? nothing : html`<div class="sl-pop-warn">⚠ Chưa có số sê-ri — chưa chụp ảnh được.</div>`}
    <div class="sl-popup-act">
      ${
        serial
          ? [
              action('📸 Chụp ảnh', () => chupAnh(id), 'btn btn-sm btn-primary'),
              action('📋 Sao chép SN', () => chepSN(id)),
            ]
          : nothing
      }
      ${me.isAdmin ? [action('✏ Sửa', () => moForm(id)), action('🗑 Xoá', () => deleteCamera(id))] : nothing}
    </div>
  </div>`
}

/** The cameras of a lot, in its popup. */
export function camerasInLot({ loCode, code }: Plot) {
  // Both sides go through lotKeyNow, so differently written codes can meet. A lot without a key
  // gets no cameras, else it could match cameras whose own key is empty.
  const key = lotKeyNow(loCode || code)
  const own = key ? cameras.filter((camera) => lotKeyNow(camera.loCode) === key) : []
  return own.length
    ? html`<div class="sl-pop-sl">
        📷
        ${own.map(({ id, ten }) => html`<button type="button" class="btn btn-link p-0 me-2" @click=${() => flyToCamera(id)}>${ten}</button>`)}
      </div>`
    : nothing
}

// ---- the tool bar

export const cameraButton = () =>
  html`<button
    type="button"
    id="mlCamera"
    class=${shown ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
    aria-pressed=${shown}
    @click=${toggleCameras}
  >
    ${cameras.length ? `📷 Camera (${cameras.length})` : '📷 Camera'}
  </button>`

const turnList = () => {
  listOpen = !listOpen
  redraw()
}
const listButton = () =>
  html`<button
    type="button"
    class="btn btn-sm btn-outline-secondary"
    aria-expanded=${listOpen}
    aria-controls="slCamListWrap"
    @click=${turnList}
  >
    📋 Danh sách
  </button>`

/**
 * While the cameras are hidden the whole bar is gone, list included. An admin gets the list button
 * even with no cameras, others only once there is one. A closed list stays in the page as hidden,
 * so the button's aria-controls still points to something.
 */
export function cameraBar() {
  if (!shown) return nothing
  return html`${
      me.isAdmin
        ? html`<div id="slCamBar" class="k-bar align-items-center px-3 py-2">
            ${action('📋 Bảng toạ độ', moBangTD)}
            ${button('➕ Thêm camera', datCamera, { look: 'btn btn-sm btn-outline-secondary', id: 'slCamAdd' })}
            ${action('📍 Đặt tại chỗ tôi đứng', datTaiCho)} ${listButton()}
            <small class="text-secondary">
              Dán toạ độ Google Maps của cột camera (chuột phải → chép dòng số) — app tự nhận ra lô.
            </small>
          </div>`
        : cameras.length
          ? html`<div class="px-3 py-2">${listButton()}</div>`
          : nothing
    }
    <div id="slCamListWrap" class="px-3 pb-2" ?hidden=${!listOpen}><div id="slCamList">${list()}</div></div>`
}

function list() {
  if (!cameras.length) return 'Chưa có camera nào.'
  const without = cameras.filter(({ serial }) => !serial).length
  return html`${
      without
        ? html`<p class="text-warning-emphasis mb-1">⚠ ${without} camera chưa có số sê-ri — chưa chụp ảnh được.</p>`
        : nothing
    }
    <div class="d-flex flex-wrap gap-2">
      ${repeat(
        cameras,
        ({ id }) => id,
        (camera) =>
          html`<button
            type="button"
            class="btn btn-outline-secondary text-start"
            @click=${() => flyToCamera(camera.id)}
          >
            <b>📷 ${camera.ten || '(chưa đặt tên)'}</b><br />
            <small
              >${lotOf(camera) ? `Lô ${lotOf(camera)}` : html`<i>ngoài mọi lô</i>`} ·
              ${camera.serial || html`<span class="text-warning-emphasis">chưa có SN</span>`}</small
            >
          </button>`,
      )}
    </div>`
}
