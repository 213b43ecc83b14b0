// Who somebody is and where he belongs, from the stored records; searching and sorting people.
import type { Department, FactoryRecord, Position, Team } from '#records/departments'
import {
  type Assignment,
  type EmployeePosition,
  type Personnel,
  type PersonnelPrivate,
  nameOfPerson,
  employeeNumber,
} from '#records/personnel'
import { dayOf, type StoredDate, thisMoment, today } from '#utils/dates'
import { compareText, matchesQuery } from '#utils/text'

export type Row<Fields> = Fields & { id: string }
export type DepartmentRow = Row<Department>
export type PositionRow = Row<Position>
export type TeamRow = Row<Team>
export type FactoryRow = Row<FactoryRecord>

export interface Employee extends Personnel {
  id: string
  hoTen: string
  employeeCode: string
  disabled: boolean
  /** All positions that are held beside the record's own one. */
  concurrentPositions: Row<EmployeePosition>[]
}

/** Older records have no flag: then the status decides. */
export const isOut = ({ disabled, status }: Personnel) => disabled ?? (status === 'inactive' || status === 'resigned')

export function employeeOf(record: Row<Personnel>, positions: readonly Row<EmployeePosition>[] = []): Employee {
  return {
    ...record,
    // Older imports have left numbers there: one of them would stop the whole list.
    hoTen: String(nameOfPerson(record)),
    employeeCode: String(employeeNumber(record)),
    disabled: isOut(record),
    concurrentPositions: [...positions],
  }
}

/** By whose they are. */
export function positionsByPerson(all: readonly Row<EmployeePosition>[]) {
  const found = new Map<string, Row<EmployeePosition>[]>()
  for (const one of all) {
    const id = one.userId || one.personnelId
    if (id) found.set(id, [...(found.get(id) ?? []), one])
  }
  return found
}

export const byName = (a: { hoTen?: string }, b: { hoTen?: string }) => compareText(a.hoTen, b.hoTen)

/** The person's own factory, else that of the main department. */
export const factoryOf = (person: Personnel, departments: readonly DepartmentRow[]) =>
  person.factory || departments.find(({ id }) => id === person.department)?.factory || undefined

export const worksIn = ({ department, concurrentPositions }: Employee, id: string) =>
  department === id || concurrentPositions.some(({ departmentId }) => departmentId === id)

export const LAST = 999

/** Place among the people of a department; without one, behind all others. */
export function orderIn(person: Personnel | undefined, department: string | undefined): number {
  const order: unknown = department && person?.orderByDept?.[department]
  return order === undefined || order === null || order === '' ? LAST : Number(order)
}

/** Whole years. */
export function ageFrom(born: StoredDate, now = thisMoment()): number | undefined {
  const [birthday, day] = [dayOf(born), today(now)]
  if (!birthday) return undefined
  return Number(day.slice(0, 4)) - Number(birthday.slice(0, 4)) - Number(day.slice(5) < birthday.slice(5))
}

/** Older records carry the identity card in the main document. */
export const isFound = (person: Employee & { cccd?: string }, search: string) =>
  matchesQuery(
    search,
    person.hoTen,
    person.name,
    person.employeeCode,
    person.code,
    person.phone,
    person.username,
    person.email,
    person.cccd,
  )

// ---- what goes where in a save

type Private = Pick<PersonnelPrivate, 'cccd' | 'bankAccount'>

/** Identity card and bank account never stand in the main record. */
export function splitPrivate<Fields extends object>(fields: Fields & Private) {
  const { cccd, bankAccount, ...main } = fields
  const own: Private = {}
  if ('cccd' in fields) own.cccd = cccd || ''
  if ('bankAccount' in fields) own.bankAccount = bankAccount || null
  return { main, own }
}

/** What older records still hold at the wrong place; empty for most. */
export function misplaced({ cccd, bankAccount }: Private): Private {
  const bank = bankAccount && typeof bankAccount === 'object' ? bankAccount : {}
  const filled = bank.accountNo || bank.bankName || bank.accountName || bank.branch
  return { ...(cccd && { cccd }), ...(filled && { bankAccount }) }
}

/** Positions beside the main one, as older records name them: they count like all others. */
export function besideMain(assignments: readonly Assignment[]) {
  const first = Math.max(
    0,
    assignments.findIndex(({ isPrimary }) => isPrimary),
  )
  return assignments.filter(({ isPrimary }, at) => !isPrimary && at !== first)
}

/**
 * The main department and position once more, as the rights read them; positions held beside them stay.
 * `names`: of a department and a position, by their ids.
 */
export function assignmentsOf(
  { department = '', position = '', assignments = [] }: Personnel,
  names: { department: (id: string) => string; position: (id: string) => string },
): { assignments: Assignment[]; positionId: string } {
  const main = {
    isPrimary: true,
    departmentId: department,
    departmentName: names.department(department),
    positionId: position,
    positionName: names.position(position),
  }
  const others = besideMain(assignments)
  return { assignments: department || position ? [main, ...others] : others, positionId: position }
}
