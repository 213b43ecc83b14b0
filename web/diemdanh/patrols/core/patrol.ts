// What a surprise check is stored as, and how its place reads in the list and in an alert.
import { lotNameOf, nearLot, type Person } from '#diemdanh/checkin/core/record'
import type { FoundLot } from '#diemdanh/place/core/lots'
import type { Patrol, StrangerAlert } from '#records/patrols'
import { dayOf } from '#utils/dates'

/** As the device keeps it: with its photo, and the time as ISO text. */
export type KeptPatrol = Patrol & { patrolTime: string }

interface Made {
  /** Nobody known where it is missing. */
  person?: Person
  at: Date
  place: Patrol['location']
  lot: FoundLot | null
  by: { uid: string; name: string }
}

export const patrolRecord = ({ person, at, place, lot, by }: Made): KeptPatrol => ({
  patrolDate: dayOf(at),
  patrolTime: at.toISOString(),
  patrolBy: by.uid,
  patrolByName: by.name,
  location: place,
  nearestLot: place ? nearLot(lot) : null,
  checkResult: person ? 'IDENTIFIED' : 'UNKNOWN',
  employeeId: person?.id ?? null,
  employeeName: person?.name ?? null,
  employeeCode: person?.employeeCode || null,
  expectedLot: person?.assignedLot || null,
  isViolation: false,
  evidencePhotoUrl: '',
})

const coordinatesOf = ({ location }: Patrol) =>
  location ? `${location.latitude.toFixed(6)}, ${location.longitude.toFixed(6)}` : ''

const withFarm = (lot: string, farm: string) => (farm ? `${lot} - ${farm}` : lot)

/** `search` finds the lot of a patrol that was far from all of them; `away` writes metres. */
export function placeText(
  patrol: Patrol,
  search: (latitude: number, longitude: number) => FoundLot | null,
  away: (metres: number) => string,
) {
  const { location, nearestLot } = patrol
  const coordinates = coordinatesOf(patrol)
  if (nearestLot?.lotName) {
    const { lotName, farmName, distance } = nearestLot
    return `${withFarm(lotName, farmName)}${distance ? ` (${away(distance)})` : ''}${coordinates && ` | ${coordinates}`}`
  }
  const lot = location && search(location.latitude, location.longitude)
  if (lot) return `${withFarm(lotNameOf(lot), lot.nongTruong)} (${away(lot.distance)}) | ${coordinates}`
  return coordinates || 'N/A'
}

export interface Reporter {
  uid?: string
  name?: string
  department?: string
  departmentName?: string
}

/** Without the server's time. */
export function strangerAlert(patrol: KeptPatrol, user: Reporter): StrangerAlert {
  const { location, nearestLot, evidencePhotoUrl, patrolDate, patrolTime } = patrol
  const coordinates = coordinatesOf(patrol)
  const lot = nearestLot?.lotName && withFarm(nearestLot.lotName, nearestLot.farmName)
  const locationText = lot || coordinates || 'Không xác định'
  return {
    type: 'STRANGER_DETECTED',
    title: '⚠️ Phát hiện người lạ!',
    message: `Người lạ được phát hiện tại ${locationText}`,
    location,
    locationText,
    coordinates,
    nearestLot,
    evidencePhotoUrl,
    reportedBy: user.uid ?? '',
    reportedByName: user.name ?? '',
    reportedByDepartment: user.department ?? '',
    reportedByDepartmentName: user.departmentName ?? '',
    patrolDate,
    patrolTime,
    readBy: [],
    status: 'new',
  }
}
