// A guard's position, shared for the whole shift: by the Android application's own service, or from this page. A point
// goes into the device's queue first, and reaches the history once, however it gets there.
import { html } from 'lit-html'
import { showToast } from '#components/toast'
import { GPS_SETTINGS } from '#diemdanh/constants'
import { isRefused } from '#diemdanh/checkin/evidence'
import { setPace, sharing, deviceState, stopPace, updateLive, whenOnline } from '#diemdanh/network'
import { updateOfflineBadge } from '#diemdanh/offline/queue'
import { initOfflineDB, offlineDB, waiting, whenStored } from '#diemdanh/offline/store'
import { here, isSecurityGuard, myRecord, type Place, whenOpened } from '#diemdanh/page'
import { metresApart } from '#diemdanh/place/core/lots'
import { GUARD_POINTS, GUARD_STATUS, type GuardPoint, LIVE_GUARDS } from '#records/guards'
import { newCode } from '#utils/codes'
import { db, deleteField, doc, serverTimestamp, setDoc } from '#utils/db'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { changed, onChanged } from '#utils/news'
import { rightNow } from '#utils/server/server-clock'
import { enableNoSleep } from './awake'
import { rereadPositionChoice, napCamKet, trangThaiViTri, xacNhanViTri } from './commitment'
import { clearDenial, markDenied, startGpsEnforcement, stopGpsEnforcement } from './denial'
import { guard, identity, liveIdentity, showShiftCard } from './state'

const DENIED = 1 // of a position error
/** Metres that make a point without a network. */
const OFFLINE_MOVE = 2
const AGAIN_AFTER = 30_000
/** Who stands still makes a point after so long, in ms: the shift of a guard at his gate lasts until he leaves. */
const STANDING_MS = 15 * 60_000
/** What took longer to arrive, in ms, had no network: the server's time would be that of its return. */
const PROMPT_MS = 30_000

export type WaitingPoint = Omit<GuardPoint, 'timestamp'> & { timestamp: string; syncedFromNativeService?: true }
const queue = waiting<WaitingPoint>('gpsQueue')

const isNear = (place: Place, least: number) => !!guard.lastRecorded && metresApart(guard.lastRecorded, place) < least
const placeOf = ({ coords: { latitude, longitude, accuracy } }: GeolocationPosition): Place => ({
  latitude,
  longitude,
  accuracy,
})

// ---- records

export function pointOf(place: Place, at = new Date(rightNow())): WaitingPoint {
  const { uid, name, ...unit } = identity()
  return {
    employeeId: uid,
    employeeName: name,
    ...unit,
    isSecurity: true,
    ...place,
    timestamp: at.toISOString(),
    device: navigator.userAgent?.slice(0, 100) ?? '',
  }
}

/** Of a colleague who left points on a shared phone: they get his unit when he sends them. */
export const NO_UNIT = { departmentId: '', departmentName: '', positionId: '', positionName: '' }
function withUnit(point: WaitingPoint): WaitingPoint {
  const { uid: _uid, name: _name, ...unit } = identity()
  return point.departmentId || point.positionId ? point : { ...point, ...unit }
}

export async function saveGpsToOfflineQueue(point: WaitingPoint, documentId = newCode()) {
  await initOfflineDB().catch(() => {}) // the first position may come before the store is open
  if (!offlineDB) return console.warn('[gps] no store on this device')
  return queue.add({ ...point, documentId } as WaitingPoint)
}

/** Records the current position as a point. */
export async function saveSecurityGpsLocation() {
  if (sharing.nativeGuardMode || !here.position || !myRecord()) return
  await executeGpsWrite(pointOf(here.position))
}

export async function executeGpsWrite(point: WaitingPoint | undefined) {
  if (!point) return
  deviceState.lastGpsUpdateTime = Date.now()
  const documentId = newCode()
  const id = await saveGpsToOfflineQueue(point, documentId)
  deviceState.offlineGpsPointCount++
  // Nobody waits for the network: the next position may be there already.
  if (navigator.onLine) sendNow(point, documentId, id ?? undefined).catch(failed)
}

/** A refusal may mean that the guard has taken his agreement back, on another device. */
async function failed(error: unknown) {
  console.warn('[gps]', error)
  const { code = '' } = error as { code?: string }
  if (!guard.webViTriDongY || !/permission.denied/i.test(code)) return
  if ((await rereadPositionChoice(me.id)) !== 'agree') await decide()
}

/** What was recorded on this device after the guard's refusal goes. */
async function forgetRefused(uid: string) {
  const refusal = napCamKet(uid).boNho()
  if (refusal?.luaChon !== 'withdraw') return
  for (const point of await queue.all())
    if (point.employeeId === uid && point.timestamp > refusal.luc) await queue.remove(point)
}

/** Sends a point with the moment at which it was recorded. */
const sendKept = ({ syncedFromNativeService: _native, ...point }: WaitingPoint, documentId: string) =>
  setDoc.later(doc(db, GUARD_POINTS, documentId), {
    ...point,
    timestamp: new Date(point.timestamp),
    syncedFromOffline: true,
  })

async function sendNow(point: WaitingPoint, documentId: string, id: number | undefined) {
  const began = Date.now()
  const isLate = () => Date.now() - began > PROMPT_MS
  const taken = () => (id === undefined ? undefined : queue.remove({ id }))
  const { latitude, longitude, accuracy } = point
  const tree = await import('#utils/server/live')
  tree.followServerClock()
  const now = rightNow()
  const live = {
    ...liveIdentity(),
    latitude,
    longitude,
    accuracy,
    gpsStatus: 'active' as const,
    appStatus: deviceState.appStatus,
    isAppInBackground: deviceState.isAppInBackground,
    lastGpsUpdateAt: now,
    updatedAt: now,
    isSecurity: true,
  }
  await tree.set(tree.ref(tree.liveDatabase, `${LIVE_GUARDS}/${point.employeeId}`), live)
  if (isLate()) return id === undefined ? sendKept(point, documentId) : syncGpsQueue()
  const status = { ...live, ...noService(), updatedAt: serverTimestamp() }
  await Promise.all([
    setDoc
      .later(doc(db, GUARD_POINTS, documentId), { ...point, timestamp: serverTimestamp() })
      // The queue may have sent it before, and forgotten it: now the server's time lies over its own.
      .then(() => (isLate() ? sendKept(point, documentId) : undefined))
      .then(taken),
    setDoc.later(doc(db, GUARD_STATUS, point.employeeId), status, { merge: true }),
  ])
}

/** Keeps the live node of a guard who stands still fresh. */
export async function sendRtdbHeartbeat() {
  const uid = me.id
  if (sharing.nativeGuardMode || !uid || !here.position || !navigator.onLine) return
  const isAppInBackground = document.visibilityState !== 'visible'
  const now = rightNow()
  await updateLive(uid, {
    ...here.position,
    gpsStatus: 'active',
    appStatus: isAppInBackground ? 'background' : 'foreground',
    isAppInBackground,
    lastGpsUpdateAt: now,
    updatedAt: now,
  }).catch(() => {})
}

/** What the Android application's service left in the copy of the live record from an earlier shift. */
const noService = () =>
  Object.fromEntries(
    ['source', 'trackingState', 'offDutyAt', 'lostReason', 'lastHeartbeatAt', 'shiftStartedAt', 'shiftDistanceM'].map(
      (field) => [field, deleteField()],
    ),
  )

/** Refused since the page opened: tried again, but no longer announced. */
const refused = new Set<string>()
/**
 * The server takes no points while the live record tells of the end of an earlier shift, maybe on another telephone: whoever
 * began without a network says only with his next position that he is on duty again.
 */
let waitsForDuty = false
onChanged('guardPosition', () => {
  if (!waitsForDuty || !navigator.onLine) return
  waitsForDuty = false
  setTimeout(syncGpsQueue, AGAIN_AFTER)
})

export async function syncGpsQueue() {
  if (!offlineDB || !navigator.onLine) return
  const agreement = napCamKet(me.id).boNho()
  /** Where he had not agreed yet, the server never takes the point: nor does the phone keep it. */
  const isTooEarly = ({ timestamp }: WaitingPoint) =>
    isSecurityGuard() && agreement?.luaChon === 'agree' && timestamp < agreement.luc
  let forgotten = 0
  const { sent: gone } = await queue.send(
    ({ id: _id, documentId, ...point }) =>
      sendKept(withUnit(point), documentId).catch((error: unknown) => {
        if (isRefused(error) && !refused.has(documentId)) {
          refused.add(documentId)
          waitsForDuty = true
          guard.lastRecorded = null // a whole live record follows, also of who stands still
        }
        if (!isRefused(error) || !isTooEarly(point)) throw error
        forgotten++
      }),
    {
      atOnce: 20,
      only: ({ employeeId }) => employeeId === me.id, // a colleague's wait until he signs in here
      starts(_count, points) {
        const count = points.filter(({ documentId }) => !refused.has(documentId)).length
        if (count) showToast(`📍 Đang đồng bộ ${count} vị trí GPS...`, 'info')
      },
    },
  )
  const sent = gone - forgotten
  void updateOfflineBadge()
  if (!sent) return
  showToast(`📍 Đã đồng bộ ${sent} vị trí GPS`, 'success')
  const uid = me.id
  // Who watches reads the way anew.
  if (uid) await updateLive(uid, { offlineSyncAt: rightNow() }).catch((error) => console.warn('[gps]', error))
}

// ---- sharing from this page

let watch: number | undefined
const options = () => ({
  enableHighAccuracy: true,
  timeout: GPS_SETTINGS.gpsTimeout,
  maximumAge: GPS_SETTINGS.gpsMaximumAge,
})

/** Of the last point, in ms. */
let recordedAt = 0

/** A new position: a point when the guard has moved, else a sign of life. */
function take(place: Place, least: number) {
  here.position = place
  const back = clearDenial('✅ GPS đã được bật! Bạn có thể điểm danh.')
  const isRecent = Math.abs(Date.now() - recordedAt) < STANDING_MS
  if (!back && isRecent && isNear(place, least)) return void sendRtdbHeartbeat()
  guard.lastRecorded = place
  recordedAt = Date.now()
  changed('guardPosition')
  saveSecurityGpsLocation().catch((error) => console.warn('[gps]', error))
}

export function startSecurityGpsSharing() {
  if (sharing.nativeGuardMode || !guard.webViTriDongY) return
  stopSecurityGpsSharing()
  const { geolocation } = navigator
  sharing.share = getCurrentPositionAndShare
  watch = geolocation.watchPosition(
    (position) => take(placeOf(position), navigator.onLine ? GPS_SETTINGS.minMovementDistance : OFFLINE_MOVE),
    ({ code, message }) => (code === DENIED ? markDenied() : console.warn('[gps]', message)),
    options(),
  )
  setPace(GPS_SETTINGS.securityGpsInterval)
}
guard.restart = startSecurityGpsSharing

export function stopSecurityGpsSharing() {
  if (watch !== undefined) navigator.geolocation.clearWatch(watch)
  watch = undefined
  sharing.share = undefined
  stopPace()
}

let again: ReturnType<typeof setTimeout> | undefined
export function getCurrentPositionAndShare() {
  if (sharing.nativeGuardMode || !guard.webViTriDongY || !navigator.geolocation) return
  navigator.geolocation.getCurrentPosition(
    (position) => {
      if (guard.securityGpsDenied) startSecurityGpsSharing() // the refusal ended the browser's watch
      take(placeOf(position), GPS_SETTINGS.minMovementDistance)
    },
    ({ code, message }) => {
      if (code !== DENIED) return console.warn('[gps]', message)
      markDenied()
      clearTimeout(again) // one retry waits at most
      again = setTimeout(getCurrentPositionAndShare, AGAIN_AFTER)
    },
    options(),
  )
}

// ---- the start

const REFUSED =
  'Bạn đã chọn KHÔNG ĐỒNG Ý ghi vị trí — ứng dụng KHÔNG thu vị trí. Báo Đội trưởng để được bố trí công việc khác. Đổi lựa chọn: menu tài khoản › Dữ liệu cá nhân.'
const UNDECIDED =
  'Bạn chưa xác nhận lựa chọn ghi vị trí theo Quy định — chưa bắt đầu ca được. Mở lại trang để đọc thông báo và xác nhận.'

const webCard = () =>
  guard.securityGpsDenied
    ? html`<div class="alert alert-danger mb-0" role="status">
        <b>GPS đang bị tắt hoặc bị từ chối</b><br />
        Chưa ghi được vị trí. Bật định vị và cho phép trang này dùng vị trí để tiếp tục ca trực.
      </div>`
    : html`<div class="k-result">
        <span class="k-mark" aria-hidden="true">🔋</span>
        <span>
          <b>GPS Liên Tục: LUÔN BẬT</b><br />
          Ghi vị trí trong ca theo đồng ý của bạn — đổi lựa chọn tại menu tài khoản › Dữ liệu cá nhân.
        </span>
      </div>`

let checklist: Promise<{ start: () => Promise<boolean> }> | undefined

let starting: Promise<unknown> | undefined
/** At the page's start, and whenever the GPS tab opens: whoever put the question off is asked again. */
export const initSecurityGuardGps = () => (starting ??= decide().finally(() => (starting = undefined)))

async function decide() {
  if (!isSecurityGuard()) return
  if (modules.NativeGps?.isNativeApp()) {
    sharing.nativeGuardMode = true
    stopSecurityGpsSharing()
    stopGpsEnforcement()
    checklist ??= import('./checklist').then(({ createGuardNative }) =>
      createGuardNative({
        showToast,
        getUser: myRecord,
        onLocation(place) {
          here.position = place
          changed('guardPosition')
        },
      }),
    )
    await (await checklist).start()
    return
  }
  const uid = me.id
  const choice = (await trangThaiViTri(uid).catch(() => null)) ?? (await xacNhanViTri(uid))
  guard.webViTriDongY = choice === 'agree'
  if (!guard.webViTriDongY) {
    stopSecurityGpsSharing()
    stopGpsEnforcement()
    showShiftCard(undefined)
    await forgetRefused(uid).catch((error) => console.warn('[gps]', error))
    return showToast(choice === 'withdraw' ? REFUSED : UNDECIDED, 'info')
  }
  if (!navigator.geolocation) return showToast('Thiết bị không hỗ trợ GPS', 'error')
  showShiftCard(webCard)
  showToast('🔒 Bảo vệ: GPS liên tục BẮT BUỘC - không thể tắt', 'warning')
  startSecurityGpsSharing()
  startGpsEnforcement()
  if (!sharing.noSleepEnabled) await enableNoSleep()
}

onChanged('positionAgreement', decide) // it ends with the agreement, and begins with it
whenOpened(['gpsTracking'], initSecurityGuardGps)
whenOnline(20, syncGpsQueue)
/** What an earlier page left behind: no network returns when the page opens with one. */
whenStored(() => setTimeout(syncGpsQueue, 6000))
publish({ initSecurityGuardGps, startSecurityGpsSharing, stopSecurityGpsSharing, getCurrentPositionAndShare })
publish({ saveSecurityGpsLocation, executeGpsWrite, sendRtdbHeartbeat, saveGpsToOfflineQueue, syncGpsQueue })

declare module '#utils/news' {
  interface News {
    /** A guard's position that this device shares. */
    guardPosition: void
  }
}
