// What the Android application calls on the page: results of its questions for permissions, positions, and location
// switched on or off. Its messages are written without diacritics, as it shows them.
import { html, render } from 'lit-html'
import { showToast } from '#components/toast'
import { GPS_SETTINGS } from '#diemdanh/constants'
import type { NativePoint } from '#diemdanh/native'
import { offlineDB } from '#diemdanh/offline/store'
import { here, isSecurityGuard, myRecord, type Place } from '#diemdanh/page'
import { metresApart } from '#diemdanh/place/core/lots'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { changed, onChanged } from '#utils/news'
import { rightNow } from '#utils/server/server-clock'
import { oneAtATime } from '#utils/offline/upload-queue'
import { clearDenial, markDenied, saveGpsDenialStatus, showGpsDenialPopup } from './denial'
import { logGpsEvent } from './events'
import {
  NO_UNIT,
  pointOf,
  saveGpsToOfflineQueue,
  saveSecurityGpsLocation,
  sendRtdbHeartbeat,
  startSecurityGpsSharing,
  syncGpsQueue,
} from './sharing'
import { guard, showShiftCard } from './state'

const ALWAYS = 'Vui long vao Cai dat dien thoai > Ung dung > Dorvan Hien truong > Quyen > Vi tri > Cho phep moi luc'
const PAUSE_MS = 5000

function onNativePermissionResult(result: string) {
  if (result === 'background_location_granted') {
    showToast('✅ GPS nen da duoc cap quyen - Hoat dong khi tat man hinh', 'success')
    if (isSecurityGuard() && modules.NativeGps?.isNativeApp()) void initNativeSecurityGps()
  } else if (result === 'background_location_denied') {
    showToast(
      '⚠️ Chua cap quyen GPS nen! GPS se KHONG hoat dong khi tat man hinh. Vui long vao Cai dat > Ung dung > Dorvan Hien truong > Quyen > Vi tri > Cho phep moi luc',
      'warning',
    )
    void logGpsEvent('bg_permission_denied', 'Quyen GPS nen bi tu choi')
  } else if (result === 'foreground_location_denied')
    showToast('⚠️ GPS bi tu choi! Vui long cap quyen vi tri cho ung dung', 'error')
}

function onBackgroundLocationStatus(granted: boolean) {
  let banner = document.getElementById('bgLocationWarning')
  if (granted || !isSecurityGuard()) return banner?.remove()
  if (banner) return
  banner = document.createElement('div')
  banner.id = 'bgLocationWarning'
  banner.style.cssText =
    'position:fixed;top:50px;left:8px;right:8px;z-index:1070;padding:.6rem;color:#000;font-weight:700;text-align:center;background:#ffb52e;border-radius:.5rem'
  document.body.append(banner)
  render(
    html`<button type="button" class="btn p-0 w-100" @click=${() => showToast(ALWAYS, 'info')}>
      <span
        >⚠️ GPS nen CHUA duoc cap quyen!<br /><small class="fw-normal"
          >Bam day hoac vao: Cai dat &gt; Ung dung &gt; Dorvan Hien truong &gt; Quyen &gt; Vi tri &gt;
          <b>Cho phep moi luc</b></small
        ></span
      >
    </button>`,
    banner,
  )
}

const nativeCard = () =>
  html`<div class="k-result">
    <span class="k-mark" aria-hidden="true">●</span>
    <span>
      📱 GPS Native: <b class="text-success">ĐANG CHẠY NỀN</b><br />
      ✅ GPS hoạt động kể cả khi tắt màn hình hoặc khóa điện thoại
    </span>
  </div>`

async function initNativeSecurityGps() {
  publish({ onNativeGpsUpdate, onNativeGpsError, onNativeGpsStatusChange })
  try {
    const user = myRecord()
    if (!user || !(await modules.NativeGps?.init(user.uid, user.name ?? ''))) throw new Error('not started')
    showToast('📱 GPS Native đã bật - Hoạt động kể cả khi tắt màn hình', 'success')
    showShiftCard(nativeCard)
  } catch (error) {
    console.warn('[NativeGps]', error)
    startSecurityGpsSharing()
  }
}

let lastGpsSaveTime = 0
async function onNativeGpsUpdate({ latitude, longitude, accuracy }: Place) {
  const place = { latitude, longitude, accuracy }
  here.position = place
  changed('guardPosition')
  if (Date.now() - lastGpsSaveTime < PAUSE_MS) return
  const last = guard.lastRecorded
  const moved = last ? metresApart(last, place) : Infinity
  if (moved < GPS_SETTINGS.minMovementDistance) return void sendRtdbHeartbeat()
  guard.lastRecorded = place
  lastGpsSaveTime = Date.now()
  clearDenial('✅ GPS đã được bật!')
  await saveSecurityGpsLocation()
}

function onNativeGpsError(code: string) {
  if (code === 'permission_denied') markDenied()
}

export function onNativeGpsStatusChange(gpsEnabled: boolean) {
  if (gpsEnabled) {
    if (clearDenial('GPS da duoc bat lai!')) startSecurityGpsSharing()
  } else if (isSecurityGuard()) {
    guard.securityGpsDenied = true
    void saveGpsDenialStatus()
    showGpsDenialPopup()
    void logGpsEvent('gps_off', 'GPS tat tu cai dat he thong')
  }
}

/** The same point gets the same id, so a take-over that broke off stores nothing twice. */
const idOf = ({ employeeId, timestamp }: NativePoint) => `${employeeId || me.id}-${timestamp}`.replace(/[^\w-]/g, '_')

/** What to add to the times of these points, in ms: by the telephone's own clock they may be a year wrong, by satellites not. */
function offsetOf(points: readonly NativePoint[]) {
  const [now, ownNow] = [rightNow(), Date.now()]
  const newest = Math.max(...points.map(({ timestamp }) => timestamp))
  return (now > ownNow ? newest <= ownNow : newest > now) ? now - ownNow : 0
}

/** Takes over what the application recorded while the page was away. */
const syncNativeStoredGpsPoints = () =>
  oneAtATime('native points', async () => {
    const { NativeGps } = modules
    if (!NativeGps?.getStoredPoints || !offlineDB) return
    try {
      const stored = await NativeGps.getStoredPoints()
      if (!stored?.count) return
      const { count, points } = stored
      const offset = offsetOf(points)
      showToast(`📍 Đồng bộ ${count} điểm GPS lưu khi tắt màn hình...`, 'info')
      for (const point of points) {
        const { latitude, longitude, accuracy, employeeId, employeeName, timestamp } = point
        const own = pointOf({ latitude, longitude, accuracy }, new Date(timestamp + offset))
        const isColleague = !!employeeId && employeeId !== own.employeeId
        const taken = {
          ...own,
          ...(isColleague && { employeeId, employeeName, ...NO_UNIT }), // his unit is known when he signs in here
          device: 'native-service',
          syncedFromNativeService: true as const,
        }
        await saveGpsToOfflineQueue(taken, idOf(point))
      }
      await NativeGps.clearStoredPoints()
      if (navigator.onLine) void syncGpsQueue()
      showToast(`✅ Đã đồng bộ ${points.length} điểm GPS từ native`, 'success')
    } catch (error) {
      console.warn('[NativeGps]', error)
    }
  })

onChanged('guardAwake', syncNativeStoredGpsPoints)
publish({ onNativePermissionResult, onBackgroundLocationStatus, initNativeSecurityGps, syncNativeStoredGpsPoints })
