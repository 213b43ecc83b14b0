// Builds the list of the GPS tab: guards, and others who shared a position today.
import { redraw } from '#components/screens'
import { type AttendanceUser, isManager, isSecurityGuard, me } from '#diemdanh/page'
import { isLocationOffline } from '#diemdanh/place/lots'
import { guards } from '#diemdanh/core/roles'
import { GUARD_STATUS, type GuardPoint, type LiveGuard, OWN_POINTS } from '#records/guards'
import { DEPARTMENTS, POSITIONS } from '#records/departments'
import { isEmployed, type Personnel, PERSONNEL } from '#records/personnel'
import { CatalogCache } from '#utils/catalog-cache'
import { today } from '#utils/dates'
import { answered, collection, db, doc, getDoc, getDocs, limit, orderBy, query, where } from '#utils/db'
import { publish } from '#utils/modules'
import { type Fix, isSeenBy, msOf, type Person, trackedOf } from './core/entries'
import { employeeLocations, judgePlace, judgeSignal, rtdbGuardCache, trackedBy, viewer } from './state'

/** Positions of the day that are looked through for the last one of each person. */
const MOST_POSITIONS = 500

export const loading = { state: 'quiet' as 'quiet' | 'loading' | 'failed', done: false }

/** Documents hold server times where the real-time tree has milliseconds. */
export const asLive = (fields: Record<string, unknown>): LiveGuard => ({
  ...fields,
  ...(fields.updatedAt ? { updatedAt: msOf(fields.updatedAt as GuardPoint['timestamp']) } : {}),
})

const named = <Row extends { id: string; name?: string }>(rows: Row[]) =>
  new Map(rows.map(({ id, name = '' }) => [id, name]))

async function everybody(): Promise<Person[]> {
  const [people, departments, positions] = await Promise.all([
    CatalogCache.list<Personnel & { id: string }>(db, PERSONNEL),
    CatalogCache.list<{ id: string; name?: string }>(db, DEPARTMENTS).then(named),
    CatalogCache.list<{ id: string; name?: string }>(db, POSITIONS).then(named),
  ])
  return people.filter(isEmployed).map((record) => {
    const { id, hoTen, name, username, phone = '', department = '', position = '', assignments = [] } = record
    const primary = assignments.find(({ isPrimary }) => isPrimary)
    const positionName = primary?.positionName || positions.get(position) || ''
    return {
      id,
      name: hoTen || name || username || '',
      department,
      position,
      departmentName: primary?.departmentName || departments.get(department) || '',
      positionName,
      phone,
      isSecurity: [{ positionName }, ...assignments].some(guards),
    }
  })
}

/** Whoever does not watch over others sees himself. */
function myself(): Person[] {
  const user: Partial<AttendanceUser> = me() ?? {}
  const {
    uid = '',
    name = '',
    department = '',
    position = '',
    departmentName = '',
    positionName = '',
    phone = '',
  } = user
  return uid
    ? [{ id: uid, name, department, position, departmentName, positionName, phone, isSecurity: isSecurityGuard() }]
    : []
}

async function readStatus(all: boolean) {
  if (all) {
    const found = answered(await getDocs(collection(db, GUARD_STATUS)))
    return new Map(found.docs.map((one) => [one.id, asLive(one.data())]))
  }
  const uid = me()?.uid ?? '-'
  const own = await getDoc(doc(db, GUARD_STATUS, uid))
  return new Map(own.exists() ? [[uid, asLive(own.data())]] : [])
}

/** The last position of today for each person. */
async function readPositions(all: boolean) {
  const whose = all ? [] : [where('employeeId', '==', me()?.uid ?? '-')]
  const newest = query(
    collection(db, OWN_POINTS),
    ...whose,
    where('date', '==', today()),
    orderBy('timestamp', 'desc'),
    limit(all ? MOST_POSITIONS : 1),
  )
  const last = new Map<string, Fix>()
  for (const one of answered(await getDocs(newest)).docs) {
    const { employeeId, latitude, longitude, accuracy, timestamp } = one.data() as GuardPoint
    if (!last.has(employeeId)) last.set(employeeId, { latitude, longitude, accuracy, timestamp })
  }
  return last
}

/** The newest position that was read, and whose there were: also of people whom the viewer does not see. */
const looked = { until: 0, at: new Set<string>() }

let newest = 0
export async function loadEmployeeLocations() {
  const turn = ++newest
  loading.state = 'loading'
  redraw()
  try {
    const all = isManager()
    const [people, status, positions] = await Promise.all([
      all ? everybody() : myself(),
      readStatus(all),
      readPositions(all),
    ])
    if (turn !== newest) return
    const times = [...positions.values()].map(({ timestamp }) => msOf(timestamp))
    Object.assign(looked, { until: Math.max(0, ...times), at: new Set(positions.keys()) })
    const who = viewer()
    const shown = all ? people.filter((one) => (one.isSecurity || positions.has(one.id)) && isSeenBy(who, one)) : people
    const entries = shown.map((person) => {
      const [fix, state, live] = [positions.get(person.id), status.get(person.id), rtdbGuardCache[person.id]]
      return judgePlace(trackedOf(person, { fix, status: state, live, isOld: isLocationOffline }))
    })
    employeeLocations.splice(0, Infinity, ...entries)
    Object.assign(loading, { state: 'quiet', done: true })
  } catch (error) {
    console.error('[gps]', error)
    if (turn === newest) loading.state = 'failed'
  }
  redraw()
}

/** Positions that people other than guards have shared since the last reading. */
export async function refreshPositions() {
  if (!loading.done || !isManager()) return
  const from = new Date(looked.until || Date.parse(`${today()}T00:00:00+07:00`))
  try {
    const { docs } = await getDocs(
      query(collection(db, OWN_POINTS), where('timestamp', '>', from), orderBy('timestamp'), limit(MOST_POSITIONS)),
    )
    let isNew = false
    for (const one of docs) {
      const { employeeId, latitude, longitude, accuracy, timestamp } = one.data() as GuardPoint
      const entry = trackedBy(employeeId)
      looked.until = Math.max(looked.until, msOf(timestamp))
      if (!entry) isNew ||= !looked.at.has(employeeId)
      else if (!entry.isSecurity)
        judgeSignal(judgePlace(Object.assign(entry, { location: { latitude, longitude, accuracy, timestamp } })))
    }
    if (isNew) await loadEmployeeLocations()
  } catch (error) {
    console.warn('[gps]', error)
  }
}

publish({ loadEmployeeLocations })
