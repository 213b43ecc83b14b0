// How the console shows single facts of a computer: badges and short texts of the list and of the detail view.
import { html, nothing } from 'lit-html'
import { configInfo, osSupport, type Tier } from '#itam/core/hardware'
import { isUnpatched, patchAgeDays, recentSwChange } from '#itam/core/state'
import { crackEval, deptFactory, deptName, facName } from '#itam/page'
import type { DeviceSummary, ItDevice } from '#records/it-assets'
import { showNumber } from '#utils/numbers'

/**
 * Passing nothing makes lit leave the title attribute out, so a badge without an explanation gets
 * no empty tooltip.
 */
export const redBadge = (text: unknown, title?: string) =>
  html`<span class="badge text-bg-danger text-wrap text-start lh-sm" title=${title ?? nothing}>${text}</span>`
export const amberBadge = (text: unknown, title?: string) =>
  html`<span class="badge text-bg-warning" title=${title ?? nothing}>${text}</span>`
export const greenBadge = (text: unknown) => html`<span class="badge text-bg-success">${text}</span>`
export const greyBadge = (text: unknown) => html`<span class="badge text-bg-light border">${text}</span>`

/**
 * Keyed by the machineType of the device. A type that is not listed gets the question mark and
 * Chưa rõ from the two functions below.
 */
const types: Record<string, [icon: string, label: string]> = { laptop: ['💻', 'Laptop'], pc: ['🖥️', 'PC'] }
export const typeIcon = ({ machineType = '' }: ItDevice) => types[machineType]?.[0] ?? '❔'
export const typeLabel = ({ machineType = '' }: ItDevice) => types[machineType]?.[1] ?? 'Chưa rõ'
const owners: Record<string, string> = { company: 'Công ty', personal: 'Cá nhân' }
export const ownLabel = ({ ownership = '' }: ItDevice) => owners[ownership] ?? 'Chưa rõ'
/**
 * Unlike ownLabel, this shows nothing for a device without ownership, so the list stays quiet
 * where the exported sheet says Chưa rõ.
 */
export const ownBadge = (device: ItDevice) => (device.ownership ? greyBadge(ownLabel(device)) : nothing)

/**
 * The id decides whether a device is assigned. A department known only as text is shown with an
 * amber mark, and statusTiles counts the same device as unassigned because it tests the id too.
 */
export function deptCell({ departmentId, department }: ItDevice) {
  if (!departmentId) return department ? html`${department} ${amberBadge('chưa gán')}` : '—'
  const factory = deptFactory(departmentId)
  return html`${deptName(departmentId)}${factory && html`<small class="d-block text-secondary">${facName(factory)}</small>`}`
}

export function swBadge(device: ItDevice) {
  if (!recentSwChange(device)) return ''
  const { installed, removed, updated } = device.swChange ?? {}
  // Zero and missing counts are filtered out: 3 installed, 0 removed and 2 updated give PM +3 ↻2.
  const parts = [installed && `+${installed}`, removed && `−${removed}`, updated && `↻${updated}`].filter(Boolean)
  return redBadge(`PM ${parts.join(' ')}`, 'Phần mềm vừa thay đổi (7 ngày)')
}

/**
 * Takes the summary, not the device. The signals become a tooltip with one line per trace, and a
 * verdict other than crack or suspect gives an empty string.
 */
export function crackBadge(summary: DeviceSummary | undefined) {
  const { verdict, signals } = crackEval({ summary })
  const title = signals.map(({ t }) => `• ${t}`).join('\n')
  if (verdict === 'crack') return redBadge(`🚫 Crack bản quyền (${signals.length} dấu vết)`, title)
  return verdict === 'suspect' ? amberBadge('⚠ Nghi vấn bản quyền', title) : ''
}

/**
 * Typed by Tier, so a tier added in the core fails to compile until it has a colour here.
 */
const tones: Record<Tier, string> = {
  good: 'text-success',
  ok: 'text-info-emphasis',
  old: 'text-danger',
  '?': 'text-secondary',
}
export const configLabel = (device: ItDevice) => {
  const { tier, label } = configInfo(device)
  return html`<span class="fw-semibold ${tones[tier]}">${label}</span>`
}

/** Is Windows activated? */
export const actBadge = ({ summary }: ItDevice) =>
  summary?.windowsActivated === undefined
    ? nothing
    : summary.windowsActivated
      ? greenBadge('✓ Win')
      : redBadge('✗ Win', 'Windows chưa kích hoạt')

const channels: Record<string, string> = {
  kms: 'KMS',
  mak: 'MAK',
  subscription: 'Thuê bao',
  retail: 'Bán lẻ',
  oem: 'OEM',
  unknown: 'Chưa rõ',
}
/**
 * An unlisted channel gives an empty string, not the Chưa rõ that stands for the channel named
 * unknown.
 */
export const licTypeLabel = (channel = '') => channels[channel] ?? ''

/**
 * Three cases are kept apart: undefined means no report and shows nothing, an empty value means
 * Office without a licence, and other values name the channel. Merging the first two would accuse
 * computers that have not reported.
 */
export const officeBadge = ({ summary: { officeLicenseType } = {} }: ItDevice) =>
  officeLicenseType === undefined
    ? nothing
    : officeLicenseType
      ? greyBadge(`Office ${licTypeLabel(officeLicenseType)}`)
      : amberBadge('✗ Office', 'Office chưa có bản quyền')

const states: Record<string, string> = {
  Good: 'Tốt',
  Poor: 'Kém',
  Snoozed: 'Tạm dừng',
  'Not monitored': 'Không giám sát',
}
/**
 * Good is the one value that turns green. Other values turn red, translated when the table above
 * knows them and raw otherwise, so an unfamiliar state still stands out. No value gives a dash.
 */
export const avText = ({ summary: { antivirus = '' } = {} }: ItDevice) =>
  antivirus === 'Good' ? greenBadge('✓ Tốt') : antivirus ? redBadge(`⚠ ${states[antivirus] ?? antivirus}`) : '—'

export function osEolBadge({ summary }: ItDevice) {
  const { eol, label } = osSupport(summary)
  return eol ? redBadge('Hết hỗ trợ', label) : nothing
}

/**
 * isUnpatched decides whether there is a badge at all; the age only chooses the words, with
 * undefined read as never patched.
 */
export function patchBadge(device: ItDevice) {
  if (!isUnpatched(device)) return nothing
  const days = patchAgeDays(device)
  return amberBadge(days === undefined ? 'Chưa vá lần nào' : `Chưa vá ${days} ngày`)
}

/**
 * The count decides whether the badge shows, and the hits fill its tooltip, one per line.
 */
export const watchBadge = ({ summary: { watchCount = 0, watchHits = [] } = {} }: ItDevice) =>
  watchCount ? amberBadge(`Kiểm soát: ${watchCount}`, watchHits.join('\n')) : nothing
export const threatBadge = ({ summary: { openThreats = 0 } = {} }: ItDevice) =>
  openThreats ? redBadge(`🦠 ${openThreats}`, 'Mối đe dọa chưa xử lý dứt điểm') : nothing

/** Share of the disk that is in use. */
export function diskPct({ summary: { diskTotalBytes = 0, diskFreeBytes = 0 } = {} }: ItDevice) {
  // Without a total there is no share, and undefined keeps the list from printing a percentage.
  // With 500 in total and 125 free the result is 75.
  return diskTotalBytes ? Math.round(100 * (1 - diskFreeBytes / diskTotalBytes)) : undefined
}

const units = ['B', 'KB', 'MB', 'GB', 'TB']
export function fmtBytes(bytes: unknown) {
  let value = Number(bytes)
  // The original value is tested as well as the number, because Number turns null and an empty
  // string into 0, which would then read as 0 B.
  if (bytes === undefined || bytes === null || bytes === '' || !Number.isFinite(value)) return ''
  let unit = 0
  // Stops at the last unit, so sizes beyond 1024 TB stay in TB and the index cannot leave the
  // table.
  for (; value >= 1024 && unit < units.length - 1; unit++) value /= 1024
  // One decimal is kept for values under 10 above plain bytes: 1536 becomes 1.5 KB, while 500
  // stays 500 B.
  return `${showNumber(value, value < 10 && unit ? 1 : 0)} ${units[unit]}`
}
