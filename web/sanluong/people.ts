// The people of the company as the garden page names them: in permission dialogs, alert routing, access grants.
import {
  nameOfDepartment,
  nameOfPosition,
  type Department,
  type Position,
  POSITIONS,
  DEPARTMENTS,
} from '#records/departments'
import { canAct, type Personnel, PERSONNEL, nameOfPerson, employeeNumber, mainAssignment } from '#records/personnel'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db } from '#utils/db'
import { publish } from '#utils/modules'
import { toldApart } from '#utils/lists/namesakes'

export type AccountHolder = Personnel & { id: string }

type Rank = Position & { id: string; bac?: unknown; capBac?: unknown }

/** Everybody with an account, once loaded. */
export const allPeople: AccountHolder[] = []
/** Position and department names by id, and the level of a position where it has one. */
const _posMap: Record<string, string> = {}
const _posLevelMap: Record<string, number> = {}
const _deptMap: Record<string, string> = {}

let meta: Promise<unknown> | undefined

/** Position and department names; read again by the next call after a failure. */
export function loadPermMeta() {
  meta ??= Promise.all([
    CatalogCache.list<Rank>(db, POSITIONS),
    CatalogCache.list<Department & { id: string }>(db, DEPARTMENTS),
  ]).then(
    ([positions, departments]) => {
      for (const one of positions) {
        _posMap[one.id] = nameOfPosition(one) || one.id
        const rank = parseInt(String(one.level ?? one.bac ?? one.capBac), 10)
        if (!Number.isNaN(rank)) _posLevelMap[one.id] = rank
      }
      for (const one of departments) _deptMap[one.id] = nameOfDepartment(one) || one.id
    },
    (error: unknown) => {
      meta = undefined
      console.warn('[people]', error)
    },
  )
  return meta
}

/** Refills `allPeople`; rejects when the people cannot be read, and then keeps those it has. */
export async function loadPeople({ again = true } = {}) {
  if (!again && allPeople.length) return
  const people = await CatalogCache.list<AccountHolder>(db, PERSONNEL)
  allPeople.splice(0, allPeople.length, ...people)
  called = toldApart(allPeople, (user) => ({ name: nameOfPerson(user), code: employeeNumber(user) || user.username }))
}

const placeOf = (person: Personnel) => {
  const main = mainAssignment(person)
  return {
    position: person.position || main?.positionId || '',
    department: person.department || main?.departmentId || '',
  }
}

let called: (user: AccountHolder) => string = nameOfPerson
/** For lists from which people are chosen: with his number where somebody else has the same name. */
export const distinctName = (user: AccountHolder) => called(user)
export const positionName = (user: AccountHolder) => _posMap[placeOf(user).position] ?? placeOf(user).position
export const departmentName = (user: AccountHolder) => _deptMap[placeOf(user).department] ?? placeOf(user).department
export const departmentId = (user: AccountHolder) => placeOf(user).department
export const positionLevel = (user: AccountHolder) => _posLevelMap[placeOf(user).position]

/** Can deal with an alert. */
export const canHandleAlerts = (user: AccountHolder) =>
  canAct(user) && !('ngay_nghi_viec' in user && user.ngay_nghi_viec) && !('ngayNghi' in user && user.ngayNghi)

publish({ _permUsers: allPeople, _posMap, _posLevelMap, _deptMap, loadPermMeta })
