// In which department somebody works whom the attendance knows, also of people without an account: its heads look after
// his check-ins and his face.
import { type Department, DEPARTMENTS } from '#records/departments'
import { type FaceEnrolment, FACES } from '#records/faces'
import { COL } from '#records/garden'
import { isEmployed, type Personnel, PERSONNEL, nameOfPerson, employeeNumber } from '#records/personnel'
import type { Unit } from '#records/units'
import { FORMER_CODES, type FormerCode, hasLeft, type Worker } from '#records/workers'
import { unitsNamed, upperCode, workerFaceId } from '#diemdanh/enrolment/core/roster'
import { today } from '#utils/dates'
import type { May } from '#utils/account/rights'
import { documentId } from '#utils/text'
import type { Reader } from './place-ids'
import { NOWHERE } from './rights-of'

type Get = Reader['get']

export const accountAt = (get: Get, id: unknown) =>
  typeof id === 'string' && id && !id.includes('/') ? (get(`${PERSONNEL}/${id}`) as Personnel | null) : null

/** The worker behind an enrolment: by the number of his account, else by the id of the enrolment itself. */
export function workerAt(get: Get, id: string) {
  const account = accountAt(get, id)
  const code = account ? employeeNumber(account) : id.replace(/^nv_/, '')
  return code ? (get(`${COL.workers}/${documentId(codeNow(get, upperCode(code)))}`) as Worker | null) : null
}

/** What the registers call somebody whom the attendance knows; nothing where they do not have him. */
export function calledAt(get: Get, id: string): { name?: string; employeeCode?: string } {
  const account = accountAt(get, id)
  if (account) return { name: nameOfPerson(account), employeeCode: employeeNumber(account) }
  const worker = id ? workerAt(get, id) : null
  return { name: worker?.ten_nhanvien, employeeCode: worker?.idnhanvien }
}

/** A worker's code of today. One that was brought back from the trash has its code for itself again. */
export function codeNow(get: Get, code: string) {
  const id = code.trim() && documentId(code, '_')
  const former = id && (get(`${FORMER_CODES}/${id}`) as FormerCode | null)
  if (!former) return code
  const worker = get(`${COL.workers}/${id}`) as Worker | null
  return worker && !worker.la_archived ? code : former.maMoi
}

/** A device that has seen no list since knows some people by their former codes. */
export function personNow(get: Get, id: string) {
  const code = upperCode(/^nv_(.+)/.exec(id)?.[1] ?? '')
  const now = codeNow(get, code)
  return now && now !== code ? workerFaceId(now) : id
}

/** The face by which a device knows somebody: until today it may be the one that was enrolled under his former code. */
export const faceAt = (get: Get, id: string) =>
  (get(`${FACES}/${personNow(get, id)}`) ?? get(`${FACES}/${id}`)) as FaceEnrolment | null

/** Did he still work here on this day? Accounts do not say when somebody left. */
export function worksOn(get: Get, id: string, day: string) {
  const account = accountAt(get, id)
  if (account) return isEmployed(account)
  const worker = workerAt(get, id)
  return !worker || !hasLeft(worker, day)
}

/** The units of the gardens that a department stands for. */
function gardensOf({ get, find }: Reader, department: string | undefined) {
  const record = department ? (get(`${DEPARTMENTS}/${department}`) as Department | null) : null
  if (!record) return []
  const units = find(COL.doi, 'ten_doi', '>', '') as unknown as (Unit & { id: string })[]
  return names.flatMap((field) => unitsNamed(units, record[field]).map((one) => one.idphongban || one.id))
}

/**
 * The register of workers says that he had left his team, and nobody has closed his account. Who taps no more, and works in
 * another department, has not left.
 */
export function hasLeftTeam(reader: Reader, id: string, day: string) {
  const account = accountAt(reader.get, id)
  const worker = account && workerAt(reader.get, id)
  return hasLeft(worker ?? {}, day) && gardensOf(reader, account!.department).includes(worker!.idphongban ?? '')
}

/** The unit of a face: by the catalogue, else as the enrolment says. */
export const unitOfFace = (get: Get, id: string, ...said: (FaceEnrolment | null | undefined)[]) =>
  workerAt(get, id)?.idphongban || said.find((one) => one?.doiId)?.doiId

/** Of the person with this account or enrolment; else of who made the record, so that somebody answers for it. */
export function departmentOf(reader: Reader, id: unknown, by?: unknown): string {
  return placeIn(reader, id) || (by ? placeIn(reader, by) : '') || NOWHERE
}

/** Older records have it in another field. */
const names = ['name', 'tenDonVi', 'tenPhongBan'] as const

function placeIn({ get, find }: Reader, id: unknown): string {
  if (typeof id !== 'string' || !id || id.includes('/')) return ''
  const account = accountAt(get, id)
  const worker = workerAt(get, id)
  const unit = worker?.idphongban
  if (!unit) return account?.department ?? ''
  const units = find(COL.doi, 'ten_doi', '>', '') as unknown as (Unit & { id: string })[]
  if (account) {
    // Tappers change their team in the register of workers; whoever works in an office, or taps no more, is where his
    // account says.
    const codes = gardensOf({ find, get }, account.department)
    if (!codes.length || codes.includes(unit) || hasLeft(worker, today())) return account.department ?? ''
  }
  const same = names.flatMap((field) =>
    (find(DEPARTMENTS, field, '>', '') as unknown as (Department & { id: string })[]).filter((one) =>
      unitsNamed(units, one[field]).some(({ id: own, idphongban }) => (idphongban || own) === unit),
    ),
  )
  // One that was made twice counts where people work: the other has no head.
  const used = same.length > 1 && same.find(({ id: one }) => find(PERSONNEL, 'department', '==', one).some(isEmployed))
  return (used || same[0])?.id ?? account?.department ?? ''
}

/** Does he lead the people of a unit? */
export const leadsUnit = (may: May, unit: unknown) =>
  may('attendance.all') || (may('attendance.lead:*') && may(`faces:${String(unit)}`))
