// What a computer's last report says about it now: online, patched, protected, and whether somebody must look after it.
import type { ItDevice } from '#records/it-assets'
import { instantOf, type StoredDate } from '#utils/dates'
import { rightNow } from '#utils/server/server-clock'
import { osSupport } from './hardware'
import { activationOf } from './verdict'

/** Agents report every 6 hours. */
const ONLINE_HOURS = 7
const LOST_DAYS = 30
const UNPATCHED_DAYS = 60
const CHANGE_DAYS = 7
const HOUR = 3_600_000

const hoursSince = (time: StoredDate) => {
  const instant = instantOf(time)
  return instant ? (rightNow() - instant.getTime()) / HOUR : Infinity
}

export const isOnline = ({ lastSeenAt }: ItDevice) => hoursSince(lastSeenAt) <= ONLINE_HOURS
/** Whole days without a report; none for a computer that never reported. */
export const offlineDays = ({ lastSeenAt }: ItDevice) => {
  const hours = hoursSince(lastSeenAt)
  return Number.isFinite(hours) ? Math.max(0, Math.floor(hours / 24)) : undefined
}
export const lostAsset = (device: ItDevice) => (offlineDays(device) ?? 0) >= LOST_DAYS
export const recentSwChange = ({ swChangedAt }: ItDevice) => hoursSince(swChangedAt) <= CHANGE_DAYS * 24

export const isEol = ({ summary }: ItDevice) => osSupport(summary).eol

export const patchAgeDays = ({ summary }: ItDevice) =>
  summary?.lastPatchTs ? Math.floor(hoursSince(summary.lastPatchTs) / 24) : undefined
/** Updates whose dates cannot be read say nothing. */
export function isUnpatched(device: ItDevice) {
  const days = patchAgeDays(device)
  return days === undefined ? device.summary?.patchCount === 0 : days > UNPATCHED_DAYS
}

/** An antivirus that the agent knows nothing of is no risk yet. */
export const avRisk = ({ summary }: ItDevice) => !!summary?.antivirus && summary.antivirus !== 'Good'
export const hasThreats = ({ summary }: ItDevice) => (summary?.openThreats ?? 0) > 0
export const isWatched = ({ summary }: ItDevice) => (summary?.watchCount ?? 0) > 0
export const diskNearlyFull = ({ summary: { diskTotalBytes = 0, diskFreeBytes = 0 } = {} }: ItDevice) =>
  diskTotalBytes > 0 && diskFreeBytes < diskTotalBytes / 10
/** Judged only where the agent has reported licences. */
export const officeUnlicensed = ({ summary }: ItDevice) => summary?.officeLicenseType === ''
export const isCrack = (device: ItDevice, volume: boolean) => activationOf(device, volume).verdict === 'crack'
export const isCrackSuspect = (device: ItDevice, volume: boolean) => activationOf(device, volume).verdict === 'suspect'

/** What somebody must look after, in words. */
export function issues(device: ItDevice, volume: boolean): string[] {
  const { verdict } = activationOf(device, volume)
  const found: [boolean, string][] = [
    [verdict === 'crack', 'Crack bản quyền'],
    [verdict === 'suspect', 'Nghi vấn bản quyền'],
    [device.summary?.windowsActivated === false, 'Windows chưa kích hoạt'],
    [hasThreats(device), 'Có mối đe dọa chưa xử lý'],
    [avRisk(device), 'Chống virus cảnh báo'],
    [isUnpatched(device), 'Lâu chưa vá lỗi'],
    [isEol(device), 'Windows hết hỗ trợ'],
    [diskNearlyFull(device), 'Đĩa gần đầy'],
    [isWatched(device), 'Có phần mềm cần kiểm soát'],
    [lostAsset(device), `Mất liên lạc trên ${LOST_DAYS} ngày`],
  ]
  return found.filter(([holds]) => holds).map(([, text]) => text)
}
export const hasIssue = (device: ItDevice, volume: boolean) => issues(device, volume).length > 0
