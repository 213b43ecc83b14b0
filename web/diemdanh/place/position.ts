// Follows the device's position as long as the page is open, and shows it where people check in and patrol.
import { html } from 'lit-html'
import { redraw } from '#components/screens'
import { describePlace } from '#diemdanh/checkin/watermark'
import { GPS_SETTINGS } from '#diemdanh/constants'
import { addCard, here, type Place } from '#diemdanh/page'
import { readGardenMap } from '#utils/map/garden-map'
import { whenIdle } from '#utils/page/idle'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { untilRead } from '#diemdanh/until-read'
import { gardenLots } from './lots'

const signal = { icon: '📍', status: 'Đang lấy vị trí...', coords: '--' }

/** Browsers say it in English. */
const reasons: Record<number, string> = {
  1: 'chưa cho phép dùng vị trí',
  2: 'không tìm được vị trí',
  3: 'chờ tín hiệu quá lâu',
}

/** Without the map of the lots a check-in has coordinates alone. */
async function fetchMap() {
  if (gardenLots().length) return
  await whenIdle(10_000)
  let tries = 0
  await untilRead('map', () => (tries++, readGardenMap()))
  updateGPSDisplay()
  if (tries > 1) changed('gardenMap')
}

export function initGPS() {
  fetchMap().catch((error) => console.warn('[map]', error))
  if (!navigator.geolocation) {
    signal.status = 'Thiết bị không hỗ trợ GPS'
    return redraw()
  }
  follow()
  // A refusal ends the watch for good: who allows it later need not open the page anew.
  navigator.permissions
    ?.query({ name: 'geolocation' })
    .then((permission) => permission.addEventListener('change', () => permission.state === 'granted' && follow()))
    .catch(console.warn)
}

const DENIED = 1 // of a position error
let watch: number | undefined
/** The last fix of this watch; others may have set the page's position since. */
let fix: { place: Place; at: number } | undefined

function follow() {
  if (watch !== undefined) navigator.geolocation.clearWatch(watch)
  watch = navigator.geolocation.watchPosition(
    ({ coords: { latitude, longitude, accuracy } }) => {
      fix = { place: { latitude, longitude, accuracy }, at: Date.now() }
      here.position = fix.place
      updateGPSDisplay()
    },
    ({ code, message }) => {
      console.warn('[gps]', message)
      // Nobody is checked in where his leader stood an hour ago.
      const isOld = !!fix && Date.now() - fix.at > GPS_SETTINGS.offlineThreshold * 60_000
      if (here.position && here.position === fix?.place && (code === DENIED || isOld)) {
        here.position = null
        signal.coords = '--'
      }
      Object.assign(signal, { status: `Lỗi GPS: ${reasons[code] ?? message}`, icon: '⚠️' })
      redraw()
    },
    { enableHighAccuracy: true, timeout: 10_000, maximumAge: 0 },
  )
}

export function updateGPSDisplay() {
  const place = here.position
  if (!place) return
  const coords = describePlace(place, (coordinates) => `${coordinates} (±${Math.round(place.accuracy)}m)`)
  Object.assign(signal, { icon: '✅', status: 'Đã xác định vị trí', coords })
  redraw()
  changed('ownPosition', place)
}

const view = (icon: string, status: string, coords: string) =>
  html`<div class="d-flex align-items-center gap-2 mb-3">
    <span class="fs-4" id=${icon} aria-hidden="true">${signal.icon}</span>
    <span style="min-width:0">
      <b id=${status}>${signal.status}</b><br />
      <small class="text-secondary" id=${coords}>${signal.coords}</small>
    </span>
  </div>`
addCard('checkin', 30, 'checkinPlace', () => view('gpsIcon', 'gpsStatus', 'gpsCoords'))
addCard('patrol', 30, 'patrolPlace', () => view('patrolGpsIcon', 'patrolGpsStatus', 'patrolGpsCoords'))

publish({ initGPS, updateGPSDisplay })
declare module '#utils/news' {
  interface News {
    /** Where the device is now, as it says itself. */
    ownPosition: Place
  }
}
