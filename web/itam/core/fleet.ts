// The software of the whole fleet, and which old computers could do without Windows.
import type { ItDevice, Program } from '#records/it-assets'
import { compareText } from '#utils/text'
import { configInfo, type ConfigInfo, machineAge } from './hardware'
import { isSysApp } from './software'

/**
 * One row for each program name. `publisher` and `sys` come from the first program met under that
 * name; later ones add only their computer.
 */
export interface SoftwareEntry {
  name: string
  publisher: string
  /** Belongs to Windows, its drivers and runtimes. */
  sys: boolean
  /** Each computer once. */
  devices: { id: string; label: string; version: string }[]
}

/** By exact name: letter case counts. */
export function aggregate(inventories: Iterable<{ id: string; label: string; programs?: readonly Program[] }>) {
  const entries = new Map<string, SoftwareEntry>()
  for (const { id, label, programs = [] } of inventories)
    for (const program of programs) {
      const name = String(program.name ?? '').trim()
      // Nameless programs would otherwise all gather in one blank row.
      if (!name) continue
      let entry = entries.get(name)
      if (!entry) {
        entry = { name, publisher: program.publisher ?? '', sys: isSysApp(program), devices: [] }
        entries.set(name, entry)
      }
      // Looking at the last computer is enough because the programs of one inventory are handled
      // in a row; inventories with the same id must therefore follow each other. If a computer
      // lists the same name in versions 22 and 23, the first one met, 22, stays.
      if (entry.devices.at(-1)?.id !== id) entry.devices.push({ id, label, version: program.version ?? '' })
    }
  return [...entries.values()]
}

const mostFirst = (a: SoftwareEntry, b: SoftwareEntry) =>
  b.devices.length - a.devices.length || compareText(a.name, b.name)

/** `of`: how many there are before the search. */
export function softwareRows(all: readonly SoftwareEntry[], withSystem: boolean, search = '') {
  const offered = all.filter(({ sys }) => withSystem || !sys)
  const wanted = search.trim().toLowerCase()
  // An empty search is contained in every text and keeps all rows. Name and publisher are joined,
  // so a search may run from the end of one into the start of the other.
  const rows = offered.filter(({ name, publisher }) => `${name} ${publisher}`.toLowerCase().includes(wanted))
  // The sort works in place, but on the array that filter has just made, so `all` keeps its order.
  return { rows: rows.sort(mostFirst), of: offered.length }
}

// ---- without Windows

const OLD_YEARS = 8

/**
 * Either sign is enough: a computer of 5 years with 2 GB of RAM is old by its tier. An unknown age
 * counts as 0 and leaves the decision to the tier.
 */
const isOld = (device: ItDevice) => (machineAge(device) ?? 0) >= OLD_YEARS || configInfo(device).tier === 'old'
/**
 * Only an explicit false counts as not activated, not a missing value. A KMS activation counts
 * only where `volume` is false.
 */
const windowsUnlicensed = ({ summary = {} }: ItDevice, volume: boolean) =>
  summary.windowsActivated === false || (!!summary.windowsSuspect && !volume)

export const isLinuxCandidate = (device: ItDevice, volume: boolean) =>
  isOld(device) && windowsUnlicensed(device, volume)

/** Business software that runs on Windows alone: accounting, tax, drawing, maps, signing, machine control. */
const WINDOWS_ONLY =
  /\bmisa\b|\bhtkk\b|itax|\bbravo\b|\bfast (?:accounting|business)\b|\bkế toán\b|\bautocad\b|microstation|mapinfo|arcgis|corel|photoshop|illustrator|\bvisio\b|microsoft project|ký số|\bvnpt-ca\b|\bviettel-ca\b|token manager|\bscada\b|simatic|wincc|labsolutions/i

export const linuxBlockers = (apps: readonly Program[]) =>
  apps.map(({ name }) => String(name ?? '')).filter((name) => WINDOWS_ONLY.test(name))

/**
 * Meant for devices that passed isLinuxCandidate: whatever is not explicitly unactivated is
 * described as KMS, even a properly activated Windows. An unknown age is left out, while an age of
 * 0 would be shown.
 */
export function windowsLicenceReason(device: ItDevice) {
  const age = machineAge(device)
  const unlicensed =
    device.summary?.windowsActivated === false ? 'Windows chưa kích hoạt' : 'Windows kích hoạt bằng KMS'
  return [age !== undefined && `Máy ~${age} năm`, unlicensed].filter(Boolean).join(' · ')
}

export interface LinuxRow<Device extends ItDevice = ItDevice> {
  device: Device
  blockers: string[]
  /**
   * Also true when no inventory was found, since an empty list blocks nothing; read it together
   * with `knownApps`.
   */
  canMove: boolean
  /** An inventory was found. */
  knownApps: boolean
  /**
   * byMove sorts by its score and takes a missing one as 0, that is, as weakest.
   */
  ci: ConfigInfo
  reason: string
}

export function linuxRow<Device extends ItDevice>(device: Device, apps: Program[] | undefined): LinuxRow<Device> {
  const blockers = linuxBlockers(apps ?? [])
  return {
    device,
    blockers,
    canMove: !blockers.length,
    knownApps: !!apps,
    ci: configInfo(device),
    reason: windowsLicenceReason(device),
  }
}

/** Those that can move first, and of them the weakest. */
export const byMove = (a: LinuxRow, b: LinuxRow) =>
  Number(b.canMove) - Number(a.canMove) || (a.ci.score ?? 0) - (b.ci.score ?? 0)
