// The positions that somebody holds, and the company's people, departments and positions as this page lists them.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import {
  DEPARTMENTS,
  type Department,
  type Position,
  POSITIONS,
  nameOfDepartment,
  nameOfPosition,
} from '#records/departments'
import {
  canAct,
  EMPLOYEE_POSITIONS,
  type EmployeePosition,
  isEmployed,
  type Personnel,
  PERSONNEL,
  nameOfPerson,
  positionOf,
  mainAssignment,
} from '#records/personnel'
import { CatalogCache } from '#utils/lists/catalog-cache'
import type { CurrentUser } from '#utils/current-user'
import { answered, collection, db, doc, getDoc, getDocs, query, where } from '#utils/db'
import { whenNetworkReturns } from '#utils/network'
import { me } from '#utils/me'
import { Permissions } from '#utils/account/permissions'
import { reasonOf } from '#utils/reason'
import { byText } from '#utils/text'
import { isOffline } from '#utils/documents/when-saved'
import { headsUnit, rightsBy } from './core/rights'
import {
  allDepartments,
  allPersonnel,
  allPositions,
  type Colleague,
  type HeldPosition,
  refill,
  type SupplyUser,
  userPermissions,
} from './page'

type Held = Pick<SupplyUser, 'allPositions' | 'approverDepartments' | 'positionLevel'>

/** One entry for each pair of position and department. */
function addPosition(held: Held, position: HeldPosition) {
  const { positionId, departmentId, departmentName, level } = position
  if (held.allPositions.some((one) => one.positionId === positionId && one.departmentId === departmentId)) return
  held.allPositions.push(position)
  if (level !== null) held.positionLevel = Math.min(level, held.positionLevel ?? level)
  if (!headsUnit(level)) return
  for (const one of [departmentName, departmentId])
    if (one && !held.approverDepartments.includes(one)) held.approverDepartments.push(one)
}

const posLevelMap = new Map<string, { level: number | null; name: string } | null>()

/** Some of what the person holds could not be read: an order would go under the id of the department. */
let unread = false
const missing = (error: unknown) => {
  unread ||= isOffline(error)
  return undefined
}

/** Null when there is no such position, or it cannot be read. */
async function lookupPosLevel(id?: string) {
  if (!id) return null
  if (posLevelMap.has(id)) return posLevelMap.get(id)!
  const found = await getDoc(doc(db, POSITIONS, id)).catch(missing)
  if (!found) return null
  const entry = found.data() as Position | undefined
  const known = entry ? { level: entry.level ?? null, name: nameOfPosition(entry) } : null
  posLevelMap.set(id, known)
  return known
}

async function lookupDeptName(id?: string) {
  if (!id) return null
  const entry = (await getDoc(doc(db, DEPARTMENTS, id)).catch(missing))?.data() as Department | undefined
  return nameOfDepartment(entry) || null
}

/** The main position of the record, those beside it, and their departments by name. */
async function positionsHeld(uid: string, record: Personnel) {
  const held: Held = { allPositions: [], approverDepartments: [], positionLevel: null }
  const main: EmployeePosition = {
    positionId: positionOf(record),
    departmentId: record.department || mainAssignment(record)?.departmentId,
    isPrimary: true,
  }
  const further = await Promise.all(
    ['userId', 'personnelId'].map((field) =>
      getDocs(query(collection(db, EMPLOYEE_POSITIONS), where(field, '==', uid)))
        .then((found) => answered(found).docs.map((one) => one.data() as EmployeePosition))
        .catch((error: unknown) => missing(error) ?? []),
    ),
  )
  const all = [main, ...(record.assignments ?? []), ...further.flat()].filter((one) => one.positionId)
  const known = await Promise.all(
    all.map(async (one): Promise<HeldPosition> => {
      const [position, department] = await Promise.all([
        lookupPosLevel(one.positionId),
        one.departmentName || lookupDeptName(one.departmentId),
      ])
      return {
        positionId: one.positionId!,
        positionName: position?.name || one.positionName || '',
        departmentId: one.departmentId ?? '',
        departmentName: department ?? '',
        isPrimary: !!one.isPrimary,
        level: position?.level ?? null,
      }
    }),
  )
  for (const one of known) addPosition(held, one)
  return held
}

/** Names, positions and rights of who is here, into `user`. */
export async function learnDuties(user: CurrentUser) {
  unread = false
  const [held, departmentName] = await Promise.all([
    positionsHeld(user.uid, user),
    lookupDeptName(user.department),
    // For which departments a position decides.
    Permissions.loadPositionBasedRoles(db).then(() => Permissions.mergePositionRolesIntoCache()),
  ])
  const positionName = held.allPositions.find(({ isPrimary }) => isPrimary)?.positionName ?? ''
  Object.assign(user, held, { departmentName: departmentName || user.department || '', positionName })
  Object.assign(userPermissions, rightsBy(Permissions.may, held.positionLevel))
  redraw()
}
/** Reads again what could not be read before. False: still not. */
export async function knowsDuties() {
  if (unread && me.record) await learnDuties(me.record)
  return !unread
}
whenNetworkReturns(knowsDuties)

/** Since the page was opened the person may have moved, or his department may have got another name. */
export async function learnAnew() {
  const user = me.record
  const record = user && ((await getDoc(doc(db, PERSONNEL, user.uid))).data() as Personnel | undefined)
  if (record) await learnDuties(Object.assign(user, { department: record.department }))
}

let loading: Promise<boolean> | undefined

/** Fills `allPersonnel`, `allDepartments` and `allPositions`; a tab that needs them awaits it. False: not loaded. */
export function loadPersonnelData(): Promise<boolean> {
  return (loading ??= read().then((done) => {
    if (!done) loading = undefined
    return done
  }))
}

/** The next one reads them again: for tests, which bring their own people. */
export const forgetPersonnelData = () => void (loading = undefined)

async function read() {
  try {
    const [people, departments, positions] = await Promise.all([
      CatalogCache.list<Personnel>(db, PERSONNEL),
      CatalogCache.list<Department>(db, DEPARTMENTS),
      CatalogCache.list<Position>(db, POSITIONS),
    ])
    const name = byText((one: { name: string }) => one.name)
    refill(allDepartments, departments.map((one) => ({ ...one, name: nameOfDepartment(one) })).sort(name))
    refill(allPositions, positions.map((one) => ({ ...one, name: nameOfPosition(one) })).sort(name))
    const named = (list: { id: string; name: string }[], id = '') => list.find((one) => one.id === id)?.name ?? id
    // In some older records the name of the department stands in the place of its id.
    const isUnit = (place?: string) => allDepartments.some(({ id }) => id === place)
    const colleague = ({ id, status, ...one }: Personnel & { id: string }): Colleague => ({
      id,
      name: nameOfPerson(one),
      department: named(allDepartments, one.department),
      departmentId: isUnit(one.department) ? one.department! : '',
      position: named(allPositions, positionOf(one)),
      status,
      cannotAct: !canAct({ status, ...one }),
    })
    refill(allPersonnel, people.filter(isEmployed).map(colleague))
    console.debug('[VPP]', allPersonnel.length, allDepartments.length, allPositions.length)
    redraw()
    return true
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi tải dữ liệu nhân sự: ${reasonOf(error)}`, 'error')
    return false
  }
}

type Unit = (typeof allDepartments)[number]
const unitAbove = ({ parentId }: Unit) => allDepartments.find(({ id }) => id === parentId)?.name

/** By which departments of one name are told apart: shifts of several factories also have the same codes. */
export function codeOfUnit(departmentId: string) {
  const unit = allDepartments.find(({ id }) => id === departmentId)
  if (!unit) return departmentId
  const namesakes = allDepartments.filter((one) => one !== unit && one.name === unit.name)
  const own = [({ code }: Unit) => code, unitAbove].find(
    (mark) => mark(unit) && namesakes.every((one) => mark(one) !== mark(unit)),
  )
  return own?.(unit) ?? departmentId
}

/** For a filter: `<select>${choices(departmentNames(), chosen, '-- Tất cả đơn vị --')}` */
export const departmentNames = () => allDepartments.map(({ name }) => name).filter(Boolean)
