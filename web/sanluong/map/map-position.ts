// Following the device's position on the map.
import type * as Leaflet from 'leaflet'
import { redraw } from '#components/screens'
import { notify } from '#utils/notify'
import { pointLabel } from '#utils/map/reception-points'
import { loTaiDiem, theMap } from './map-lots'

/**
 * Keyed by the codes of the browser's GeolocationPositionError; `dinhVi` has a general text for
 * others.
 */
const problems: Record<number, string> = {
  1: 'Bạn đã từ chối quyền định vị. Mở lại trong cài đặt trình duyệt rồi thử lại.',
  2: 'Không bắt được tín hiệu GPS. Ra chỗ thoáng rồi thử lại.',
  3: 'Tìm vị trí quá lâu. Thử lại lần nữa.',
}
const blue = '#2563eb'

/**
 * Undefined means not following. Tests compare with undefined, so that an id of 0 would still
 * count as running.
 */
let watch: number | undefined
let dot: Leaflet.Marker | undefined
let range: Leaflet.Circle | undefined

export const isFollowing = () => watch !== undefined

/**
 * Also works before the first position has come, when there is a watch but no dot or circle yet.
 */
function tatDinhVi() {
  if (watch !== undefined) navigator.geolocation.clearWatch(watch)
  watch = undefined
  dot?.remove()
  range?.remove()
  dot = range = undefined
  redraw()
}

/**
 * A switch: a second call ends the following. True means that a watch has been started, not that a
 * position is known.
 */
export function dinhVi() {
  if (!theMap()) return false
  if (isFollowing()) {
    tatDinhVi()
    return false
  }
  if (!navigator.geolocation) {
    notify('Thiết bị hoặc trình duyệt này không hỗ trợ định vị.', 'error')
    return false
  }
  notify('Đang tìm vị trí của bạn…', 'info')
  // Any error ends the following, even after good positions, and 20 seconds without one is an
  // error too. Positions up to 5 seconds old are accepted.
  watch = navigator.geolocation.watchPosition(
    ({ coords }) => show(coords),
    ({ code }) => {
      notify(problems[code] ?? 'Không lấy được vị trí.', 'error')
      tatDinhVi()
    },
    { enableHighAccuracy: true, timeout: 20_000, maximumAge: 5000 },
  )
  redraw()
  return true
}

function show({ latitude, longitude, accuracy }: GeolocationCoordinates) {
  const { L, map } = theMap()!
  const at: [number, number] = [latitude, longitude]
  // The circle never gets smaller than 5 m: an accuracy of 3.2 gives 5, one of 12.6 gives 13.
  const metres = Math.max(5, Math.round(accuracy))
  // Later positions only move the dot and the circle. The view is set and the lot named once, at
  // the first position, so the user can move the map freely afterwards.
  if (dot && range) {
    dot.setLatLng(at)
    range.setLatLng(at).setRadius(metres)
    return
  }
  const icon = L.divIcon({ className: 'sl-me', iconSize: [18, 18] })
  dot = L.marker(at, { icon, interactive: false, keyboard: false, zIndexOffset: 1000 }).addTo(map)
  const line = { color: blue, weight: 1.2, opacity: 0.8, fillColor: blue, fillOpacity: 0.12 }
  range = L.circle(at, { ...line, radius: metres, interactive: false }).addTo(map)
  // Zooms in to 16 at least but never out: 14 becomes 16, and 18 stays 18.
  map.setView(at, Math.max(16, map.getZoom()))
  const lot = loTaiDiem(latitude, longitude)
  const place = lot
    ? [`lô ${lot.name || lot.loCode || lot.code}`, lot.team, pointLabel(lot.to)].filter(Boolean).join(' · ')
    : 'ngoài phạm vi lô của công ty'
  notify(`📍 Bạn đang ở ${place} — sai số ±${metres} m`, 'info')
}
