// Guards of the sample company with the ways of their last days. `jobs/guards` lets their telephones go on reporting.
import { placeAt, reportOf, roundOf, shiftAt, silenceOf } from '#backend/outside/guards'
import { GUARD_EVENTS, GUARD_POINTS, GUARD_STATUS, type GuardEvent, type GuardPoint } from '#records/guards'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { teams } from '#records/teams'
import { daysFrom, today } from '#utils/dates'
import { round } from '#utils/numbers'
import { settings } from '#utils/settings'
import type { SampleRecords } from '#backend/seed/index'
import { departmentNames, sampleTeams, teamPlaces } from '#backend/seed/organisation'

/**
 * The line break inside the template belongs to the ninth name, which is why sampleGuards trims
 * them. The order matters: a guard's place in the list decides his uid, his team, his round and
 * his trouble.
 */
const names =
  `Nguyễn Văn Gác|Trần Minh Tuần|Lê Quốc Canh|Phạm Hữu Giữ|Hoàng Văn Trực|Đỗ Thanh Kiểm|Bùi Đức An|Vũ Văn Ninh|
Ngô Tấn Phòng|Đặng Văn Cảnh|Hồ Sĩ Vệ|Lý Văn Rẫy`.split('|')
const POSITION = 'bao-ve'
const MINUTE = 60_000

/** What happens to some telephones in every shift. */
const troubles: Record<number, readonly [eventType: string, description: string]> = {
  3: ['signal_lost', ''],
  4: ['denied', 'Bảo vệ từ chối quyền GPS'],
  5: ['mock_location', ''],
}

export interface SampleGuard {
  uid: string
  name: string
  departmentId: string
  departmentName: string
  way: ReturnType<typeof roundOf>
}

/**
 * Whoever calls wayBetween must pass a guard's index in this list as his number, since the
 * troubles are chosen by it.
 */
export const sampleGuards = (): SampleGuard[] =>
  names.map((name, number) => {
    const prefix = sampleTeams[number % sampleTeams.length]!
    // The two offsets become degrees before they are added to the centre, each with its own
    // divisor: 1.112 to the north is 0.01 degrees of latitude.
    const [north, east] = teamPlaces[prefix]
    const departmentId = `doi-${teams[prefix].toLowerCase()}`
    return {
      uid: `baove${number + 1}`,
      name: name.trim(),
      departmentId,
      departmentName: departmentNames[departmentId] ?? teams[prefix],
      way: roundOf(number, { lat: settings.centre.lat + north / 111.2, lng: settings.centre.lng + east / 109.1 }),
    }
  })

/** What each guard's records carry of the person. */
export const namesOf = ({ uid, name, departmentId, departmentName }: SampleGuard) => ({
  odoo_id: uid,
  odoo_name: name,
  departmentId,
  departmentName,
  positionName: 'Bảo vệ',
})

const BATCH_SIZE = 2 * MINUTE

/** What the guard's telephone stored between these times: the points of his way, and what went wrong on it. */
export function wayBetween(number: number, guard: SampleGuard, from: number, to: number): SampleRecords {
  const { uid, name, departmentId, departmentName, way } = guard
  const records: SampleRecords = {}
  // Times lie on whole multiples of two minutes, wherever the range begins: from minute 3 to
  // minute 8 gives 4 and 6. The end is left out, so ranges that follow one another neither repeat
  // a point nor miss one.
  for (let time = Math.ceil(from / BATCH_SIZE) * BATCH_SIZE; time < to; time += BATCH_SIZE) {
    const start = shiftAt(way, time)
    // Outside a shift there is no start to count from, and no point is stored.
    if (start === null) continue
    const place = placeAt(way, time - start)
    // Who stands still reports nothing between his arrival and his leaving.
    const isMoving = (after: number) => placeAt(way, Math.max(0, time - start + after)).moving
    // The first point of a shift is kept even if he stands. Later a point goes only when he also
    // stands two minutes before and after: still from minute 10 to 16 and walking at 8 and 18, he
    // leaves points at 10 and 16, but none at 12 and 14.
    if (time - start >= BATCH_SIZE && !place.moving && !isMoving(-BATCH_SIZE) && !isMoving(BATCH_SIZE)) continue
    // The key holds the minute, a whole number thanks to the steps above, so making the same
    // stretch again gives the same keys.
    records[`${GUARD_POINTS}/${uid}-${time / MINUTE}`] = {
      employeeId: uid,
      employeeName: name,
      departmentId,
      departmentName,
      positionId: POSITION,
      positionName: 'Bảo vệ',
      isSecurity: true,
      latitude: round(place.lat, 6),
      longitude: round(place.lng, 6),
      accuracy: 6,
      timestamp: new Date(time),
      device: 'native-service',
    } satisfies GuardPoint
  }
  // The remainder repeats the troubles after seven guards: of the twelve, those with index 3, 4,
  // 5, 10 and 11 have one.
  const trouble = troubles[number % 7]
  if (!trouble) return records
  for (const day of daysFrom(today(new Date(from)), today(new Date(to)))) {
    // The trouble comes three hours into the shift. If that begins at 22, this is 01:00 on the
    // next day, so `date` is taken from the time, while the key keeps the day counted from.
    const time = Date.parse(`${day}T00:00:00+07:00`) + (way.begins + 3) * 60 * MINUTE
    // The bounds are those of the points, so an event too falls into just one of two adjoining
    // ranges.
    if (time < from || time >= to) continue
    const [eventType, description] = trouble
    records[`${GUARD_EVENTS}/${uid}-${day}`] = {
      ...namesOf(guard),
      eventType,
      description,
      date: today(new Date(time)),
      localTimestamp: new Date(time).toISOString(),
      device: 'native-service',
      timestamp: new Date(time),
    } satisfies GuardEvent
  }
  return records
}

export function sample(_backend: unknown, small: boolean): SampleRecords {
  const now = Date.now()
  const records: SampleRecords = {
    [`categoryPositions/${POSITION}`]: { name: 'Bảo vệ', level: 7, createdAt: new Date() },
  }
  for (const [number, guard] of sampleGuards().entries()) {
    const { uid, name, departmentId, departmentName, way } = guard
    const main = { isPrimary: true, departmentId, departmentName, positionId: POSITION, positionName: 'Bảo vệ' }
    // Codes run from NV0201 to NV0212. The sum in the phone number has eight digits for these
    // guards; a fourteenth would bring it to nine, and the last would be cut off.
    records[`${PERSONNEL}/${uid}`] = {
      hoTen: name,
      employeeCode: `NV${String(201 + number).padStart(4, '0')}`,
      phone: `09${String(22_000_101 + number * 6_301_117).slice(0, 8)}`,
      department: departmentId,
      position: POSITION,
      assignments: [main],
      role: 'user',
      status: 'active',
      createdAt: new Date(),
    } satisfies Personnel
    records[`${GUARD_STATUS}/${uid}`] = { ...namesOf(guard), ...reportOf(number, way, now), updatedAt: new Date(now) }
    // The way reaches back one day in the small sample and three otherwise. It ends earlier than
    // now by the guard's own silence, whereas the status above is reckoned for now itself.
    Object.assign(records, wayBetween(number, guard, now - (small ? 1 : 3) * 24 * 60 * MINUTE, now - silenceOf(number)))
  }
  return records
}
