// What the board says of a guard and his telephone: how urgent, which application, why.
import { durationText } from '#diemdanh/signal/core/signal'
import type { Tracked } from '#diemdanh/watch/core/entries'
import type { DeviceReport } from '#records/guards'
import { instantOf, showDay, timeOf } from '#utils/dates'
import { showNumber } from '#utils/numbers'

/** Rank in the list, colour, ground. */
export const SEV = {
  lost: [0, '#dc2626', '#fee2e2'],
  gps_off: [1, '#dc2626', '#fee2e2'],
  no_permission: [1, '#dc2626', '#fee2e2'],
  mock: [1, '#c2410c', '#ffedd5'],
  battery: [2, '#d97706', '#fef3c7'],
  searching: [3, '#d97706', '#fef3c7'],
  online: [4, '#16a34a', '#dcfce7'],
  offduty: [5, '#94a3b8', '#f1f5f9'],
  legacy: [6, '#64748b', '#f1f5f9'],
} as const
export type SignalKind = keyof typeof SEV

/** Percent from which a telephone that is not charging calls for a charger. */
const LOW_BATTERY = 15

export function signalKind({ guardSignal }: Pick<Tracked, 'guardSignal'>): SignalKind {
  if (!guardSignal) return 'legacy'
  const { state, battery, charging } = guardSignal
  // Only an online signal gives way to the battery warning, so a telephone with its GPS off at 7%
  // stays gps_off. 15 still warns, 16 does not. The null test keeps an unknown charge from being
  // compared as if it were 0.
  if (state === 'online' && battery !== null && battery <= LOW_BATTERY && !charging) return 'battery'
  // A state without a row in SEV is shown as online, so the result can be used as a key of SEV.
  return state in SEV ? state : 'online'
}

/** "2.4.10" is 20410; 0 for what is no version. */
export function verCode(version: unknown) {
  // The pattern is tied to the start only: '2.4.10-beta' passes, while '2.4' finds no match and
  // leaves the parts undefined.
  const [, major, minor, patch] = /^(\d+)\.(\d+)\.(\d+)/.exec(String(version ?? '')) ?? []
  // 2 * 10000 + 4 * 100 + 10 = 20410. The order holds while minor and patch stay below 100:
  // 2.4.100 would equal 2.5.0.
  return major ? Number(major) * 10_000 + Number(minor) * 100 + Number(patch) : 0
}

export interface LatestApp {
  v: string
  code: number
}
export interface AppInfo {
  k: 'new' | 'outdated' | 'old' | 'none'
  label: string
  v: string
  device: string
  /** Last seen, in ms. */
  at: number
  text: string
}

/**
 * A time that gives no instant becomes 0, which clockTime and dayText turn into an empty text.
 */
const ms = (time: unknown) => instantOf(time as number)?.getTime() ?? 0

export function appInfo(
  { gpsStatusData }: Pick<Tracked, 'gpsStatusData'>,
  record: DeviceReport | undefined,
  latest: LatestApp | null,
): AppInfo {
  const status = gpsStatusData ?? {}
  const own = { v: status.appVersion, device: status.device, at: status.lastHeartbeatAt || status.updatedAt }
  // The device's report is taken whole if it names a version, otherwise the heartbeat's data; the
  // two are not mixed. The heartbeat brings no code, so verCode works it out from the text.
  const { v = '', device = '', at, code = 0 }: DeviceReport = record?.v ? record : own
  if (v) {
    const of = { v, device, at: ms(at) }
    // Without a known release nothing is outdated. A version that cannot be read has code 0 and
    // falls below a release such as 20410.
    return latest && (code || verCode(v)) < latest.code
      ? { ...of, k: 'outdated', label: `App ${v} · cần cập nhật`, text: `Cần cập nhật lên ${latest.v}` }
      : { ...of, k: 'new', label: `App ${v}`, text: 'Đã cài app mới' }
  }
  const none = { v: '', device: '' }
  // No version is known here, but a status or a position shows that some application has reported:
  // that is the old one.
  return status.appStatus || status.latitude
    ? {
        ...none,
        k: 'old',
        label: 'App cũ',
        at: ms(status.updatedAt ?? status.lastGpsUpdateAt),
        text: 'Đang dùng app cũ — gỡ app cũ, cài Dorvan Hiện trường',
      }
    : { ...none, k: 'none', label: 'Chưa cài app', at: 0, text: 'Chưa cài Dorvan Hiện trường' }
}

/** What stands beside the name, and why it is so. */
export function signalWords({ guardSignal, isOffline }: Pick<Tracked, 'guardSignal' | 'isOffline'>, kind: SignalKind) {
  if (kind === 'legacy' || !guardSignal)
    return isOffline
      ? {
          label: 'Chưa vào ca',
          reason: 'Chưa có tín hiệu từ app ca trực mới — chưa cài bản mới hoặc chưa bắt đầu ca.',
        }
      : {
          label: 'App cũ',
          reason: 'Đang dùng bản web/app cũ — vị trí KHÔNG ghi khi tắt màn hình. Nhắc cài app hiện trường mới.',
        }
  const { label, detail, battery } = guardSignal
  if (kind === 'battery')
    return { label: `Pin ${battery}%`, reason: 'Nhắc bảo vệ cắm sạc để định vị không bị gián đoạn.' }
  // The charge is cut out of the reason: 'máy vẫn kết nối · Pin 7% (đang sạc)' becomes 'máy vẫn
  // kết nối'.
  return { label, reason: kind === 'online' ? '' : detail.replace(/ · Pin \d+%(?: \(đang sạc\))?/, '') }
}

/**
 * Begun minutes are dropped, so 119000 ms counts as 1, and a time below zero counts as 0.
 */
export const fmtDur = (time: number) => durationText(Math.max(0, Math.floor(time / 60_000)))
export const clockTime = (time: number) => (time ? timeOf(time) : '')
export const dayText = (time: number) => (time ? showDay(time) : '')
export const distanceText = (metres: number) =>
  metres >= 1000 ? `${showNumber(metres / 1000, 1)} km` : `${Math.round(metres)} m`
