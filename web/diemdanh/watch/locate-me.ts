// Where the person who looks at the map is: followed on request, and the position that a guard shares from this device.
import type * as Leaflet from 'leaflet'
import { html } from 'lit-html'
import { elementOf } from '#components/pictures/map'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { myRecord } from '#diemdanh/page'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { showNumber } from '#utils/numbers'
import { gps } from './map-state'
import { ownPlace } from './state'

/** Metres: worse is drawn as weak, better is always drawn. */
const WEAK_METRES = 500
/**
 * Once a reading this good was had, worse ones are drawn too, so that the marker keeps following
 * somebody who walks.
 */
const GOOD_METRES = 100
/**
 * The keys are the error codes of the browser's geolocation: refused, unavailable, timed out.
 */
const errors: Record<number, string> = {
  1: 'Vui lòng cho phép truy cập vị trí',
  2: 'Không tìm được GPS. Hãy ra ngoài trời.',
  3: 'Timeout - kiểm tra GPS đã bật chưa',
}

/**
 * Undefined means switched off. It is compared with undefined and not tested for truth, since the
 * number of a watch is the browser's to choose.
 */
let watching: number | undefined
/**
 * The smallest accuracy in metres among the readings that were not weak. Infinity lets the first
 * of them through.
 */
let best = Infinity
let warned = false
/**
 * Makes the map jump to the person once for each time it is switched on; after that he can move
 * the map freely while the marker follows.
 */
let centred = false
let marker: Leaflet.Marker | undefined
let circle: Leaflet.Circle | undefined

export const isLocating = () => watching !== undefined

export function toggleUserLocationTracking() {
  if (!('geolocation' in navigator)) return showToast('Trình duyệt không hỗ trợ GPS', 'error')
  if (isLocating()) {
    stopUserLocationTracking()
    return showToast('Đã tắt theo dõi vị trí', 'info')
  }
  showToast('Đang tìm tín hiệu GPS...', 'info')
  // Forgets the former search, so an old good value does not hold back the first readings of this
  // one and a weak signal is announced again.
  best = Infinity
  warned = false
  watching = navigator.geolocation.watchPosition(({ coords }) => showMyPosition(coords), failed, {
    enableHighAccuracy: true,
    timeout: 60_000,
    maximumAge: 0,
  })
  redraw()
}

/**
 * Sorts readings by accuracy, where smaller is better: weak ones are drawn in amber, and those
 * worse than a still poor best are skipped.
 */
export function showMyPosition({
  latitude,
  longitude,
  accuracy,
}: {
  latitude: number
  longitude: number
  accuracy: number
}) {
  // A weak reading touches neither best nor the view of the map. The toast comes once, though such
  // readings may come every few seconds.
  if (accuracy > WEAK_METRES) {
    if (!warned) showToast('⚠️ GPS yếu, đang chờ tín hiệu tốt hơn...', 'warning')
    warned = true
    return updateGpsUserLocationMarker(latitude, longitude, accuracy, true)
  }
  // After a best of 300, a reading of 400 is skipped. After a best of 80, one of 150 is drawn,
  // because 80 is already within GOOD_METRES.
  if (accuracy > best && best > GOOD_METRES) return
  best = Math.min(best, accuracy)
  updateGpsUserLocationMarker(latitude, longitude, accuracy, false)
  // Without a map centred stays false, so a later reading can still centre it.
  if (centred || !gps.map) return
  centred = true
  gps.map.setView([latitude, longitude], 17)
  marker?.openPopup()
  showToast(`✓ GPS: ±${Math.round(accuracy)}m`, 'success')
}

/**
 * Any error ends the watch, a timeout as well; the person has to press the button again.
 */
function failed({ code }: GeolocationPositionError) {
  showToast(errors[code] ?? 'Không thể lấy vị trí', 'error')
  stopUserLocationTracking()
}

/** Marker and circle stay where they were. */
function stopUserLocationTracking() {
  if (watching !== undefined) navigator.geolocation.clearWatch(watching)
  watching = undefined
  centred = false
  redraw()
}

function updateGpsUserLocationMarker(latitude: number, longitude: number, accuracy: number, weak = false) {
  const { L, map } = gps
  if (!L || !map) return
  const color = weak ? '#f59e0b' : '#3b82f6'
  const dot = document.createElement('span')
  dot.style.background = color
  const icon = L.divIcon({ html: dot, className: 'dd-dot', iconSize: [16, 16] })
  // Marker and circle are made once and then only moved, also after switching off and on again.
  marker ??= L.marker([latitude, longitude], { zIndexOffset: 2000 }).addTo(map)
  circle ??= L.circle([latitude, longitude], { fillOpacity: 0.15, weight: 2, interactive: false }).addTo(map)
  marker.setLatLng([latitude, longitude]).setIcon(icon)
  circle
    .setLatLng([latitude, longitude])
    .setRadius(Math.min(accuracy, WEAK_METRES))
    .setStyle({ color, fillColor: color })
  const metres = accuracy > 1000 ? `${showNumber(accuracy / 1000, 1)}km` : `${Math.round(accuracy)}m`
  const text = elementOf(
    html`<strong>${weak ? '⚠️ GPS yếu' : '📍 Vị trí của bạn'}</strong>
      <div>Độ chính xác: ±${metres}</div>`,
  )
  // Changing the content keeps the popup that is there, so one that is open stays open while the
  // numbers change.
  if (marker.getPopup()) marker.setPopupContent(text)
  else marker.bindPopup(text)
}

let shared: Leaflet.CircleMarker | undefined
/** The position that this device shares of a guard. */
export function updateMyLocationMarker() {
  const place = ownPlace()
  const { L, map } = gps
  if (!L || !map || !place) return
  // Reached only when there is a map and a position; without them the former dot stays. Here the
  // dot is replaced and not moved, so its popup is built anew with the current name.
  shared?.remove()
  shared = L.circleMarker([place.latitude, place.longitude], {
    radius: 10,
    fillColor: '#3b82f6',
    fillOpacity: 0.8,
    color: '#1d4ed8',
    weight: 3,
  })
    .bindPopup(
      elementOf(
        html`<strong>Vị trí của tôi</strong>
          <div>${myRecord()?.name}</div>`,
      ),
    )
    .addTo(map)
}

// Draws the dot anew whenever the news of a guard's position comes, without anybody calling it.
onChanged('guardPosition', updateMyLocationMarker)
publish({ toggleUserLocationTracking, stopUserLocationTracking, updateGpsUserLocationMarker, updateMyLocationMarker })
