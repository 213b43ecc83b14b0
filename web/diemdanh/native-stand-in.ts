// Stands in for the Android application on a developer's machine: `/app-diemdanh?dienthoai` opens the page as inside it,
// with a telephone whose permissions a panel switches, and a guard service that records as the real one does.
import { html, render } from 'lit-html'
import type { DeviceStatus, NativeGpsBridge, NativePoint, ShiftStatus } from '#diemdanh/native'
import { updateLive } from '#diemdanh/network'
import { metresApart } from '#diemdanh/place/core/lots'
import { GUARD_POINTS } from '#records/guards'
import { collection, db, doc, serverTimestamp, setDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { liveIdentity } from './guard/state'
import { pointOf } from './guard/sharing'

const INTERVAL_MS = 10_000

/**
 * Permissions missing here, such as fineLocation, are undefined and so read as not granted until
 * the panel or a request sets them.
 */
const device: DeviceStatus = {
  locationEnabled: true,
  needsAutostart: true,
  manufacturer: 'Xiaomi',
  model: 'Redmi 13C',
  androidVersion: '14',
  appVersion: '2.4.10',
}
/**
 * Changed in place by report, take and the shift calls; getStatus hands out a copy with the GPS
 * switch and the count of stored points added.
 */
const shift: ShiftStatus = { permissionOk: true, authOk: true, battery: 64, charging: false }
let takers: Parameters<NativeGpsBridge['onLocation']>[0][] = []
let stored: NativePoint[] = []
let last: NativePoint | undefined
let watch: number | undefined
let beat: ReturnType<typeof setInterval> | undefined

/**
 * Only ever sets the field to true, so asking twice changes nothing; the panel is drawn again so
 * that its checkbox follows.
 */
const grant = (key: keyof DeviceStatus) => async () => {
  Object.assign(device, { [key]: true })
  draw()
}

/**
 * Writes the live record from the present state. `more` is spread last and therefore wins:
 * stopShift's 'offduty' replaces 'tracking'. A failed write becomes text in lastUploadError
 * instead of a rejection, which is why take and the timer need not wait for it.
 */
function report(more: object = {}) {
  const now = Date.now()
  const { shiftStartedAt, shiftDistanceM, battery, charging } = shift
  const state = { source: 'native', isSecurity: true, authOk: true, batteryOptOk: true, lastHeartbeatAt: now }
  // Before the first fix this is undefined, and spreading it adds no fields, so coordinates
  // already in the live record stay.
  const place = last && { latitude: last.latitude, longitude: last.longitude, accuracy: last.accuracy }
  const about = {
    device: device.model,
    appVersion: device.appVersion,
    battery,
    charging,
    shiftStartedAt,
    shiftDistanceM,
  }
  const gpsIssue = device.locationEnabled ? null : 'off'
  const times = { updatedAt: now, ...(last && { lastGpsUpdateAt: last.timestamp }) }
  return updateLive(liveIdentity().odoo_id, {
    ...liveIdentity(),
    ...state,
    ...place,
    ...about,
    ...times,
    gpsIssue,
    trackingState: 'tracking',
    ...more,
  }).then(
    () => Object.assign(shift, { lastUploadOkAt: now, lastUploadError: '' }),
    (error: unknown) => Object.assign(shift, { lastUploadError: String(error) }),
  )
}

function take({ coords: { latitude, longitude, accuracy } }: GeolocationPosition) {
  // The browser goes on delivering positions while the panel's switch is off; they are dropped
  // here, before anything is changed.
  if (!device.locationEnabled) return
  const { odoo_id: employeeId, odoo_name: employeeName } = liveIdentity()
  const point = { employeeId, employeeName, latitude, longitude, accuracy, timestamp: Date.now() }
  // Measured before `last` is replaced, otherwise the distance would be 0 each time; undefined for
  // the first fix of a shift.
  const way = last && metresApart(last, point)
  last = point
  Object.assign(shift, { lastFixAt: point.timestamp, accuracy })
  for (const one of takers) one(point)
  // After a fix 3 m from the one before, the page has been told but nothing is counted or written.
  // With 12 m the shift grows by 12. The first fix has no distance, passes, and adds 0.
  if (way !== undefined && way < 5) return
  shift.shiftDistanceM = Math.round((shift.shiftDistanceM ?? 0) + (way ?? 0))
  // Offline the distance is already counted, but the point goes only to `stored`, where
  // getStoredPoints finds it.
  if (!navigator.onLine) return void stored.push(point)
  void report()
  const record = {
    ...pointOf({ latitude, longitude, accuracy }),
    device: 'native-service',
    timestamp: serverTimestamp(),
  }
  setDoc.later(doc(collection(db, GUARD_POINTS)), record).catch((error) => console.warn('[stand-in]', error))
}

const bridge: NativeGpsBridge = {
  isNativeApp: () => true,
  hookTokenRefresh: async () => {},
  onLocation: (taker) => takers.push(taker),
  getStatus: async () => ({ ...shift, gpsEnabled: device.locationEnabled, pendingPoints: stored.length }),
  getDeviceStatus: async () => ({ ...device }),
  async startShift() {
    // A second start must not open another watch and timer, since stopShift knows only the latest
    // of each.
    if (shift.shiftActive) return { resumed: true }
    Object.assign(shift, { shiftActive: true, running: true, shiftStartedAt: Date.now(), shiftDistanceM: 0 })
    // Forgets the previous shift's last place, so that the way from there is not counted into the
    // new shift.
    last = undefined
    watch = navigator.geolocation.watchPosition(take, console.warn, { enableHighAccuracy: true })
    // Keeps the live record fresh while the guard stands still and take writes nothing.
    beat = setInterval(() => void report(), INTERVAL_MS)
    await report({ offDutyAt: null })
    return {}
  },
  // The watch and the timer end before the last report, so no later beat starts a write that says
  // 'tracking' after 'offduty'.
  async stopShift() {
    if (watch !== undefined) navigator.geolocation.clearWatch(watch)
    clearInterval(beat)
    Object.assign(shift, { shiftActive: false, running: false })
    await report({ trackingState: 'offduty', offDutyAt: Date.now() })
  },
  openLocationSettings: grant('locationEnabled'),
  openAppSettings: async () => {},
  openBatterySettings: grant('batteryUnrestricted'),
  openAutostartSettings: async () => {},
  requestLocationPermission: grant('fineLocation'),
  requestBackgroundLocation: grant('backgroundLocation'),
  requestNotificationPermission: grant('notifications'),
  confirmAutostart: grant('autostartConfirmed'),
  init: async () => true,
  getStoredPoints: async () => ({ count: stored.length, points: stored }),
  // Puts a new array in place instead of emptying the old one, so points already handed out by
  // getStoredPoints remain with their holder.
  clearStoredPoints: async () => void (stored = []),
}

const switches = [
  'locationEnabled',
  'fineLocation',
  'backgroundLocation',
  'batteryUnrestricted',
  'notifications',
] as const
const panel = document.createElement('details')
panel.style.cssText = 'position:fixed;left:4px;top:4px;z-index:100001;padding:4px;background:#ffd;font-size:12px'
function draw() {
  const change = (key: (typeof switches)[number]) => () => {
    device[key] = !device[key]
    // The application calls the page by name.
    const called = globalThis as { onNativeGpsStatusChange?: (on: boolean) => void }
    // Only the location switch is announced; the optional call covers a page that has not defined
    // the function.
    if (key === 'locationEnabled') called.onNativeGpsStatusChange?.(!!device[key])
    draw()
  }
  render(
    html`<summary>📱</summary>
      ${switches.map(
        (key) =>
          html`<label class="d-block"
            ><input type="checkbox" .checked=${!!device[key]} @change=${change(key)} /> ${key}</label
          >`,
      )}`,
    panel,
  )
}

export function standIn() {
  publish({ NativeGps: bridge })
  document.body.append(panel)
  draw()
}
