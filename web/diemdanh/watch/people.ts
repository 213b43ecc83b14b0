// Builds the list of the GPS tab: guards, and others who shared a position today.
import { redraw } from '#components/screens'
import { type AttendanceUser, isManager, isSecurityGuard, myRecord } from '#diemdanh/page'
import { isLocationOffline } from '#diemdanh/place/lots'
import { GUARD_STATUS, type GuardPoint, type LiveGuard, OWN_POINTS } from '#records/guards'
import { DEPARTMENTS, POSITIONS } from '#records/departments'
import { isEmployed, type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { today } from '#utils/dates'
import { answered, collection, db, documentId, getDocs, limit, orderBy, query, where } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'
import { type Fix, fixAt, isSeenBy, msOf, type Person, placeOf, trackedOf } from './core/entries'
import { employeeLocations, judgePlace, judgeSignal, rtdbGuardCache, trackedBy, viewer } from './state'

/** Positions of the day that are looked through for the last one of each person. */
const MOST_POSITIONS = 500

export const positionsLoad = { state: 'quiet' as 'quiet' | 'loading' | 'failed', done: false }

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
  const names = { department: departments, position: positions }
  return people.filter(isEmployed).map((record) => {
    const { id, phone = '' } = record
    return {
      id,
      name: nameOfPerson(record),
      phone,
      ...placeOf(record, (kind, of) => names[kind].get(of) ?? ''),
    }
  })
}

/** Whom the viewer sees, by the same names as the server: a question about others is refused as a whole. */
async function myPeople() {
  const [who, everyone] = [viewer(), await everybody()]
  const departmentName = everyone.find(({ id }) => id === me.id)?.departmentName || who.departmentName
  return everyone.filter((one) => isSeenBy({ ...who, departmentName }, one))
}

/** Whoever does not watch over others sees himself. */
function myself(): Person[] {
  const user: Partial<AttendanceUser> = myRecord() ?? {}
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

/** Whose records are asked for in one query. */
const VALUES_PER_QUERY = 30
export const inParts = (ids: readonly string[]) =>
  Array.from({ length: Math.ceil(ids.length / VALUES_PER_QUERY) }, (_, at) =>
    ids.slice(at * VALUES_PER_QUERY, (at + 1) * VALUES_PER_QUERY),
  )

/** `ids`: of whom; undefined: of everybody, for those who may see all units. */
async function readStatus(ids?: readonly string[]) {
  const all = collection(db, GUARD_STATUS)
  const asked = ids ? inParts(ids).map((part) => query(all, where(documentId(), 'in', part))) : [all]
  const found = await Promise.all(asked.map(async (one) => answered(await getDocs(one)).docs))
  return new Map(found.flat().map((one) => [one.id, asLive(one.data())]))
}

/** The last position of today for each person. */
async function readPositions(ids?: readonly string[]) {
  const asked = ids ? inParts(ids).map((part) => [where('employeeId', 'in', part)]) : [[]]
  const found = await Promise.all(
    asked.map(async (whose) => {
      const ofToday = [where('date', '==', today()), orderBy('timestamp', 'desc'), limit(MOST_POSITIONS)]
      return answered(await getDocs(query(collection(db, OWN_POINTS), ...whose, ...ofToday))).docs
    }),
  )
  const last = new Map<string, Fix>()
  for (const one of found.flat()) {
    const point = one.data() as GuardPoint
    const fix = fixAt(point, point.timestamp)
    if (fix && !last.has(point.employeeId)) last.set(point.employeeId, fix)
  }
  return last
}

/** The newest position that was read, and whose there were: also of people whom the viewer does not see. */
const looked = { until: 0, at: new Set<string>() }

/** A telephone whose clock runs ahead would hide what all others send until then. */
const readUntil = (...times: number[]) => Math.min(rightNow(), Math.max(0, ...times))

/** Of whom the viewer reads positions, undefined: of everybody; and who hears that it changed. */
export const watchedPeople = { ids: [] as readonly string[] | undefined, changed: () => {} }

let newest = 0
export async function loadEmployeeLocations() {
  const turn = ++newest
  positionsLoad.state = 'loading'
  redraw()
  try {
    const all = isManager()
    const people = all ? await myPeople() : myself()
    const ids = all && viewer().seesAll ? undefined : people.map(({ id }) => id)
    const [status, positions] = await Promise.all([readStatus(ids), readPositions(ids)])
    if (turn !== newest) return
    const times = [...positions.values()].map(({ timestamp }) => msOf(timestamp))
    Object.assign(looked, { until: readUntil(...times), at: new Set(positions.keys()) })
    const isSame = ids?.join() === watchedPeople.ids?.join()
    watchedPeople.ids = ids
    if (!isSame) watchedPeople.changed()
    const shown = all ? people.filter((one) => one.isSecurity || positions.has(one.id)) : people
    const entries = shown.map((person) => {
      const [fix, state, live] = [positions.get(person.id), status.get(person.id), rtdbGuardCache[person.id]]
      return judgePlace(trackedOf(person, { fix, status: state, live, isOld: isLocationOffline }))
    })
    employeeLocations.splice(0, Infinity, ...entries)
    Object.assign(positionsLoad, { state: 'quiet', done: true })
  } catch (error) {
    console.error('[gps]', error)
    if (turn === newest) positionsLoad.state = 'failed'
  }
  redraw()
}

/** Positions that people other than guards have shared since the last reading. */
export async function refreshPositions() {
  if (!isManager()) return
  if (positionsLoad.state === 'failed') return loadEmployeeLocations() // nobody need stand by the screen that watches
  if (!positionsLoad.done) return
  const from = new Date(looked.until || Date.parse(`${today()}T00:00:00+07:00`))
  try {
    const since = [where('timestamp', '>', from), orderBy('timestamp'), limit(MOST_POSITIONS)]
    const asked = watchedPeople.ids ? inParts(watchedPeople.ids).map((part) => [where('employeeId', 'in', part)]) : [[]]
    const found = await Promise.all(
      asked.map((whose) => getDocs(query(collection(db, OWN_POINTS), ...whose, ...since))),
    )
    let isNew = false
    for (const one of found.flatMap(({ docs }) => docs)) {
      const point = one.data() as GuardPoint
      const entry = trackedBy(point.employeeId)
      const location = fixAt(point, point.timestamp)
      looked.until = readUntil(looked.until, msOf(point.timestamp))
      if (!location) continue
      if (!entry) isNew ||= !looked.at.has(point.employeeId)
      else if (!entry.isSecurity) judgeSignal(judgePlace(Object.assign(entry, { location })))
    }
    if (isNew) await loadEmployeeLocations()
  } catch (error) {
    console.warn('[gps]', error)
  }
}

publish({ loadEmployeeLocations })
