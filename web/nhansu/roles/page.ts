// What all tabs of the role page share: everything that is stored about rights, read together, and its names.
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import {
  byName,
  type DepartmentRow,
  type Employee,
  employeeOf,
  type FactoryRow,
  isOut,
  type PositionRow,
  positionsByPerson,
  type Row,
  type TeamRow,
} from '#nhansu/core/people'
import { sortByOrder } from '#nhansu/core/units'
import { DEPARTMENTS, FACTORIES, POSITIONS, TEAMS, nameOfDepartment, nameOfPosition } from '#records/departments'
import { COL } from '#records/garden'
import { EMPLOYEE_POSITIONS, type EmployeePosition, type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import {
  type DepartmentAccess,
  PERMISSION_LOG,
  PERMISSION_REQUESTS,
  type PositionRole,
  type RightsAction,
  type RightsChange,
  type RightsRequest,
  type RoleDefinition,
  USER_ROLES,
  type UserRoles,
} from '#records/rights'
import type { Unit } from '#records/units'
import { addDoc, collection, db, serverTimestamp } from '#utils/db'
import { toldApart } from '#utils/lists/namesakes'
import { readMany } from '#utils/lists/whole-collection'
import { buildRightsMap, mayUse, positionsOf, type RightsMap } from './core/rights-map'

export interface Application {
  id: string
  icon: string
  name: string
  /** Everybody uses it until its departments are named. */
  open: boolean
}

/** The applications that this page administers; the page names them at its start. */
export const applications: Application[] = []

export const page = {
  state: 'loading' as 'loading' | 'ready' | 'failed',
  /** Neither gone nor deleted. */
  users: [] as Employee[],
  definitions: [] as RoleDefinition[],
  grants: [] as Row<UserRoles>[],
  departments: [] as DepartmentRow[],
  teams: [] as TeamRow[],
  factories: [] as FactoryRow[],
  /** Production teams of the gardens. */
  units: [] as Row<Unit>[],
  positions: [] as PositionRow[],
  positionRoles: [] as PositionRole[],
  access: new Map<string, DepartmentAccess>(),
  requests: [] as Row<RightsRequest>[],
  /** The positions of each person. */
  held: new Map<string, readonly string[]>(),
  rights: new Map() as RightsMap,
}

const ENDING = '_department_access'

async function rows<Fields>(name: string, ...conditions: [string, '==', string][]) {
  const found = await readMany<Fields>(collection(db, name), conditions)
  return found.map(({ id, data }) => ({ ...data, id }))
}

let run = 0

/**
 * All of it or nothing: what could not be read must neither look empty nor be saved over.
 */
export async function loadAll() {
  const mine = ++run
  page.state = 'loading'
  redraw()
  try {
    const [
      people,
      definitions,
      grants,
      departments,
      teams,
      factories,
      access,
      requests,
      positions,
      defaults,
      entries,
      units,
    ] = await Promise.all([
      rows<Personnel>(PERSONNEL),
      rows<RoleDefinition>('roleDefinitions'),
      rows<UserRoles>(USER_ROLES),
      rows<DepartmentRow>(DEPARTMENTS),
      rows<TeamRow>(TEAMS),
      rows<FactoryRow>(FACTORIES),
      rows<DepartmentAccess>('appPermissions'),
      rows<RightsRequest>(PERMISSION_REQUESTS, ['status', '==', 'pending']),
      rows<PositionRow>(POSITIONS),
      rows<PositionRole>('positionRoles'),
      rows<EmployeePosition>(EMPLOYEE_POSITIONS),
      rows<Unit>(COL.doi),
    ])
    if (mine !== run) return // a later one brings newer rows
    const ofPerson = positionsByPerson(entries)
    const users = people
      .filter((one) => one.status !== 'deleted' && !isOut(one))
      .map((one: Row<Personnel & Partial<Employee>>) =>
        employeeOf(one, ofPerson.get(one.id) ?? one.concurrentPositions),
      )
      .sort(byName)
    const held = new Map(users.map((user) => [user.id, positionsOf(user, [])]))
    called = toldApart<Personnel>(users, (one) => ({ name: nameOfPerson(one), code: one.employeeCode || one.username }))
    Object.assign(page, {
      state: 'ready',
      users,
      definitions,
      grants,
      teams,
      factories,
      requests,
      held,
      units,
      departments: sortByOrder(departments),
      positions: positions.sort((a, b) => (a.level || 999) - (b.level || 999)),
      positionRoles: defaults,
      access: new Map(access.map((one) => [one.appId || one.id.replace(ENDING, ''), one])),
      rights: buildRightsMap(grants, users, held, defaults),
    })
  } catch (error) {
    if (mine === run) page.state = 'failed'
    throw error
  } finally {
    redraw()
  }
}

/** After every change. */
export const refresh = () =>
  loadAll().catch((error: unknown) => {
    console.error('[rights]', error)
    showToast(`Lỗi nạp dữ liệu: ${reasonOf(error)}`, 'error')
  })

export const failed = (error: unknown) => {
  console.error('[rights]', error)
  showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  return false
}

// ---- names

export const appName = (id: string) => applications.find((one) => one.id === id)?.name ?? id
export const appIcon = (id: string) => applications.find((one) => one.id === id)?.icon ?? '📱'
export const appChoices = () => applications.map(({ id, icon, name }) => ({ value: id, label: `${icon} ${name}` }))
export const rolesOf = (appId: string) => page.definitions.filter((one) => one.appId === appId)
export const roleName = (appId: string, role: string) =>
  rolesOf(appId).find(({ roleId }) => roleId === role)?.roleName || role
let called: (user: Personnel) => string = nameOfPerson
/** With his number where somebody else has the same name: rights must not go to the other one. */
export const userName = (user: Personnel | undefined) => (user ? called(user) : '')
export const userById = (id: string | undefined) => page.users.find((one) => one.id === id)
export const deptName = (id: string | undefined) => nameOfDepartment(page.departments.find((one) => one.id === id))
/** Shifts of different factories have the same names. */
export const unitName = (one: DepartmentRow) => {
  const factory = page.factories.find(({ id }) => id === one.factory)?.name
  return factory && factory !== nameOfDepartment(one) ? `${nameOfDepartment(one)} (${factory})` : nameOfDepartment(one)
}
export const posName = (id = '') => nameOfPosition(page.positions.find((one) => one.id === id)) || id

/** May the people of a department use the application? */
export const deptCanUseApp = (department: string | undefined, appId: string) =>
  mayUse(page.access.get(appId), department, applications.find(({ id }) => id === appId)?.open ?? true)

/** People whose grants hold the role; those of positions do not count. */
export const holdersOf = ({ appId, roleId }: RoleDefinition) =>
  page.grants.filter(({ appRoles }) => appRoles?.[appId]?.roles?.includes(roleId)).length

/** Grants outlast a deleted role: who gets a new one of the same id at once, in words; '' for nobody. */
export function heirsOf(appId: string, roleId: string) {
  const people = page.users.filter(
    ({ id, role }) => role !== 'admin' && page.rights.get(id)?.[appId]?.roles.includes(roleId),
  )
  const positions = page.positionRoles.filter((one) => one.appId === appId && one.roles?.includes(roleId))
  const more = people.length > MAX_NAMED ? [`${people.length - MAX_NAMED} người nữa`] : []
  const names = [...people.slice(0, MAX_NAMED).map(userName), ...more]
  return [...names, ...positions.map(({ positionId }) => `chức vụ ${posName(positionId)}`)].join(', ')
}
const MAX_NAMED = 5

/** The change stands, also when its entry cannot be written. */
export async function logAudit(
  action: RightsAction,
  appId: string,
  target: RightsChange['target'],
  changes: RightsChange['changes'] = {},
) {
  const { id = '', email = '' } = me.record ?? {}
  const entry = { action, actor: { userId: id, email, name: me.name }, appId, target, changes, ip: 'admin-v2' }
  try {
    await addDoc.later(collection(db, PERMISSION_LOG), { ...entry, timestamp: serverTimestamp() } satisfies object)
  } catch (error) {
    console.warn('[rights] log', error)
  }
}
