// Where the device is: watched from the start to the end of the page, with or without guidance.
import { redraw } from '#components/screens'
import { type DevicePosition, page } from '#danduong/page'
import { calculateBearing, calculateDistance } from '#danduong/routing/geometry'
import { showToast } from '#danduong/toast'
import { publish } from '#utils/modules'

const TIMEOUT_MS = 20_000
const CHECK_MS = 10_000
/** Shorter ones say nothing about the direction, in metres. */
const LEAST_METRES = 5

let watch: number | undefined
let _gpsWatchdog: ReturnType<typeof setInterval> | undefined
let _gpsLastFixAt = 0
let watchedSince = 0
let _gpsDenied = false

/** Add here what runs at every fix; `page` has the new position already. */
export const fixListeners: ((position: DevicePosition) => void)[] = []

export function takeFix({ coords, timestamp }: Pick<GeolocationPosition, 'coords' | 'timestamp'>) {
  const { latitude, longitude, accuracy, heading, speed } = coords
  const last = page.currentPosition
  const seconds = (timestamp - lastTime) / 1000
  // Some devices never tell their speed and direction.
  const way = last ? calculateDistance(last.latitude, last.longitude, latitude, longitude) : 0
  const moved = seconds > 0 ? way / seconds : 0
  const towards =
    last && way >= LEAST_METRES && accuracy <= 30
      ? calculateBearing(last.latitude, last.longitude, latitude, longitude)
      : null
  lastTime = timestamp
  _gpsLastFixAt = Date.now()
  const position = { latitude, longitude, accuracy, heading: Number.isFinite(heading) ? heading : towards }
  page.currentPosition = position
  page.currentSpeed = Math.round((speed ?? (accuracy <= 30 && moved < 40 ? moved : 0)) * 3.6)
  for (const follow of fixListeners)
    try {
      follow(position)
    } catch (error) {
      console.error('[Vị trí]', error)
    }
  redraw()
}
let lastTime = 0

function _startGpsWatch() {
  watchedSince = Date.now()
  if (watch !== undefined) navigator.geolocation.clearWatch(watch)
  watch = navigator.geolocation.watchPosition(
    takeFix,
    ({ code, message }) => {
      if (code === 1) _gpsDenied = true // else the browser would ask again and again
      console.warn('[Vị trí]', message)
    },
    { enableHighAccuracy: true, maximumAge: 1000, timeout: TIMEOUT_MS },
  )
}

/** Somebody who had refused allows it after all, in the browser's settings: the watch goes on. */
export function allowedAfterAll() {
  if (!_gpsDenied) return
  _gpsDenied = false
  _startGpsWatch()
}

export function startGpsTracking() {
  if (!('geolocation' in navigator)) return showToast('Trình duyệt không hỗ trợ GPS')
  _startGpsWatch()
  const again = () => {
    if (document.visibilityState === 'visible' && !_gpsDenied) _startGpsWatch()
  }
  document.addEventListener('visibilitychange', again)
  addEventListener('pageshow', ({ persisted }) => persisted && again())
  _gpsWatchdog ??= setInterval(() => {
    if (document.visibilityState !== 'visible' || _gpsDenied) return
    // A receiver that starts cold needs its time: each watch gets it.
    if (Date.now() - Math.max(_gpsLastFixAt, watchedSince) <= TIMEOUT_MS) return
    console.warn('[Vị trí] không có tín hiệu, theo dõi lại')
    _startGpsWatch()
  }, CHECK_MS)
}

publish({ startGpsTracking })
