// What a telephone must have before a shift, and how the shift card reads the service's state.
import type { DeviceStatus, ShiftStatus } from '#diemdanh/native'
import { timeOf } from '#utils/dates'

/**
 * `act` in the checklist has one action for each key, so a new key needs one there too.
 */
export type ItemKey = 'gps' | 'fine' | 'bg' | 'battery' | 'notif' | 'autostart'
export interface Item {
  key: ItemKey
  ok: boolean
  title: string
  hint: string
  btn: string
  /** Must be done first. */
  needs?: ItemKey
}

const brands: Record<string, string> = {
  xiaomi: 'Xiaomi',
  oppo: 'OPPO',
  vivo: 'vivo',
  huawei: 'Huawei',
  samsung: 'Samsung',
}
/**
 * "XIAOMI" gives "Xiaomi"; an unlisted maker appears as the telephone reports it, and a missing or
 * empty one becomes "này".
 */
function brandName({ manufacturer = '' }: DeviceStatus) {
  return brands[manufacturer.toLowerCase()] ?? (manufacturer || 'này')
}
/**
 * Each text begins with a space because it is appended to the general hint.
 */
const batteryAdvice: Record<string, string> = {
  xiaomi: ' Máy Xiaomi: Thông tin ứng dụng → Trình tiết kiệm pin → "Không hạn chế".',
  oppo: ' Máy OPPO: Thông tin ứng dụng → Sử dụng pin → "Cho phép hoạt động trong nền".',
  vivo: ' Máy vivo: Pin → Tiêu thụ điện năng nền cao → bật cho ứng dụng.',
  samsung: ' Máy Samsung: Pin → Giới hạn sử dụng nền → "Ứng dụng không bao giờ tự động ngủ".',
}
/**
 * A maker without advice, Huawei among them, adds nothing to the hint.
 */
const pinTheoHang = ({ manufacturer = '' }: DeviceStatus) => batteryAdvice[manufacturer.toLowerCase()] ?? ''

/**
 * The order here is the order on the screen, and one item that is not ok holds back the shift. A
 * field the telephone does not report counts as not done, except `backgroundRestricted`, whose
 * absence means no restriction.
 */
export function buildItems(device: DeviceStatus): Item[] {
  const { batteryUnrestricted, backgroundRestricted } = device
  const items: Item[] = [
    {
      key: 'gps',
      ok: !!device.locationEnabled,
      title: 'Bật định vị (GPS)',
      hint: 'Kéo thanh thông báo xuống và bật Vị trí.',
      btn: 'Bật',
    },
    {
      key: 'fine',
      ok: !!device.fineLocation,
      title: 'Cho phép truy cập vị trí',
      hint: device.coarseOnly
        ? 'Đang để vị trí gần đúng — bật "Vị trí chính xác".'
        : 'Chọn "Khi dùng ứng dụng" và bật "Vị trí chính xác".',
      btn: 'Cấp quyền',
    },
    {
      key: 'bg',
      ok: !!device.backgroundLocation,
      title: 'Vị trí: Cho phép mọi lúc',
      hint: 'Trong trang mở ra, chọn "Cho phép mọi lúc". Thiếu mục này thì tắt màn hình là mất vị trí.',
      btn: 'Mở',
      needs: 'fine',
    },
    {
      key: 'battery',
      ok: !!batteryUnrestricted && !backgroundRestricted,
      title: 'Pin: Không hạn chế',
      hint:
        (batteryUnrestricted && backgroundRestricted
          ? 'App đang bị "Hạn chế chạy nền". Vào Pin → chọn "Không hạn chế".'
          : 'Chọn "Cho phép" để app không bị tắt khi tắt màn hình.') + pinTheoHang(device),
      btn: 'Mở',
    },
    {
      key: 'notif',
      ok: !!device.notifications,
      title: 'Cho phép thông báo',
      hint: 'Để nhận cảnh báo khi GPS bị tắt, pin yếu.',
      btn: 'Cho phép',
    },
  ]
  // Other telephones get no such row, so the checklist counts five items there and six here.
  if (device.needsAutostart)
    items.push({
      key: 'autostart',
      ok: !!device.autostartConfirmed,
      title: `Tự khởi động (máy ${brandName(device)})`,
      hint: 'Bật "Tự khởi động" cho Dorvan Hiện trường, quay lại rồi bấm "Đã bật".',
      btn: 'Mở cài đặt',
    })
  return items
}

// ---- the shift card

export const clockText = (at: number | undefined) => (at ? timeOf(at) : '')

/** "45 phút", "1 giờ 05". */
export function onDuty(since: number, now: number) {
  // Whole minutes, rounded down; a start that lies ahead, after a change of the clock, counts as
  // 0.
  const minutes = Math.max(0, Math.floor((now - since) / 60_000))
  return minutes < 60 ? `${minutes} phút` : `${Math.floor(minutes / 60)} giờ ${String(minutes % 60).padStart(2, '0')}`
}
/**
 * 1534 becomes "1,5 km" with a decimal comma. Below 1000 the number is printed as given, without
 * rounding.
 */
export const wayText = (metres: number) =>
  metres < 1000 ? `${metres} m` : `${(metres / 1000).toFixed(1).replace('.', ',')} km`

/**
 * Two minutes. An older fix is no longer shown as the guard's position.
 */
const MAX_AGE_MS = 120_000

/** The state line, and whether something is wrong. */
export function stateLine(status: ShiftStatus, now: number): { text: string; bad: boolean } {
  // A missing `lastFixAt` becomes 0, which is too old to pass for a fresh fix.
  const { shiftActive, running, permissionOk, gpsEnabled, lastFixAt = 0, accuracy = 0 } = status
  // The first match wins, so a stopped service hides a lost permission until it runs again.
  // Permission and GPS are compared with false, so an unreported field raises no alarm.
  const first: [string, boolean?] = !shiftActive
    ? ['Ca đã kết thúc', true]
    : !running
      ? ['Đang khởi động lại dịch vụ định vị…']
      : permissionOk === false
        ? ['Mất quyền vị trí — bấm "Kiểm tra máy"', true]
        : gpsEnabled === false
          ? ['GPS đang TẮT — bật lại định vị', true]
          : now - lastFixAt < MAX_AGE_MS
            ? [`Vị trí lúc ${clockText(lastFixAt)} · ±${Math.round(accuracy)} m`]
            : ['Đang tìm tín hiệu GPS…']
  const { authOk, lastUploadError, pendingPoints, lastUploadOkAt } = status
  // An upload error counts as lost network only while points are waiting; otherwise the last
  // successful upload is shown, or nothing if there was none.
  const second: [string, boolean?] =
    authOk === false
      ? ['Cần đăng nhập lại', true]
      : lastUploadError && pendingPoints
        ? [`Mất mạng · lưu tạm ${pendingPoints} điểm`]
        : [lastUploadOkAt ? `đã gửi ${clockText(lastUploadOkAt)}` : '']
  // An empty second part is dropped together with its separator. Either half can mark the whole
  // line as bad.
  return { text: [first[0], second[0]].filter(Boolean).join(' · '), bad: !!first[1] || !!second[1] }
}
