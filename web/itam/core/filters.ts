// Which computers the list shows: search, choices, and what the executive panel leads to.
import type { ItDevice } from '#records/it-assets'
import { byText, matchesQuery } from '#utils/text'
import { configInfo, machineAge, osNameOf, type Tier } from './hardware'
import {
  hasIssue,
  hasThreats,
  isCrack,
  isCrackSuspect,
  isEol,
  isOnline,
  isUnpatched,
  isWatched,
  lostAsset,
} from './state'

/**
 * Stands for "no department" in `dept`, where the empty string already means all of them. It must
 * never equal a real department id.
 */
export const UNMAPPED = '__unmapped__'

/**
 * Tests that need only the device fit as well, since a function may ignore further arguments.
 * `volume` is passed to all of them by shownDevices.
 */
type Test = (device: ItDevice, volume: boolean) => boolean

/**
 * The keys are the values of Filters.status, and those in JUMPS must exist here: shownDevices
 * finds no test for an unknown key and then shows no device at all.
 */
export const statuses: Record<string, { label: string; test: Test }> = {
  issue: { label: '⚠ Cần chú ý', test: hasIssue },
  on: { label: 'Online', test: isOnline },
  off: { label: 'Offline', test: (device) => !isOnline(device) },
  lost: { label: 'Mất liên lạc trên 30 ngày', test: lostAsset },
  crack: { label: '🚫 Crack bản quyền', test: isCrack },
  suspect: { label: 'Nghi vấn bản quyền', test: isCrackSuspect },
  malware: { label: '🦠 Có mối đe dọa', test: hasThreats },
  eol: { label: 'Windows hết hỗ trợ', test: isEol },
  unpatched: { label: 'Lâu chưa vá lỗi', test: isUnpatched },
  watch: { label: 'PM kiểm soát', test: isWatched },
}
/** Those to which the executive panel leads. */
const JUMPS = ['issue', 'watch', 'off', 'on', 'crack', 'malware', 'eol', 'unpatched']

/**
 * An empty string or null sets no limit. Whatever is set must hold together with the rest.
 */
export interface Filters {
  q: string
  dept: string
  status: string
  own: string
  age: { label: string; test: (age: number | undefined) => boolean } | null
  cfg: { tier: Tier; label: string } | null
}
export const NO_FILTERS: Filters = { q: '', dept: '', status: '', own: '', age: null, cfg: null }
/**
 * Spread over the current filters by byAge and jump, after `...now` and before their own field. If
 * it came last, jump would lose the status that it has just set.
 */
const typedOnes = { q: '', dept: '', status: '', own: '' }

/** An age filter leaves that of the configuration in force. */
export const byAge = (
  now: Filters,
  from: number | null | undefined,
  to: number | null | undefined,
  label: string,
): Filters => ({
  ...now,
  ...typedOnes,
  age: {
    label,
    // Loose comparison takes undefined like null: no `from` asks for devices of unknown age, no
    // `to` leaves the top open. Bounds 4 and 6 let through 4, 5 and 6, the same devices that
    // countOfAge counts for that band.
    test: (age) => (from == null ? age === undefined : age !== undefined && age >= from && (to == null || age <= to)),
  },
})
/**
 * Starts from NO_FILTERS, so an age filter is dropped too, whereas byAge keeps the configuration.
 */
export const byConfig = (tier: Tier, label: string): Filters => ({ ...NO_FILTERS, cfg: { tier, label } })
/** What is no status leaves the chosen one. */
export const jump = (now: Filters, key: string): Filters => ({
  ...now,
  ...typedOnes,
  status: JUMPS.includes(key) ? key : now.status,
})

/** All departments that the devices name, and the choice for those without one. */
export function deptOptions(devices: readonly ItDevice[], name: (id: string) => string) {
  // flatMap drops the empty array that stands for a missing id, so no blank choice arises; the Set
  // leaves one entry for each department.
  const ids = [...new Set(devices.flatMap(({ departmentId }) => departmentId || []))]
  return [
    { value: '', label: 'Mọi đơn vị' },
    ...ids.map((value) => ({ value, label: name(value) })).sort(byText(({ label }) => label)),
    ...(devices.some(({ departmentId }) => !departmentId) ? [{ value: UNMAPPED, label: '— Chưa gán cơ cấu —' }] : []),
  ]
}

/**
 * filter makes a new array, so the sort does not disturb the caller's list. The type parameter
 * hands back the caller's own device type with its extra fields.
 */
export const shownDevices = <Device extends ItDevice>(
  devices: readonly Device[],
  { q, dept, status, own, age, cfg }: Filters,
  { volume, label }: { volume: boolean; label: (device: ItDevice) => string },
) =>
  devices
    .filter((device) => {
      // The empty default lets a device without a department equal the '' into which UNMAPPED is
      // turned below.
      const { displayName, windowsHostname, departmentId = '', department, location, summary, ownership = '' } = device
      // Evaluation stops at the first condition that fails, so the search, placed last, runs only
      // for devices that passed all the others. A search of blanks alone limits nothing.
      return (
        (!dept || departmentId === (dept === UNMAPPED ? '' : dept)) &&
        (!own || ownership === own) &&
        (!status || !!statuses[status]?.test(device, volume)) &&
        (!age || age.test(machineAge(device))) &&
        (!cfg || configInfo(device).tier === cfg.tier) &&
        (!q.trim() || // the names of all departments are looked up only for a search
          matchesQuery(
            q,
            displayName,
            windowsHostname,
            department,
            label(device),
            location,
            summary?.cpu,
            osNameOf(summary),
            summary?.loggedInUsers?.join(' '),
          ))
      )
    })
    .sort(byText(({ displayName, windowsHostname }) => displayName || windowsHostname))
