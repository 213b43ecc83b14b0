// The people of the company as the garden page names them: in permission dialogs, alert routing, access grants.
import { canAct, type Personnel, PERSONNEL } from '#records/personnel'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db } from '#utils/db'
import { publish } from '#utils/modules'
import { toldApart } from '#utils/lists/namesakes'

export type AccountHolder = Personnel & { id: string }

interface Named {
  id: string
  name?: string
  tenChucVu?: string
  tenDonVi?: string
  ten?: string
  level?: unknown
  bac?: unknown
  capBac?: unknown
}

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
    CatalogCache.list<Named>(db, 'categoryPositions'),
    CatalogCache.list<Named>(db, 'categoryDepartments'),
  ]).then(
    ([positions, departments]) => {
      for (const { id, name, tenChucVu, ten, level, bac, capBac } of positions) {
        _posMap[id] = name || tenChucVu || ten || id
        const rank = parseInt(String(level ?? bac ?? capBac), 10)
        if (!Number.isNaN(rank)) _posLevelMap[id] = rank
      }
      for (const { id, name, tenDonVi, ten } of departments) _deptMap[id] = name || tenDonVi || ten || id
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
  called = toldApart(allPeople, (user) => ({ name: personName(user), code: employeeNumber(user) || user.username }))
}

const placeOf = ({ position, department, assignments = [] }: Personnel) => {
  const main = assignments.find(({ isPrimary }) => isPrimary) ?? assignments[0]
  return { position: position || main?.positionId || '', department: department || main?.departmentId || '' }
}

export const personName = ({ hoTen, name, username, id }: AccountHolder) => hoTen || name || username || id
export const employeeNumber = ({ employeeCode, code }: AccountHolder) => employeeCode || code
let called = personName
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
