// A guard whose location is refused or switched off: recorded once for each change, told, and kept from checking in
// until positions come again. A place without reception is no refusal.
import { html, render } from 'lit-html'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { sharing } from '#diemdanh/network'
import { isSecurityGuard } from '#diemdanh/page'
import { GUARD_STATUS } from '#records/guards'
import { db, doc, serverTimestamp, setDoc, updateDoc } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { whenSaved } from '#utils/documents/when-saved'
import { GPS_FAIL_THRESHOLD, HEALTH_EVERY, WARNING_EVERY } from '#diemdanh/constants'
import { logGpsEvent } from './events'
import { guard, liveIdentity } from './state'

const DENIED = 1 // of a position error

let recorded = false

/** Once for each change: a permission that stays refused is no new refusal. */
export async function saveGpsDenialStatus() {
  const uid = me.id
  if (sharing.nativeGuardMode || !uid || recorded) return
  recorded = true
  const now = serverTimestamp()
  try {
    const status = { ...liveIdentity(), gpsStatus: 'denied', deniedAt: now, updatedAt: now, isSecurity: true }
    await whenSaved(setDoc.later(doc(db, GUARD_STATUS, uid), status, { merge: true })) // the event has its own moment
    await logGpsEvent('denied', 'Bảo vệ từ chối quyền GPS')
  } catch (error) {
    recorded = false
    console.warn('[gps]', error)
  }
}

async function updateGpsStatusToActive() {
  const uid = me.id
  recorded = false
  if (!uid || !isSecurityGuard()) return
  const now = serverTimestamp()
  try {
    await whenSaved(
      updateDoc.later(doc(db, GUARD_STATUS, uid), { gpsStatus: 'active', enabledAt: now, updatedAt: now }),
    )
    await logGpsEvent('enabled', 'Bảo vệ đã bật lại GPS')
  } catch (error) {
    console.warn('[gps]', error)
  }
}

/** Location is back. */
export function clearDenial(message: string) {
  gpsFailCount = 0
  if (!guard.securityGpsDenied) return false
  guard.securityGpsDenied = false
  redraw()
  hideGpsBlockOverlay()
  stopGpsDenialWarning()
  showToast(message, 'success')
  void updateGpsStatusToActive()
  return true
}

/** The guard refused the permission. */
export function markDenied() {
  guard.securityGpsDenied = true
  redraw()
  void saveGpsDenialStatus()
  startGpsDenialWarning()
}

// ---- the notice over the page; nothing but location takes it away

const notice = () =>
  html`<div style="max-width:90%;padding:1.5rem;color:#fff;text-align:center;background:#b42318;border-radius:.8rem">
    <div style="font-size:3rem" aria-hidden="true">🚫📍</div>
    <h2>GPS BAT BUOC!</h2>
    <p>Dinh vi (GPS) dang <b>TAT</b>.</p>
    <p>Ban phai bat GPS de tiep tuc lam viec.</p>
    <p style="color:#ffd27a">App se tu dong mo lai khi bat GPS.</p>
    <p style="padding:.6rem;background:rgba(0,0,0,.25);border-radius:.5rem">
      Huong dan: Vao Cai dat &gt; Vi tri va bat dinh vi.<br />Hoac vuot xuong tu thanh thong bao va bat GPS.
    </p>
    <small>Doi truong da duoc thong bao. Su kien nay duoc ghi nhan.</small>
  </div>`

export function showGpsDenialPopup() {
  let layer = document.getElementById('gpsDenialOverlay')
  if (!layer) {
    layer = document.createElement('div')
    layer.id = 'gpsDenialOverlay'
    layer.setAttribute('role', 'alertdialog')
    layer.style.cssText = 'position:fixed;inset:0;z-index:99999;place-items:center;background:rgba(0,0,0,.95)'
    document.body.append(layer)
    render(notice(), layer)
  }
  layer.style.display = 'grid'
}
function hideGpsBlockOverlay() {
  const layer = document.getElementById('gpsDenialOverlay')
  if (layer) layer.style.display = 'none'
}

// ---- reminders while it is refused

let warning: ReturnType<typeof setInterval> | undefined
function startGpsDenialWarning() {
  if (warning) return
  const warn = () => {
    if (!guard.securityGpsDenied) return stopGpsDenialWarning()
    showToast('🚫 GPS dang bi tu choi! Bat GPS de tiep tuc ca truc.', 'error')
    navigator.vibrate?.([200, 100, 200])
  }
  warning = setInterval(warn, WARNING_EVERY)
  warn()
}
function stopGpsDenialWarning() {
  clearInterval(warning)
  warning = undefined
}

// ---- the test of location, repeated while a guard shares from a browser

let gpsFailCount = 0
export function checkGpsHealth(): Promise<void> {
  if (sharing.nativeGuardMode || !isSecurityGuard() || !navigator.geolocation) return Promise.resolve()
  return new Promise((done) => {
    const good = () => {
      if (clearDenial('GPS da duoc bat lai!')) guard.restart()
      done()
    }
    const bad = ({ code }: GeolocationPositionError) => {
      if (++gpsFailCount === GPS_FAIL_THRESHOLD) {
        // Only a refusal is the guard's doing: under trees there may be no fix for a while.
        if (code === DENIED) markDenied()
        guard.securityGpsDenied = true
        redraw()
        showGpsDenialPopup()
        void logGpsEvent('gps_off', 'GPS tat hoac bi tu choi')
      }
      done()
    }
    navigator.geolocation.getCurrentPosition(good, bad, { enableHighAccuracy: true, timeout: 8000, maximumAge: 0 })
  })
}

let health: ReturnType<typeof setInterval> | undefined
export function startGpsEnforcement() {
  health ??= setInterval(() => void checkGpsHealth(), HEALTH_EVERY)
}
export function stopGpsEnforcement() {
  clearInterval(health)
  health = undefined
}

publish({ saveGpsDenialStatus, updateGpsStatusToActive, checkGpsHealth, showGpsDenialPopup, hideGpsBlockOverlay })
publish({ startGpsEnforcement, stopGpsEnforcement, startGpsDenialWarning, stopGpsDenialWarning })
