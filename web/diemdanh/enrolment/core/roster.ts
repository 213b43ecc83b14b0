// Who belongs to which unit, whose face is enrolled, and which faces a device keeps.
import type { FaceRecord } from '#diemdanh/faces/core/match'
import { extractKeyName } from '#diemdanh/place/core/lots'
import type { FaceEnrolment } from '#records/faces'
import { type Personnel, employeeNumber } from '#records/personnel'
import { isProductionTeam, type ReceptionPoint, type Unit } from '#records/units'
import { hasLeft, type Worker } from '#records/workers'
import { instantOf, today } from '#utils/dates'
import { byText, unaccented, plainCode } from '#utils/text'

type Stored<Row> = Partial<Row> & { id: string }

export interface ListedUnit {
  id: string
  name: string
  tenCu?: string[]
  tenPhong?: string[]
  production: boolean
}
export interface Point {
  id: string
  unit: string
  name: string
}
export interface RosterWorker {
  code: string
  name: string
  unit: string
  point: string
}
export interface Catalogue {
  units: ListedUnit[]
  points: Point[]
  workers: RosterWorker[]
  /** Who worked here on that day, and no longer does. */
  leftSince: (day: string) => RosterWorker[]
  byCode: Map<string, RosterWorker>
  /** The only one with this name. */
  named: (name: string) => RosterWorker | undefined
  accountOf: Map<string, string>
  codeOf: Map<string, string>
}

export const upperCode = (code: unknown) => plainCode(code).toUpperCase()

const givenName = (name: string) => name.trim().split(/\s+/).at(-1) ?? ''

export interface Catalogs {
  units: Stored<Unit>[]
  points: Stored<ReceptionPoint>[]
  workers: Stored<Worker>[]
  people: Stored<Personnel>[]
}

/** `pointName`: how a reception point is called on the pages. */
export function catalogueOf(stored: Catalogs, pointName: (name: string) => string): Catalogue {
  const units = stored.units.map(({ id, idphongban, ten_doi, tenCu, tenPhong, loai_donvi }) => ({
    id: idphongban || id,
    name: ten_doi || idphongban || id,
    tenCu,
    tenPhong,
    production: isProductionTeam({ loai_donvi }),
  }))
  const points = stored.points.map(({ id, idbophan, idphongban, ten_to }) => ({
    id: idbophan || id,
    unit: idphongban ?? '',
    name: pointName(ten_to || idbophan || id),
  }))
  const now = today()
  const workersOf = (isMeant: (worker: Partial<Worker>) => boolean) =>
    stored.workers.flatMap(({ id, idnhanvien, ten_nhanvien = '', idphongban: unit, ...worker }) => {
      const code = upperCode(idnhanvien) || upperCode(id)
      if (!code || !unit || worker.la_daidien || !isMeant(worker)) return [] // of a group nobody has a face
      return [{ code, name: ten_nhanvien, unit, point: worker.idbophan ?? '' }]
    })
  const workers = workersOf((worker) => !hasLeft(worker, now))
  // Once for each: put together at every comparison, they hold up a phone.
  const order = new Map(workers.map((worker) => [worker, `${givenName(worker.name)} ${worker.name}`]))
  /** Null: several people have this name. Put together when somebody asks for one: few records lack their code. */
  let byName: Map<string, RosterWorker | null> | undefined
  function named(name: string) {
    if (!byName) {
      byName = new Map()
      for (const worker of workers) {
        const own = unaccented(worker.name)
        if (own) byName.set(own, byName.has(own) ? null : worker)
      }
    }
    return byName.get(unaccented(name)) ?? undefined
  }
  const accountOf = new Map<string, string>()
  const codeOf = new Map<string, string>()
  for (const one of stored.people) {
    const { disabled, status } = one
    const own = upperCode(employeeNumber(one))
    if (!own || disabled || status === 'inactive' || status === 'resigned') continue
    accountOf.set(own, one.id)
    codeOf.set(one.id, own)
  }
  return {
    units: units.sort(byText(({ name }) => name)),
    points: points.sort(byText(({ name }) => name)),
    workers: workers.sort(byText((worker) => order.get(worker))),
    leftSince: (day) => workersOf((worker) => hasLeft(worker, now) && !hasLeft(worker, day)),
    byCode: new Map(workers.map((worker) => [worker.code, worker])),
    named,
    accountOf,
    codeOf,
  }
}

/** Of people without an account. */
export const workerFaceId = (code: string) => `nv_${upperCode(code).replace(/[/\s.#$[\]]/g, '_')}`

/** Is it his, under his account or his number among the workers? Spelled as it may: "nv_cn1" is found as "nv_CN1". */
export function isFaceOf(id: unknown, uid: string | undefined, person?: Pick<Personnel, 'employeeCode' | 'code'>) {
  if (typeof id !== 'string' || !id) return false
  const number = upperCode(employeeNumber(person))
  return id === uid || (!!number && /^nv_/i.test(id) && workerFaceId(id.slice(3)) === workerFaceId(number))
}

/** The document of a worker's enrolment. */
export const enrolmentId = ({ accountOf }: Catalogue, code: string) => accountOf.get(code) ?? workerFaceId(code)

/** By the code that a record names, else by a name that only one worker has. */
export function workerOf(
  { byCode, named, codeOf }: Catalogue,
  { id, maNV, employeeCode, name }: Pick<FaceEnrolment, 'maNV' | 'employeeCode' | 'name'> & { id: string },
) {
  const code =
    upperCode(maNV) || upperCode(employeeCode) || codeOf.get(id) || (id.startsWith('nv_') ? upperCode(id.slice(3)) : '')
  return byCode.get(code) ?? named(name ?? '')
}

interface Person {
  employeeCode?: string
  departmentName?: string
}

const unitKey = (name: string | undefined) => unaccented(extractKeyName(name))
/** "Đội sản xuất Veloa" and "Veloa". */
export const isSameUnit = (one: string | undefined, other: string) =>
  !!unitKey(other) && unitKey(one) === unitKey(other)

/** A department is its unit's by name alone, also after either was renamed. */
export function unitsNamed<One extends Partial<Pick<Unit, 'ten_doi' | 'tenCu' | 'tenPhong'>> & { name?: string }>(
  units: readonly One[],
  department = '',
): One[] {
  const named = units.filter(({ ten_doi, name }) => isSameUnit(ten_doi ?? name, department))
  const isAmong = (names: unknown) => Array.isArray(names) && names.some((one: string) => isSameUnit(one, department))
  return named.length ? named : units.filter(({ tenCu, tenPhong }) => isAmong(tenPhong) || isAmong(tenCu))
}

export function myUnit({ byCode, units, workers }: Catalogue, { employeeCode, departmentName }: Person) {
  const own = byCode.get(upperCode(employeeCode))?.unit
  if (own) return own
  const named = unitsNamed(units, departmentName)
  return (named.find(({ id }) => workers.some(({ unit }) => unit === id)) ?? named[0])?.id // a former one has nobody
}

/**
 * `others`: units whose people he knows besides his own, as a stand-in for their head does. Who leads people, but no unit
 * that anybody knows, may choose every one; others keep nobody's face but their own.
 */
export function allowedUnits(
  catalogue: Catalogue,
  person: Person,
  { all = false, leads = false, others = [] as readonly string[] } = {},
) {
  const own = all ? undefined : myUnit(catalogue, person)
  if (all || (leads && !own)) return catalogue.units
  return catalogue.units.filter(({ id }) => id === own || others.includes(id))
}

// ---- whose face is enrolled

export type RosterState = 'yes' | 'part' | 'no'
export type Enrolled = FaceEnrolment & { id: string }

export const hasDescriptor = ({ faceDescriptor, status }: FaceEnrolment) =>
  status !== 'deleted' && Array.isArray(faceDescriptor) && faceDescriptor.length > 0

/** The person has been enrolled anew since this device learned the face: what it holds may be somebody else's. */
export const isOutdated = ({ descriptor, timestamp }: FaceRecord, stored: FaceEnrolment | undefined) =>
  !!stored &&
  hasDescriptor(stored) &&
  stored.faceDescriptor![0] !== descriptor[0] &&
  Number(instantOf(stored.enrolledAt)) > Date.parse(timestamp)

export function rosterRows(catalogue: Catalogue, unit: string, records: readonly Enrolled[]) {
  const states = new Map<string, RosterState>()
  for (const record of records) {
    const worker = workerOf(catalogue, record)
    if (worker?.unit !== unit || record.status === 'deleted') continue
    if (record.hasOfflineDescriptor || hasDescriptor(record)) states.set(worker.code, 'yes')
    else if (record.faceImages?.length && states.get(worker.code) !== 'yes') states.set(worker.code, 'part')
  }
  return catalogue.workers.flatMap((worker) =>
    worker.unit === unit ? [{ worker, state: states.get(worker.code) ?? ('no' as const) }] : [],
  )
}

// ---- which faces a device keeps

/**
 * Those of its unit, and the own one. A face goes when its enrolment has been taken back, or when its worker belongs to
 * another unit. `records` are all enrolments of the unit, also those taken back, and the own one where it is known.
 */
export function planSync(
  catalogue: Catalogue,
  {
    unit,
    uid,
    records,
    faces,
  }: { unit: string; uid: string; records: readonly Enrolled[]; faces: readonly FaceRecord[] },
) {
  const known = new Map(records.map((record) => [record.id, record]))
  const wanted = [...known.values()].filter(hasDescriptor)
  const isSame = (own: ArrayLike<number>, here: ArrayLike<number>) => own[0] === here[0] && own[127] === here[127]
  const held = new Map(faces.map((face) => [face.employeeId, face.descriptor]))
  const add = wanted.filter(({ id, faceDescriptor: own }) => {
    const here = held.get(id)
    return !here || !isSame(own!, here)
  })
  const remove = faces.flatMap(({ employeeId: id, employeeCode, employeeName: name, descriptor }) => {
    const record = known.get(id)
    if (record) return hasDescriptor(record) ? [] : [id]
    if (id === uid) return []
    // The worker has another code since, and the face comes under that one.
    if (wanted.some(({ faceDescriptor: own }) => isSame(own!, descriptor))) return [id]
    const worker = workerOf(catalogue, { id, employeeCode, name })
    return worker && worker.unit !== unit ? [id] : []
  })
  return { add, remove, count: wanted.length }
}
