// What somebody may do, gathered from every place that rights follow from. Everything that asks for rights asks here, by
// `ask.may` or, for anybody, `rightsIn` of `./kept-rights`. What may be given to whom: `./rights-given`.
import { levelByName } from '#backend/assistant/levels'
import { ASSISTANT_RIGHTS, type AssistantRights } from '#backend/assistant/records'
import { administersAttendance, guards, leads, managesAttendance, reviews, seesEverybody } from '#diemdanh/core/roles'
import { unitsNamed } from '#diemdanh/enrolment/core/roster'
import { ISO_APP } from '#iso/core/roles'
import { EDIT, HEADS, ORGANISE, positionsOf, scopeOf } from '#nhansu/core/rights'
import { type CarbonRole, isClosed, RIGHTS_OF } from '#nortanegreen/rights'
import {
  type Department,
  DEPARTMENTS,
  type Position,
  POSITIONS,
  type Team,
  TEAMS,
  nameOfDepartment,
  nameOfPosition,
} from '#records/departments'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRightsDocument, isAtFactories } from '#records/factory-rights'
import { FUEL_CATALOGS, type WalletSettings } from '#records/fuel'
import { COL, type HrAccess, type ManagerMap, type ViewGrant } from '#records/garden'
import { LAB_ASSIGNMENTS, type LabAssignment } from '#records/laboratory'
import {
  type AppRights,
  type Assignment,
  EMPLOYEE_POSITIONS,
  type EmployeePosition,
  isEmployed,
  type Personnel,
  PERSONNEL,
  roleOf,
  mainAssignment,
  positionOf,
  employeeNumber,
} from '#records/personnel'
import { APPROVAL_SETTINGS } from '#records/quality-reports'
import type { DepartmentAccess, PositionRole, RoleDefinition, UserRoles } from '#records/rights'
import { USER_ROLES } from '#records/rights'
import { FACTORY_MANAGERS, FACTORY_SETTINGS, type FactoryManagers } from '#records/shift-schedules'
import type { Unit } from '#records/units'
import type { Worker } from '#records/workers'
import { listedIdentifiers, isListed } from '#sanxuat/core/rights'
import { grantsByAccount } from '#sanluong/workforce/core/hr-grants'
import { assignmentOn, laboratoryRights } from '#chatluong/frame/core/assignments'
import { applications, mayOpen } from '#utils/account/applications'
import { addDays, today } from '#utils/dates'
import { ALL, hasRight, type Rights } from '#utils/account/rights'
import { documentId, plainCode } from '#utils/text'
import { placeIds, type Reader } from './place-ids'

const LOWEST_RANK = 9
/** The place of who belongs to no department, in rights and in records. */
export const NOWHERE = '-'
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
export const isId = (id: unknown): id is string => typeof id === 'string' && !!id && !id.includes('/')
const at = (places: readonly string[], right: string) => places.map((place) => `${right}:${place}`)
const ranks = (level: number) =>
  Array.from({ length: LOWEST_RANK }, (_, rank) => rank + 1).flatMap((rank) => (rank >= level ? `rank.${rank}` : []))

// ---- what comes with a position

/** By the words in a position's name. `department`: whose people he reviews. */
function ofName(positionName: string, department = '') {
  const rights = []
  const places = [department || NOWHERE]
  if (leads({ positionName })) rights.push(...at(places, 'attendance.lead'), ...at(places, 'attendance.decide'))
  if (reviews({ positionName })) rights.push(...at(places, 'attendance.review'))
  if (seesEverybody({ positionName }))
    rights.push('attendance.all', 'attendance.lead', 'attendance.decide', 'attendance.review')
  if (guards({ positionName })) rights.push('own.guard')
  return rights
}

function standing(reader: Reader, id: string, department = '') {
  const position = (isId(id) ? reader.get(`${POSITIONS}/${id}`) : null) as Position | null
  const name = nameOfPosition(position)
  const chosen = reader.get(ASSISTANT_RIGHTS) as unknown as AssistantRights | null
  const level = chosen ? chosen.chucVu?.[id] : levelByName(name)
  return [...ofName(name, department), ...ranks(position?.level || Infinity), ...(level ? [`assistant.${level}`] : [])]
}

const defaultRoles = (reader: Reader, position: string) =>
  reader.find('positionRoles', 'positionId', '==', position) as unknown as PositionRole[]

// ---- what comes with a department

/** The production units behind the name of a department. */
export const unitsOf = ({ find }: Pick<Reader, 'find'>, department: string | undefined) =>
  department ? unitsNamed(find(COL.doi, 'ten_doi', '>', '') as unknown as (Unit & { id: string })[], department) : []
const codesOf = (reader: Reader, department: string | undefined) =>
  unitsOf(reader, department).map(({ id, idphongban }) => idphongban || id)

/** `granted`: the applications in which the person has a role of his own. */
function ofDepartment(reader: Reader, id: string, granted: string[] = []) {
  const department = (isId(id) ? reader.get(`${DEPARTMENTS}/${id}`) : null) as Department | null
  const rights: string[] = []
  for (const application of applications) {
    const access = reader.get(`appPermissions/${application.id}_department_access`) as DepartmentAccess | null
    if (mayOpen(application, { department: id, granted }, access ? { [application.id]: access } : {}))
      rights.push(`open.${application.id}`)
  }
  if (department?.code) rights.push(`procurement.defaults:${department.code}`)
  return [...rights, ...codesOf(reader, nameOfDepartment(department)).map((unit) => `faces:${unit}`)]
}

// ---- what roles mean in the applications

/** Those of the attendance say by their ids, or by what they allow, what they are. */
function inAttendance(roles: readonly string[], places: readonly string[] | null, may: (one: string) => boolean) {
  const approves = managesAttendance({ roles }) || may('checkin:approve')
  const sees = approves || may('report:view')
  const follows = approves || may('gps:view')
  if (!places) {
    if (administersAttendance({ roles }) || may('*')) return ['attendance']
    return [
      ...(follows ? ['attendance.lead'] : []),
      ...(sees ? ['attendance.review'] : []),
      ...(approves ? ['attendance.all', 'attendance.decide'] : []),
    ]
  }
  return [
    ...(follows ? at(places, 'attendance.lead') : []),
    ...(approves ? at(places, 'attendance.decide') : []), // who only watches the guards confirms nobody's day
    ...(sees ? at(places, 'attendance.review') : []),
  ]
}

const inGarden: Record<string, string[]> = {
  admin: ['garden', 'planning'],
  manager: ['garden.manage', 'garden.edit', 'garden.see', 'garden.grantTeams', 'planning'],
  editor: ['garden.edit', 'garden.see'],
  viewer: ['garden.see'],
}

/** A permission of an application as a right: "order:*" and "*" cover what is below them. */
const inWords = (app: string, permission: string) => `${app}.${permission}`.replace(/[.:]\*$/, '')

function ofRoles(reader: Reader, app: string, given: AppRights): string[] {
  const { roles = [], customPermissions: own } = given
  const definition = (role: string) => reader.get(`roleDefinitions/${app}_${role}`) as RoleDefinition | null
  const permissions = [...roles.flatMap((role) => definition(role)?.permissions ?? []), ...(own?.granted ?? [])].filter(
    (one) => !own?.denied?.includes(one),
  )
  const may = (wanted: string) =>
    !own?.denied?.includes(wanted) &&
    permissions.some((one) => one === wanted || one === '*' || one === `${wanted.split(':')[0]}:*`)
  const word = (one: string) => inWords(app, one)
  const rights = [
    ...roles.map((role) => `role.${app}.${role}`),
    ...permissions.map(word),
    ...(own?.denied ?? []).map((one) => `!${word(one)}`),
  ]
  const { type, ids } = scopeOf(given)
  const places = type === 'all' || (type !== 'none' && !ids.length) ? null : ids
  if (app === 'diemdanh') rights.push(...inAttendance(roles, type === 'none' ? null : places, may))
  if (app === 'sanluong') {
    rights.push(...roles.flatMap((role) => inGarden[role] ?? []))
    for (const team of given.scopes?.teams ?? []) rights.push(team === '*' ? 'garden.see' : `garden.doi:${team}`)
    if (own?.granted?.includes('giamsat:view')) rights.push('supervision.see')
    if (own?.denied?.includes('giamsat:view')) rights.push('!supervision.see')
  }
  // A closed account keeps its role.
  if (app === 'nortanegreen' && !isClosed(given))
    rights.push(...roles.flatMap((role) => (RIGHTS_OF[role as CarbonRole] ?? []).map((one) => `${app}.${one}`)))
  if (app === 'nhansu') {
    // As on its page, an empty list reaches nobody.
    const within = (right: string) => (type === 'all' ? [right] : at(ids, right))
    if (may(EDIT)) rights.push('people.place', ...within('people.keep'))
    if (may(ORGANISE)) rights.push(...within('people.organise'))
  }
  return rights
}

/** What was given to the person himself, with the default roles of his position: his own entry says where. */
function rolesHeld(reader: Reader, uid: string, person: Personnel, positions: Iterable<string>) {
  const until = (reader.get(`${USER_ROLES}/${uid}`) as UserRoles | null)?.appRoles
  const given = new Map<string, AppRights>()
  for (const [app, rights] of Object.entries(person.appRolesCache ?? {})) {
    const { expiryDate, lasting } = until?.[app] ?? {}
    if ((expiryDate || '9') >= today()) given.set(app, rights)
    else if (lasting) given.set(app, { ...rights, ...lasting })
  }
  for (const position of positions)
    for (const { appId, roles = [], departments = ['*'] } of defaultRoles(reader, position)) {
      const own = given.get(appId) ?? { scopes: { departments } }
      given.set(appId, { ...own, roles: [...new Set([...(own.roles ?? []), ...roles])] })
    }
  // Rights of accounts from before the roles.
  const { roles, isoRoles } = person as { roles?: string[]; isoRoles?: string[] }
  if (!person.appRolesCache?.[ISO_APP] && (roles ?? isoRoles))
    given.set(ISO_APP, { ...given.get(ISO_APP), roles: list(roles ?? isoRoles) as string[] })
  return given
}

// ---- lists of names

const typed = (name: unknown) => text(name).trim().toLowerCase()
/** Older records and the factories' list name people by account, address or user name, in any case. */
export const isNamed = (name: unknown, uid: string, { email, username }: Personnel) =>
  !!typed(name) && [uid, email, text(email).split('@')[0], username].map(typed).includes(typed(name))

/** A user name that two people have is nobody's. `name`: with the sign behind it. */
const isAlone = ({ find }: Reader, name: string) =>
  find(PERSONNEL, 'email', '>', name).filter(({ email }) => String(email).startsWith(name)).length < 2

/** `around`: also what begins on a later day, or ended within a week: nobody gets at a password by the last day that he sets. */
function listed(reader: Reader, uid: string, person: Personnel, around: boolean) {
  const rights: string[] = []
  const { department = '' } = person
  const factory = reader.get(`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`) as FactoryRightsDocument | null
  if (isListed(listedIdentifiers(factory?.superAdmins), { ...person, id: uid })) rights.push('factory', 'open.sanxuat')
  if (isAtFactories(factory, uid)) rights.push('open.sanxuat')
  for (const [tab, flags] of Object.entries({ ...factory?.users?.[uid]?.tabs, ...factory?.users?.[uid]?.stages }))
    for (const [flag, on] of Object.entries(flags ?? {})) if (on && flag !== 'v') rights.push(`factory:${tab}/${flag}`)

  const given = reader.get(`${FACTORY_SETTINGS}/${FACTORY_MANAGERS}`) as FactoryManagers | null
  for (const code of given?.map?.[uid] ?? []) rights.push(`factory:at/${code}`)

  const reports = reader.get(APPROVAL_SETTINGS)
  if (list(reports?.tpknUids).includes(uid)) rights.push('quality.approve')
  if (list(reports?.tkklUids).includes(uid)) rights.push('quality.compile')
  for (const [indicator, uids] of Object.entries(reports?.knvByIndicator ?? {}))
    if (list(uids).includes(uid)) rights.push(`laboratory.enters:${indicator}`)
  if (rights.some((one) => /^(quality|laboratory)\./.test(one))) rights.push('laboratory.work')

  const fuel = reader.get(`${FUEL_CATALOGS}/vi`) as WalletSettings | null
  if (fuel?.quanLy?.includes(uid)) rights.push('fuel.manage', 'fuel.see')
  if (fuel?.xem?.includes(uid)) rights.push('fuel.see')
  const station = reader.get('appPermissions/nhienlieu_department_access') as DepartmentAccess | null
  if (station ? station.allowAll || station.departments?.includes(department) : roleOf(person) === 'vpp')
    rights.push('fuel.see.station')

  const files = grantsByAccount(reader.get(`${COL.rights}/hr_access`) as HrAccess | null)[uid]
  for (const unit of files ? (files.scope === '*' ? [''] : files.scope.map((id) => `:${id}`)) : [])
    rights.push(`files.keep${unit}`, ...(files!.pii ? [`files.private${unit}`] : []))
  for (const [name, right] of Object.entries({ quyen_quyhoach: 'planning.see', quyen_giamsat: 'supervision.see' })) {
    const grant = reader.get(`${COL.rights}/${name}`) as ViewGrant | null
    if (grant?.users?.includes(uid) || grant?.phongban?.includes(department || '\0')) rights.push(right)
  }
  for (const name of ['doi', 'to'])
    for (const id of (reader.get(`${COL.config}/${name}_managers`) as ManagerMap | null)?.map?.[uid] ?? [])
      rights.push(`garden.${name}:${id}`, 'open.sanluong')
  if (list(reader.get('itamConfig/main')?.viewerUids).includes(uid)) rights.push('computers.see', 'open.itam')
  // Not from `qualityPermIndex`: the server makes it after the commit.
  const assigned = (...names: string[]) => {
    const tasks = names.flatMap(
      (name) => reader.find(LAB_ASSIGNMENTS, 'userId', '==', name) as unknown as LabAssignment[],
    )
    if (!around) return assignmentOn(today(), tasks, () => true)
    const begun = tasks.map((one) => ({ ...one, validFrom: null }))
    return assignmentOn(addDays(today(), -7), begun, () => true)
  }
  const { email = '' } = person
  const [name] = email.split('@')
  const own = assigned(uid, ...(email ? [email] : []))
  if (own) rights.push(...laboratoryRights(own))
  const older = name ? assigned(name) : undefined
  if (older && isAlone(reader, `${name}@`)) rights.push(...laboratoryRights(older, true))
  return rights
}

// ---- one person

/** The departments of a team's people: what the team says of itself may be missing, or changed in the same write. */
function placesOf(reader: Reader, { id, department }: Team & { id: string }) {
  const people = reader.find(PERSONNEL, 'team', '==', id) as Personnel[]
  const places = people.length ? people.map((one) => one.department) : [department]
  return [...new Set(places.filter((one) => !!one))] as string[]
}

const text = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '')

/** Older records hold fields of other kinds: one of them must not take all rights away. */
const sound = (person: Personnel): Personnel => ({
  ...person,
  ...(person.department !== undefined && { department: text(person.department) }),
  email: text(person.email),
  username: text(person.username),
  assignments: (list(person.assignments) as Assignment[]).flatMap((one) =>
    one && typeof one === 'object' ? { ...one, positionName: text(one.positionName) } : [],
  ),
})

const numberOf = (person: Personnel) => plainCode(text(employeeNumber(person))).toUpperCase()

/**
 * `record`: of an account that is about to be made. `generously`: also by what stands in the person's own record and by
 * roles of further positions, as some page may read it: for comparing.
 */
export function rightsOf(
  reader: Reader,
  uid: string,
  record = reader.get(`${PERSONNEL}/${uid}`) as Personnel | null,
  generously = false,
): Rights {
  const rights = new Set<string>()
  const add = (more: readonly string[]) => more.forEach((right) => rights.add(right))
  if (!record || !isEmployed(record)) return rights
  const known = sound(record)
  const person = { ...known, ...placeIds(reader, known) }
  rights.add('staff')
  const role = roleOf(person)
  if (role === 'admin') return rights.add(ALL)
  if (role === 'auditor') return rights.add('see')
  const { department = '', assignments = [] } = person
  if (role === 'vpp' && department) add([`people.keep:${department}`, 'garden.grantTeams'])

  const further = ['userId', 'personnelId'].flatMap((field) =>
    reader.find(EMPLOYEE_POSITIONS, field, '==', uid),
  ) as EmployeePosition[]
  const positions = new Set([...positionsOf(person), ...further.flatMap(({ positionId }) => positionId ?? [])])
  /** Who stands in for the head of another department leads the people there, and not those beside whom he works. */
  const placeOf = ({ departmentId }: EmployeePosition) => (isId(departmentId) ? departmentId : department)
  const first = mainAssignment(person)
  const held = [
    ...positionsOf({ ...person, assignments: [] }).map((id) => ({ id, place: department })),
    ...assignments.map((one) => ({ id: one.positionId, place: one === first ? department : placeOf(one) })),
    ...further.map((one) => ({ id: one.positionId, place: placeOf(one) })),
  ]
  for (const { id, place } of held) if (id) add(standing(reader, id, place))
  // Older records have only the name of their position.
  for (const one of assignments)
    if (generously || !isId(one.positionId) || !reader.get(`${POSITIONS}/${one.positionId}`))
      add(ofName(one.positionName ?? '', one === first ? department : placeOf(one)))

  const main = positionOf(person)
  const roles = rolesHeld(reader, uid, person, generously ? positions : main ? [main] : [])
  for (const [app, given] of roles) add(ofRoles(reader, app, given))
  const granted = [...roles].flatMap(([app, { roles: held, customPermissions: own }]) =>
    held?.length || own?.granted?.length ? app : [],
  )
  const here = ofDepartment(reader, department, granted)
  // Whose faces his device keeps: those of his unit, by his number among the workers, else by its name.
  const number = numberOf(person)
  const own = number && (reader.get(`${COL.workers}/${documentId(number)}`) as Worker | null)?.idphongban
  const named = assignments.find(({ isPrimary }) => isPrimary)
  const units = own ? [own] : named && !named.departmentId ? codesOf(reader, named.departmentName) : []
  add(units.length ? here.filter((right) => !right.startsWith('faces:')) : here)
  add(units.map((unit) => `faces:${unit}`))
  const isPlaced = units.length > 0 || here.some((right) => right.startsWith('faces:'))
  if (hasRight(rights, 'attendance.all')) rights.add('faces')
  else if (!isPlaced && hasRight(rights, `attendance.lead:${department || NOWHERE}`)) rights.add('faces.list')
  for (const right of rights) {
    const [, place] = /^attendance\.lead:(.+)/.exec(right) ?? []
    if (place && place !== department) add(ofDepartment(reader, place).filter((one) => one.startsWith('faces:')))
  }
  for (const { departmentId } of [...assignments, ...further])
    if (departmentId && departmentId !== department)
      add(ofDepartment(reader, departmentId).filter((right) => right.startsWith('procurement.')))

  for (const team of reader.find(TEAMS, 'managerId', '==', uid) as unknown as (Team & { id: string })[])
    add(placesOf(reader, team).map((place) => `people.keep:${place}/${team.id}`))
  // Without a position of his own, who keeps people counts as the head of the department.
  if (
    ![...rights].some((right) => right.startsWith('rank.')) &&
    [...rights].some((one) => one.startsWith('people.keep'))
  )
    add(ranks(HEADS))

  add(listed(reader, uid, person, generously))
  return rights
}

/**
 * What his records give somebody while he is here. Whoever leaves or pauses comes back with it: so a wrong leaving is taken back by
 * whoever has entered it.
 */
export const rightsAtWork = (
  reader: Reader,
  uid: string,
  person = reader.get(`${PERSONNEL}/${uid}`) as Personnel | null,
): Rights => rightsOf(reader, uid, person && { ...person, status: 'active', disabled: false }, true)
