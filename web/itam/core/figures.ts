// The figures of the executive panel and of the monthly report: counts of the listed computers.
import type { ItDevice } from '#records/it-assets'
import { configInfo, machineAge, osNameOf } from './hardware'
import { avRisk, diskNearlyFull, hasIssue, isOnline, isWatched, officeUnlicensed } from './state'

type Devices = readonly ItDevice[]

/** In the order in which each key is met first. */
function _countBy(devices: Devices, key: (device: ItDevice) => string) {
  // Setting a known key again does not move it in a Map, and this alone keeps the order of first
  // meeting.
  const counts = new Map<string, number>()
  for (const device of devices) {
    const name = key(device)
    counts.set(name, (counts.get(name) ?? 0) + 1)
  }
  return [...counts]
}

function osFamily({ summary, osCaption }: ItDevice) {
  // The summary's name wins over the device's own caption. "Windows Server 2019" passes the three
  // version tests, since no number directly follows "windows", and so reaches the check for
  // "server".
  const name = (osNameOf(summary) || osCaption || '').toLowerCase()
  if (/windows\s*11/.test(name)) return 'Windows 11'
  if (/windows\s*10/.test(name)) return 'Windows 10'
  if (/windows\s*(?:7|8|xp|vista)/.test(name)) return 'Windows cũ (7/8…)'
  return name.includes('server') ? 'Windows Server' : 'Khác/Chưa rõ'
}

const owners: Record<string, string> = { company: 'Công ty', personal: 'Cá nhân' }
const types: Record<string, string> = { laptop: 'Laptop', pc: 'PC' }
/**
 * The cut comes after sorting by count, so the listed departments can add up to less than `total`.
 * Equal counts stay in the order of first meeting, as the sort is stable.
 */
const MOST_DEPARTMENTS = 10

/** `label`: of a device's department. */
export function figures(devices: Devices, volume: boolean, label: (device: ItDevice) => string) {
  // filter also hands its index to the test as second argument. A test that takes something else
  // there, as hasIssue takes `volume`, must be wrapped in a function of the device alone.
  const count = (test: (device: ItDevice) => boolean) => devices.filter(test).length
  // Dividing by 1 for an empty list gives 0 instead of NaN. Two of three devices give 67.
  const percent = (test: (device: ItDevice) => boolean) => Math.round((100 * count(test)) / (devices.length || 1))
  const office = count(officeUnlicensed)
  const watched = count(isWatched)
  // A device without a summary lowers the `activated` percentage but is not in the health row,
  // which wants an explicit false: of one true, one false and one unknown, 33 % are activated and
  // 1 is not.
  return {
    total: devices.length,
    online: percent(isOnline),
    activated: percent(({ summary }) => summary?.windowsActivated === true),
    protected: percent(({ summary }) => summary?.antivirus === 'Good'),
    office,
    issues: count((device) => hasIssue(device, volume)),
    watched,
    systems: _countBy(devices, osFamily),
    owners: _countBy(devices, ({ ownership = '' }) => owners[ownership] ?? 'Chưa rõ'),
    types: _countBy(devices, ({ machineType = '' }) => types[machineType] ?? 'Chưa rõ'),
    departments: _countBy(devices, (device) => label(device) || 'Chưa gán')
      .sort(([, a], [, b]) => b - a)
      .slice(0, MOST_DEPARTMENTS),
    health: [
      ['Win chưa kích hoạt', count(({ summary }) => summary?.windowsActivated === false)],
      ['Office chưa kích hoạt', office],
      ['Chống virus cảnh báo', count(avRisk)],
      ['Đĩa gần đầy (<10% trống)', count(diskNearlyFull)],
      ['Offline', count((device) => !isOnline(device))],
      ['PM kiểm soát', watched],
    ] as [string, number][],
  }
}
export type Figures = ReturnType<typeof figures>

/** Years, both included; null as the lowest: unknown. */
export const ages: [from: number | null, to: number | null, label: string][] = [
  [0, 3, 'đến 3 năm'],
  [4, 6, '4–6 năm'],
  [7, 9, '7–9 năm'],
  [10, null, 'từ 10 năm'],
  [null, null, 'chưa rõ'],
]

export const countOfAge = (devices: Devices, [from, to]: (typeof ages)[number]) =>
  devices.filter((device) => {
    // Both ends count, so the bands meet without a gap only for whole years: 3 falls in the first,
    // 4 in the second. An unknown age matches nothing but the band whose `from` is null.
    const age = machineAge(device)
    return from === null ? age === undefined : age !== undefined && age >= from && age <= (to ?? Infinity)
  }).length
export const countOfTier = (devices: Devices, tier: string) =>
  devices.filter((device) => configInfo(device).tier === tier).length
