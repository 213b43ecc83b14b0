// What somebody may do, gathered from every place that rights follow from. Everything that asks for rights asks here.
import type { Data } from '#backend/contract'
import { levelByName } from '#backend/assistant/levels'
import { isSameUnit } from '#diemdanh/enrolment/core/roster'
import { guards, leads, reviews, seesEverybody } from '#diemdanh/core/roles'
import { ORGANISE, EDIT, HEADS, positionsOf, scopeOf } from '#nhansu/core/rights'
import { DEPARTMENTS, type Position, POSITIONS, type Team, TEAMS } from '#records/departments'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRightsDocument } from '#records/factory-rights'
import { FUEL_CATALOGS, type WalletSettings } from '#records/fuel'
import { COL, type HrAccess, type ManagerMap, type ViewGrant } from '#records/garden'
import { LAB_ASSIGNMENTS, type LabAssignment } from '#records/laboratory'
import { type AppRights, EMPLOYEE_POSITIONS, isEmployed, type Personnel, PERSONNEL } from '#records/personnel'
import { APPROVAL_SETTINGS } from '#records/quality-reports'
import type { DepartmentAccess, PositionRole, RoleDefinition, UserRoles } from '#records/rights'
import { USER_ROLES } from '#records/rights'
import { holdsOn } from '#src/chatluong/frame/core/assignments'
import { identifiers, isListed } from '#sanxuat/core/rights'
import { grantsOf } from '#sanluong/workforce/core/hr-grants'
import { applications, mayOpen } from '#utils/applications'
import type { Unit } from '#records/units'
import type { Worker } from '#records/workers'
import { today } from '#utils/dates'
import { ALL, holds, type Rights } from '#utils/rights'
import { documentId } from '#utils/text'

/** The documents as they stand, or as a commit leaves them. */
export interface Reader {
  get: (path: string) => Data | null
  find: (collection: string, field: string, operator: '==' | '>', value: unknown) => Data[]
}

const LOWEST = 9
const isId = (id: unknown): id is string => typeof id === 'string' && !!id && !id.includes('/')

/** What a position brings to whoever holds it. The names in people's own records count as long as anything reads them. */
export function ofPosition(at: Reader, id: string, place = ''): string[] {
  const position = (isId(id) ? at.get(`${POSITIONS}/${id}`) : null) as Position | null
  const rights = ofName(position?.name ?? position?.tenChucVu ?? '', place)
  for (let rank = Math.max(1, position?.level || Infinity); rank <= LOWEST; rank++) rights.push(`rank.${rank}`)
  for (const { appId, roles } of at.find('positionRoles', 'positionId', '==', id) as unknown as PositionRole[])
    rights.push(...ofRoles(at, appId, { roles: roles ?? [], scopes: { departments: ['*'] } }))
  return rights
}

function ofName(positionName: string, place = '') {
  const rights = []
  if (leads({ positionName })) rights.push('attendance.lead')
  if (reviews({ positionName })) rights.push(`attendance.review${place}`)
  if (seesEverybody({ positionName })) rights.push('attendance.all')
  if (guards({ positionName })) rights.push('own.guard')
  const level = levelByName(positionName)
  if (level) rights.push(`assistant.${level}`)
  return rights
}

function ofRoles(at: Reader, app: string, given: AppRights): string[] {
  const { roles = [], customPermissions: own } = given
  const defined = roles.flatMap(
    (role) => (at.get(`roleDefinitions/${app}_${role}`) as RoleDefinition | null)?.permissions ?? [],
  )
  const permissions = [...defined, ...(own?.granted ?? [])].filter((one) => !own?.denied?.includes(one))
  const { type, ids } = scopeOf(given)
  const places = type === 'all' || !ids.length ? [''] : ids.map((id) => `:${id}`)
  // "order:*" and "*" cover what is below them.
  const named = permissions.map((one) => `${app}.${one}`.replace(/[.:]\*$/, ''))
  const denied = (own?.denied ?? []).map((one) => `!${app}.${one}`.replace(/[.:]\*$/, ''))
  const rights = [...roles.map((role) => `role.${app}.${role}`), ...named, ...denied]
  if (app !== 'nhansu') return rights
  const may = (wanted: string) =>
    permissions.some((one) => one === wanted || one === '*' || one === `${wanted.split(':')[0]}:*`)
  if (may(EDIT)) rights.push(...(type === 'none' ? [] : places.map((place) => `people.keep${place}`)), 'people.place')
  if (may(ORGANISE)) rights.push('people.organise')
  return rights
}

/** The departments of a team's people: what the team says of itself may be missing, or changed in the same write. */
function placesOf(at: Reader, { id, department }: Team & { id: string }) {
  const places = (at.find(PERSONNEL, 'team', '==', id) as Personnel[]).map((one) => one.department ?? '')
  return new Set(places.length ? places : [department ?? ''])
}

/** The production unit somebody belongs to: by his number among the workers, else by the names of department and unit. */
function unitOf(at: Reader, { employeeCode, code, department, assignments = [] }: Personnel) {
  const number = (employeeCode || code || '').toUpperCase()
  const own = number && (at.get(`${COL.workers}/${documentId(number)}`) as Worker | null)?.idphongban
  if (own) return own
  const main = assignments.find(({ isPrimary }) => isPrimary)?.departmentName
  const name = main || (department && (at.get(`${DEPARTMENTS}/${department}`)?.name as string))
  const units = name ? (at.find(COL.doi, 'ten_doi', '>', '') as unknown as (Unit & { id: string })[]) : []
  const found = units.find(({ ten_doi }) => isSameUnit(ten_doi, name as string))
  return found && (found.idphongban || found.id)
}

const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** `person`: for an account that is about to be made. */
export function rightsOf(at: Reader, uid: string, person = at.get(`${PERSONNEL}/${uid}`) as Personnel | null): Rights {
  const rights = new Set<string>()
  const add = (...more: string[]) => more.forEach((right) => rights.add(right))
  if (!person || !isEmployed(person)) return rights
  add('staff')

  // The role in the suite: read as generously as the most generous page does.
  const role = String(person.role ?? '').toLowerCase()
  if (['admin', 'superadmin'].includes(role) || (person.isAdmin === true && role !== 'auditor')) return rights.add(ALL)
  if (role === 'auditor') return rights.add('see')
  const { department = '' } = person
  if (role === 'vpp' || role === 'manager') add(`people.keep:${department}`, 'garden.grantTeams')

  // Positions, with what is written into the person's own record.
  const further = ['userId', 'personnelId'].flatMap((field) => at.find(EMPLOYEE_POSITIONS, field, '==', uid))
  const positions = new Set([...positionsOf(person), ...further.map(({ positionId }) => String(positionId))])
  for (const id of positions) add(...ofPosition(at, id, `:${department}`))
  for (const { positionName } of person.assignments ?? []) add(...ofName(positionName ?? '', `:${department}`))

  // Teams whose head he is.
  for (const team of at.find(TEAMS, 'managerId', '==', uid) as unknown as (Team & { id: string })[])
    for (const place of placesOf(at, team)) add(`people.keep:${place}/${team.id}`)

  // Applications: roles with their scope until their last day, and what his department opens.
  const until = (at.get(`${USER_ROLES}/${uid}`) as UserRoles | null)?.appRoles
  for (const [app, given] of Object.entries(person.appRolesCache ?? {}))
    if ((until?.[app]?.expiryDate ?? '9') >= today()) add(...ofRoles(at, app, given))
  for (const application of applications) {
    const access = at.get(`appPermissions/${application.id}_department_access`) as DepartmentAccess | null
    if (mayOpen(application, { department }, access ? { [application.id]: access } : {})) add(`open.${application.id}`)
  }

  const attending = person.appRolesCache?.diemdanh?.roles ?? []
  if (attending.some((one) => /admin/i.test(one))) add('attendance')
  if (attending.some((one) => /manager|supervisor/i.test(one)))
    add('attendance.lead', 'attendance.review', 'attendance.all')

  // Whose faces his device keeps: by his number among the workers, else by the names of his department and of a unit.
  const unit = unitOf(at, person)
  if (holds(rights, 'attendance.all') || (!unit && holds(rights, 'attendance.lead'))) add('faces')
  else if (unit) add(`faces:${unit}`)

  // Lists of names.
  const factory = at.get(`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`) as FactoryRightsDocument | null
  if (isListed(identifiers(factory?.superAdmins), { ...person, id: uid })) add('factory')
  for (const [tab, flags] of Object.entries({ ...factory?.users?.[uid]?.tabs, ...factory?.users?.[uid]?.stages }))
    for (const [flag, on] of Object.entries(flags ?? {})) if (on && flag !== 'v') add(`factory:${tab}/${flag}`)
  const reports = at.get(APPROVAL_SETTINGS)
  if (list(reports?.tpknUids).includes(uid)) add('quality.approve')
  if (list(reports?.tkklUids).includes(uid)) add('quality.compile')
  for (const [indicator, uids] of Object.entries(reports?.knvByIndicator ?? {}))
    if (list(uids).includes(uid)) add(`quality.test:${indicator}`)
  const fuel = at.get(`${FUEL_CATALOGS}/vi`) as WalletSettings | null
  const station = at.get('appPermissions/nhienlieu_department_access') as DepartmentAccess | null
  const opened = station
    ? station.allowAll || station.departments?.includes(department)
    : ['vpp', 'manager'].includes(role)
  if (opened) add('fuel.station.see')
  if (fuel?.quanLy?.includes(uid)) add('fuel.manage', 'fuel.see')
  if (fuel?.xem?.includes(uid)) add('fuel.see')
  const files = grantsOf(at.get(`${COL.rights}/hr_access`) as HrAccess | null)[uid]
  for (const unit of files ? (files.scope === '*' ? [''] : files.scope.map((id) => `:${id}`)) : [])
    add(`files.keep${unit}`, ...(files!.pii ? [`files.private${unit}`] : []))
  for (const [name, right] of Object.entries({ quyen_quyhoach: 'planning.see', quyen_giamsat: 'supervision.see' })) {
    const grant = at.get(`${COL.rights}/${name}`) as ViewGrant | null
    if (grant?.users?.includes(uid) || grant?.phongban?.includes(department || '\0')) add(right)
  }
  for (const name of ['doi', 'to'])
    for (const id of (at.get(`${COL.config}/${name}_managers`) as ManagerMap | null)?.map?.[uid] ?? [])
      add(`garden.${name}:${id}`)
  if (list(at.get('itamConfig/main')?.viewerUids).includes(uid)) add('itam.view')
  // Not from `qualityPermIndex`: the server makes it after the commit. Older assignments name people by address.
  const names = new Set([uid, person.email, person.username].filter(Boolean))
  for (const name of names)
    for (const one of at.find(LAB_ASSIGNMENTS, 'userId', '==', name) as unknown as LabAssignment[])
      if (holdsOn(today(), one))
        for (const [right, on] of Object.entries(one.permissions ?? {})) if (on) add(`laboratory.${right}`)
  return rights
}

/**
 * Who knows the password of an account can act as it: until its owner has chosen one, it has no more rights over others
 * than who set it.
 */
export const within = (rights: Rights, maker: Rights): Rights =>
  maker.has(ALL)
    ? rights
    : new Set([...rights].filter((right) => /^(staff$|own\.|open\.)/.test(right) || holds(maker, right)))

// ---- nobody brings about a right that he does not hold

/** Who keeps people or the organisation gives what comes with an ordinary place; never what comes with a director's. */
const withPlace =
  /^(staff$|own\.|faces|open\.|role\.|attendance\.(lead|review)|assistant\.donvi|supervision\.|planning\.)/
export function mayGive(held: Rights, right: string) {
  if (holds(held, right)) return true
  // Heads make their people leaders of shifts and groups.
  const [, place] = /^attendance\.review:(.+)/.exec(right) ?? []
  if (place && held.has(`people.keep:${place}`)) return true
  if (/^garden\.(doi|to):/.test(right) && held.has('garden.grantTeams')) return true
  if (!['people.place', 'people.organise', 'factory'].some((one) => held.has(one))) return false
  return withPlace.test(right) || (right.startsWith('rank.') && Number(right.slice(5)) >= HEADS)
}

/** Fields of a person from which rights follow: the others change every day. */
export const decisive =
  'role isAdmin status disabled department position positionId assignments team factory username email appRolesCache roles isoRoles employeeCode code createdBy'.split(
    ' ',
  )
export const same = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b)

export interface Touched {
  collection: string
  id: string
  before: Data | null
  after: Data | null
}

/** Whatever changes here may change anybody's rights. */
export const follows = new Set<string>([
  DEPARTMENTS,
  COL.doi,
  POSITIONS,
  TEAMS,
  EMPLOYEE_POSITIONS,
  COL.config,
  COL.rights,
  LAB_ASSIGNMENTS,
  FACTORY_RIGHTS,
  FUEL_CATALOGS,
  USER_ROLES,
  'passwordsBy',
  'appConfig',
  'appPermissions',
  'positionRoles',
  'roleDefinitions',
  'itamConfig',
])

/** Collections in which a write by somebody else than an administrator may bring about rights. */
export const sources = new Set<string>([PERSONNEL, DEPARTMENTS, POSITIONS, TEAMS, EMPLOYEE_POSITIONS, COL.config])

/** The first right that these writes bring about and that the writer may not give; none: ''. */
export function gained(before: Reader, after: Reader, writer: string, mine: () => Rights, touched: Touched[]): string {
  const people = new Set<string>()
  /** To himself nobody gives what he may give to others. */
  const compare = (old: Rights, next: Rights, ranksStay: boolean, own = false) => {
    const may = own ? holds : mayGive
    for (const right of next) if (!holds(old, right) && !may(mine(), right)) return right
    // Who lowers somebody brings him within his own reach.
    if (ranksStay)
      for (const right of old)
        if (right.startsWith('rank.') && !next.has(right) && !mayGive(mine(), right)) return `-${right}`
    return ''
  }
  for (const { collection, id, before: old, after: next } of touched) {
    if (collection === PERSONNEL) {
      if (decisive.some((field) => !same(old?.[field], next?.[field]))) people.add(id)
    } else if (collection === POSITIONS) {
      // Whoever holds it: they need not be looked up.
      const found = compare(new Set(ofPosition(before, id)), new Set(ofPosition(after, id)), !!old)
      if (found) return found
    } else if (collection === TEAMS) for (const one of [old, next]) people.add(String(one?.managerId ?? ''))
    else if (collection === EMPLOYEE_POSITIONS)
      for (const one of [old, next]) people.add(String(one?.userId ?? '')).add(String(one?.personnelId ?? ''))
    else if (collection === COL.config) {
      const [was, is] = [old, next].map((one) => (one as ManagerMap | null)?.map ?? {})
      for (const uid of Object.keys({ ...was, ...is })) if (!same(was![uid], is![uid])) people.add(uid)
    }
  }
  // Whoever keeps a catalogue may gain by it himself: his own position, department or team.
  if (touched.some(({ collection }) => collection !== PERSONNEL)) people.add(writer)
  people.delete('')
  for (const uid of people) {
    const found = compare(rightsOf(before, uid), rightsOf(after, uid), true, uid === writer)
    if (found) return `${uid} ${found}`
  }
  return ''
}
