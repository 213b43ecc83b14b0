// What the last sign of life of a guard's telephone says: on duty, off duty, lost, and why.
import type { LiveGuard } from '#records/guards'
import { timeOf } from '#utils/dates'
import { rightNow } from '#utils/server/server-clock'

/** So long may a telephone be silent, in ms. */
const GUARD_LOST_MS = 300_000

export type GuardState = 'offduty' | 'lost' | 'gps_off' | 'no_permission' | 'mock' | 'searching' | 'online'

export interface GuardSignal {
  native: true
  state: GuardState
  icon: string
  label: string
  color: string
  detail: string
  /**
   * True for off duty as well as lost; offDuty tells the two apart.
   */
  offline: boolean
  battery: number | null
  charging: boolean
  /** Milliseconds; 0 for never. */
  lastHeartbeatAt: number
  /**
   * Set for gps_off and no_permission, otherwise absent.
   */
  denied?: true
  offDuty?: true
  /** Null: it never reported. */
  lostMinutes?: number | null
}

const RED = '#dc2626'
const GREY = '#94a3b8'
const AMBER = '#d97706'
const GREEN = '#16a34a'

/** "1 giờ 15 phút"; nothing for none. */
export function durationText(minutes: number | null) {
  if (minutes === null) return ''
  // 59 gives "59 phút", 75 gives "1 giờ 15 phút", and 120 gives "2 giờ 0 phút".
  return minutes < 60 ? `${minutes} phút` : `${Math.floor(minutes / 60)} giờ ${minutes % 60} phút`
}

const timeText = (at: number | undefined) => (at ? timeOf(at) : '')

/**
 * A level that is not a number counts as unknown, so it is neither shown nor used to explain a
 * silence.
 */
const levelOf = ({ battery }: LiveGuard) => (typeof battery === 'number' ? battery : null)

/**
 * The order decides. A reported shutdown beats everything, a level of 5% or less beats an expired
 * login, and that beats the weaker guess at 15% or less.
 */
function guessLostReason(record: LiveGuard) {
  const battery = levelOf(record)
  // An unknown level or a charging telephone never counts as empty.
  const empties = (most: number) => battery !== null && battery <= most && !record.charging
  if (record.trackingState === 'shutdown') return 'Điện thoại bị tắt nguồn'
  if (empties(5)) return `Hết pin (lần cuối ${battery}%)`
  if (record.authOk === false) return 'Phiên đăng nhập hết hạn — bảo vệ cần mở app đăng nhập lại'
  if (empties(15)) return `Có thể hết pin (lần cuối ${battery}%)`
  return 'Mất sóng, tắt mạng, hoặc app bị hệ điều hành đóng'
}

/** Null for guards who share from a browser: they send no signs of life. */
export function describeGuardSignal(record: LiveGuard | null | undefined, now = rightNow()): GuardSignal | null {
  if (record?.source !== 'native') return null
  // A missing or unreadable time becomes 0, which stands for never from here on.
  const lastHeartbeatAt = Number(record.lastHeartbeatAt) || 0
  // Whole minutes, rounded down. The telephone's clock may run ahead: 90 s would give -2, so the
  // result is held at 0.
  const silent = lastHeartbeatAt ? Math.max(0, Math.floor((now - lastHeartbeatAt) / 60_000)) : null
  const battery = levelOf(record)
  const charging = !!record.charging
  const power = battery === null ? '' : ` · Pin ${battery}%${charging ? ' (đang sạc)' : ''}`
  // Fills in the fields that all states share. The extras are spread last and therefore win over
  // them.
  const signal = (
    state: GuardState,
    icon: string,
    label: string,
    color: string,
    detail: string,
    more: Partial<GuardSignal> = {},
  ): GuardSignal => {
    const offline = state === 'offduty' || state === 'lost'
    return { native: true, state, icon, label, color, detail, offline, battery, charging, lastHeartbeatAt, ...more }
  }

  const { trackingState, offDutyAt, gpsIssue, gpsOffWhy, fixAgeSec } = record
  // Asked before the silence, because a telephone may well go quiet after the shift: two hours
  // without a heartbeat are then no lost signal.
  if (trackingState === 'offduty')
    return signal('offduty', '⚪', 'Hết ca', GREY, offDutyAt ? `kết thúc lúc ${timeText(offDutyAt)}` : '', {
      offDuty: true,
    })
  // Exactly 300,000 ms still passes; a telephone that never reported does not. All states below
  // can therefore count on a recent heartbeat.
  if (!lastHeartbeatAt || now - lastHeartbeatAt > GUARD_LOST_MS)
    return signal(
      'lost',
      '🔴',
      `Mất tín hiệu ${durationText(silent)}`,
      RED,
      String(record.lostReason || guessLostReason(record)), // telephones write what they like
      {
        lostMinutes: silent,
      },
    )
  // Comes before the mock check, so a record with both reads as GPS off. A given reason takes the
  // place of the battery text.
  if (gpsIssue === 'off')
    return signal(
      'gps_off',
      '🚫',
      'GPS bị tắt',
      RED,
      gpsOffWhy ? `${gpsOffWhy} · máy vẫn có mạng` : `máy vẫn kết nối${power}`,
      { denied: true },
    )
  if (gpsIssue === 'permission')
    return signal('no_permission', '🚫', 'Mất quyền vị trí', RED, `máy vẫn kết nối${power}`, { denied: true })
  if (record.mock) return signal('mock', '⚠️', 'Nghi dùng GPS giả lập', RED, `vị trí có thể không thật${power}`)
  if (gpsIssue === 'searching') {
    // An age of 90 s reads as 1 minute; a missing age or 0 leaves the phrase out.
    const age = fixAgeSec ? ` · vị trí cuối ${durationText(Math.floor(fixAgeSec / 60))} trước` : ''
    return signal('searching', '🟡', 'Đang tìm GPS', AMBER, `máy vẫn kết nối${age}${power}`)
  }
  const since = silent ? `cập nhật ${silent} phút trước` : 'vừa cập nhật'
  // Only an explicit false warns; a telephone that does not report this setting gets no remark.
  const limited = record.batteryOptOk === false ? ' · ⚠ app bị giới hạn pin (dễ bị đóng)' : ''
  return signal('online', '🟢', record.moving ? 'Đang tuần tra' : 'Đang trực', GREEN, `${since}${power}${limited}`)
}
