// The page's answer to a network that goes and comes back, and to a page that sleeps and wakes. A guard's sharing of
// positions keeps its pace here, and what waits on the device is sent.
import { html } from 'lit-html'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { timeNow } from '#utils/dates'
import { db, doc, serverTimestamp, updateDoc } from '#utils/db'
import { GUARD_STATUS, LIVE_GUARDS } from '#records/guards'
import { me } from '#utils/me'
import { modules } from '#utils/modules'
import { changed } from '#utils/news'
import { rightNow } from '#utils/server/server-clock'
import { GPS_SETTINGS } from './constants'
import { addToHeader, isSecurityGuard } from './page'

export const deviceState = {
  isCurrentlyOffline: false,
  /** Positions that were kept on the device since the last change of the network. */
  offlineGpsPointCount: 0,
  isAppInBackground: false,
  /** Goes into every live record of a guard. */
  appStatus: 'active' as 'active' | 'background',
  /** Milliseconds. */
  lastGpsUpdateTime: 0,
}

/** A guard's sharing from this page; whoever shares sets it. */
export const sharing = {
  /** Takes one position and shares it. Absent while nothing is shared. */
  share: undefined as (() => unknown) | undefined,
  timer: undefined as ReturnType<typeof setInterval> | undefined,
  /** The Android application records by itself. */
  nativeGuardMode: false,
  noSleepEnabled: false,
}

const AWAY = 5

/** Shares a position every so many seconds from now on. */
export function setPace(seconds: number) {
  clearInterval(sharing.timer)
  sharing.timer = setInterval(() => sharing.share?.(), seconds * 1000)
}
export function stopPace() {
  clearInterval(sharing.timer)
  sharing.timer = undefined
}

/** Changes fields of the guard's live record; others stay. */
export async function updateLive(uid: string, fields: object) {
  const { followServerClock, liveDatabase: live, ref, update } = await import('#utils/server/live')
  followServerClock()
  await update(ref(live, `${LIVE_GUARDS}/${uid}`), fields)
}

const queues: { order: number; send: () => unknown }[] = []
/** What waits on the device: sent, in this order, whenever the network is back. */
export function whenOnline(order: number, send: () => unknown) {
  queues.push({ order, send })
  queues.sort((a, b) => a.order - b.order)
}

export function handleOfflineEvent() {
  if (deviceState.isCurrentlyOffline) return
  deviceState.isCurrentlyOffline = true
  showToast(`📴 Mất kết nối lúc ${timeNow()}. GPS vẫn hoạt động offline.`, 'warning')
  deviceState.offlineGpsPointCount = 0
  if (isSecurityGuard() && sharing.timer) setPace(AWAY)
  redraw()
}

export function handleOnlineEvent() {
  if (!deviceState.isCurrentlyOffline) return
  deviceState.isCurrentlyOffline = false
  const points = deviceState.offlineGpsPointCount
  const kept = points ? `Ghi nhận ${points} điểm GPS offline. Đang đồng bộ...` : 'Đang đồng bộ dữ liệu...'
  showToast(`🌐 Đã kết nối lại! ${kept}`, 'success')
  deviceState.offlineGpsPointCount = 0
  const guard = isSecurityGuard()
  if (guard && sharing.timer) setPace(GPS_SETTINGS.securityGpsInterval)
  const uid = me.id
  if (guard && uid && !sharing.nativeGuardMode) {
    const time = rightNow()
    updateLive(uid, { gpsStatus: 'active', backOnlineAt: time, updatedAt: time }).catch((error) =>
      console.warn('Failed to notify back online:', error),
    )
  }
  redraw()
}

function online() {
  handleOnlineEvent()
  for (const { send } of queues)
    Promise.resolve()
      .then(send)
      .catch((error) => console.warn('[queue]', error))
}

export function handleAppGoingToBackground() {
  if (deviceState.isAppInBackground) return
  Object.assign(deviceState, { isAppInBackground: true, appStatus: 'background' })
  void updateAppStatus('background')
  if (!sharing.noSleepEnabled || !isSecurityGuard()) return
  sharing.share?.()
  setPace(AWAY)
}

export function handleAppComingToForeground() {
  if (!deviceState.isAppInBackground) return
  Object.assign(deviceState, { isAppInBackground: false, appStatus: 'active', lastGpsUpdateTime: Date.now() })
  void updateAppStatus('active')
  if (!isSecurityGuard()) return
  const shares = !!sharing.timer
  if (shares) sharing.share?.()
  changed('guardAwake')
  if (shares) setPace(GPS_SETTINGS.securityGpsInterval)
}

/** Says in the guard's live records whether the page is in front. */
export async function updateAppStatus(status: 'active' | 'background') {
  const uid = me.id
  if (sharing.nativeGuardMode || !uid || !isSecurityGuard()) return
  const time = rightNow()
  const fields = {
    appStatus: status,
    isAppInBackground: status === 'background',
    lastActiveAt: status === 'active' ? time : null,
  }
  try {
    await updateLive(uid, { ...fields, appStatusUpdatedAt: time })
    await updateDoc.later(doc(db, GUARD_STATUS, uid), { ...fields, appStatusUpdatedAt: serverTimestamp() })
  } catch (error) {
    console.warn('Failed to update app status:', error)
  }
}

// ---- the browser's own signs, and those of the Android application

let startedOffline = false
/** The page runs by the device's copy of the person. */
export function showOfflineIndicator() {
  if (startedOffline) return
  startedOffline = true
  addToHeader(0, () =>
    navigator.onLine ? null : html`<span id="offlineIndicator" class="badge text-bg-warning">📵 Offline</span>`,
  )
  redraw()
}

/** Once, when the device's own store is open. */
export function watchNetwork() {
  addEventListener('online', online)
  addEventListener('offline', handleOfflineEvent)
  const shown = () => (document.hidden ? handleAppGoingToBackground() : handleAppComingToForeground())
  document.addEventListener('visibilitychange', shown)
  addEventListener('pagehide', handleAppGoingToBackground)
  addEventListener('pageshow', shown)
  addEventListener('focus', shown) // another window in front leaves the page visible, and awake
  modules.Capacitor?.Plugins?.App?.addListener?.('appStateChange', ({ isActive }) =>
    isActive ? handleAppComingToForeground() : handleAppGoingToBackground(),
  )
}

declare module '#utils/news' {
  interface News {
    /** A guard looks at the page again: the Android application may have recorded while the screen was off. */
    guardAwake: void
  }
}
declare module '#utils/modules' {
  interface Modules {
    /** The Android application's frame. */
    Capacitor: {
      Plugins?: {
        App?: { addListener?: (event: 'appStateChange', take: (state: { isActive: boolean }) => void) => void }
      }
    }
  }
}
