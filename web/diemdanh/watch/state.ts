// What the parts of the GPS tab share: the people on it, their last live records, and who is followed.
import { departmentsOfRole, here, myRecord, seesAllUnits } from '#diemdanh/page'
import { findNearestLot, getDistanceToDeptBoundary, isLocationOffline } from '#diemdanh/place/lots'
import { describeGuardSignal } from '#diemdanh/signal/core/signal'
import type { LiveGuard } from '#records/guards'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { rightNow } from '#utils/server/server-clock'
import { byText } from '#utils/text'
import { SECURITY_COLORS } from './constants'
import { fixOf, type Tracked } from './core/entries'
import { type Viewer, type WorkZone, zoneAt } from './core/zones'

export type { Tracked } from './core/entries'

/** Refilled by every load, and changed entry by entry meanwhile. */
export const employeeLocations: Tracked[] = []
export const trackedBy = (id: string) => employeeLocations.find((one) => one.id === id)

/** The last live record of each guard, also of those who are not in the list (yet). */
export const rtdbGuardCache: Record<string, LiveGuard | undefined> = {}
/** When the last sign of life of each was heard: a telephone whose clock runs ahead would seem awake long after its end. */
const heard: Record<string, { said?: number; at: number } | undefined> = {}
function lastReport(id: string) {
  const [record, sign] = [rtdbGuardCache[id], heard[id]]
  return record && sign?.said ? { ...record, lastHeartbeatAt: Math.min(sign.said, sign.at) } : record
}

export const workZones: WorkZone[] = []

/** The guard who is followed on the map, and the day that is looked at; empty for none. */
export const focus = { id: '', date: '' }

const TEAM = 'dd_doi_loc'
/** The unit whose guards board and map show; '' for all. */
export const shownTeam = { name: deviceText(TEAM) ?? '' }
export function keepTeam(name: string) {
  shownTeam.name = name
  keepOnDevice(TEAM, name || undefined)
}

/** Units that have guards. */
export function teamsWithGuards() {
  const counts = new Map<string, number>()
  for (const { isSecurity, departmentName } of employeeLocations)
    if (isSecurity && departmentName) counts.set(departmentName, (counts.get(departmentName) ?? 0) + 1)
  return [...counts].map(([name, n]) => ({ name, n })).sort(byText(({ name }) => name))
}
/** A unit that has lost its guards since it was chosen hides nobody. */
export const isOfShownTeam = ({ departmentName }: Tracked) =>
  !shownTeam.name ||
  departmentName === shownTeam.name ||
  !employeeLocations.some((one) => one.departmentName === shownTeam.name)

/** As whom the person looks at the others. */
export function viewer(): Viewer {
  const { departmentName, department } = myRecord() ?? {}
  return {
    departmentName,
    department,
    others: Permissions.placesOf('attendance.lead') ?? departmentsOfRole(),
    seesAll: seesAllUnits(),
  }
}

/** Judges zone and lot for the position that the entry has now. */
export function judgePlace(entry: Tracked) {
  const { location, departmentName } = entry
  if (!location) return Object.assign(entry, { zoneStatus: null, nearestLot: null, distance: null, farmDistance: null })
  const { latitude, longitude } = location
  const lot = findNearestLot(latitude, longitude, departmentName)
  const zone = zoneAt(workZones, { lat: latitude, lng: longitude })
  const zoneStatus = lot?.isInside
    ? { ...zone, inZone: true, zoneName: lot.name, distance: lot.distance, isGeoJsonLot: true }
    : zone
  const farmDistance = entry.isSecurity
    ? getDistanceToDeptBoundary(latitude, longitude, myRecord()?.departmentName)
    : null
  return Object.assign(entry, { zoneStatus, nearestLot: lot, distance: lot?.distance || null, farmDistance })
}

/** Takes the fields and the position of a report that is newer than what the entry has. */
export function takeReport(entry: Tracked, record: LiveGuard) {
  const { appStatus = entry.appStatus, isAppInBackground = false } = record
  entry.gpsStatusData = { ...entry.gpsStatusData, ...record }
  Object.assign(entry, { appStatus, isAppInBackground: isAppInBackground || appStatus === 'background' })
  const fix = fixOf(record)
  if (fix) entry.location = fix
  if (fix || !entry.location) judgePlace(entry)
  judgeSignal(entry)
}

/** Judges the last report by the clock: a silent telephone turns lost by itself. */
export function judgeSignal(entry: Tracked) {
  const { id, isSecurity, location, isAppInBackground, gpsStatusData } = entry
  const signal = isSecurity ? describeGuardSignal(lastReport(id) ?? gpsStatusData) : null
  // Whoever shares from a browser sends no signs of life: there the age of the position tells.
  const isOffline = !location || isLocationOffline(location.timestamp, isAppInBackground)
  Object.assign(entry, {
    guardSignal: signal,
    isOffline: signal ? signal.offline : isOffline,
    isGpsDenied: signal ? !!signal.denied : gpsStatusData?.gpsStatus === 'denied',
    isOffDuty: !!signal?.offDuty,
  })
}

/** The newest live record of a guard, who need not be in the list. */
export function applyGuardSignal(id: string, record: LiveGuard) {
  const before = rtdbGuardCache[id]
  rtdbGuardCache[id] = record
  const said = record.lastHeartbeatAt
  if (heard[id]?.said !== said) heard[id] = { said, at: rightNow() }
  const entry = trackedBy(id)
  if (!entry) return
  // The same report without its place: he took his agreement back. A new one may come from where no satellite is seen.
  const isSame = record.updatedAt === before?.updatedAt && record.lastHeartbeatAt === before?.lastHeartbeatAt
  if (before && isSame && record.latitude === undefined) entry.location = null
  takeReport(entry, { ...record, gpsStatus: entry.gpsStatusData?.gpsStatus }) // a refusal stands in the document alone
}

// ---- colours of the ways

const securityColorMap: Record<string, string> = {}
export const securityNameMap: Record<string, string> = {}
let colorIndex = 0

/** The same guard keeps his colour until all ways are cleared. */
export function getSecurityColor(id: string, name?: string) {
  securityColorMap[id] ??= SECURITY_COLORS[colorIndex++ % SECURITY_COLORS.length]!
  if (name) securityNameMap[id] ??= name
  return securityColorMap[id]
}

export function forgetColours() {
  for (const map of [securityColorMap, securityNameMap]) for (const id of Object.keys(map)) delete map[id]
  colorIndex = 0
}

/** The device's own position, as the check-in keeps it. */
export const ownPlace = () => here.position

publish({ employeeLocations, rtdbGuardCache, applyGuardSignal, getSecurityColor })
