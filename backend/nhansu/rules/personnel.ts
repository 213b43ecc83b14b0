// The people of the company, their private data, sessions and rights.
import {
  DEPARTMENTS,
  type Department,
  FACTORIES,
  POSITIONS,
  type Team,
  TEAMS,
  TEAMS_FIELDS,
  nameOfDepartment,
} from '#records/departments'
import { factories } from '#records/factories'
import {
  canAct,
  EMPLOYEE_POSITIONS,
  type EmployeePosition,
  isEmployed,
  type Personnel,
  PERSONNEL,
  type PersonnelPrivate,
  roleOf,
  nameOfPerson,
  employeeNumber,
} from '#records/personnel'
import { isPhone, PERSONNEL_FIELDS, PRIVATE_LIFE } from '#records/personnel-fields'
import { PERMISSION_LOG, PERMISSION_REQUESTS, type RightsChange, USER_ROLES } from '#records/rights'
import { twins } from '#backend/rules/codes'
import { isDriver } from '#backend/danduong/rules/drivers'
import { isFactoryAdmin } from '#backend/sanxuat/rules/factory-rights'
import { PAGE_VISITS } from '#records/sessions'
import { keepsPeople, keepsPositions, organises } from './hr-rights'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { fullNames } from '#backend/rules/names'
import { changed, colleagues, isAdmin, isOwn, seesAll } from '#backend/rules/people'
import { holdsAll, insist } from '#backend/rules/refusal'
import { codeKey, isDocumentId, spellings } from '#utils/text'
import { keepsUnitPeople } from './unit-people'
import { accountAt } from '#backend/rules/workplace'

type Known = Personnel & { id?: unknown }
/** Others with one of these values: people are found as they were before, so with those of the same commit. */
const others = (ask: Ask, field: 'employeeCode' | 'code' | 'username' | 'email', values: readonly string[]) =>
  [...values.flatMap((one) => ask.find(PERSONNEL, field, '==', one)), ...ask.stored(PERSONNEL)].filter(
    ({ id }) => id !== ask.id,
  ) as Known[]

/** Older records have it in `code`. */

/** The attendance finds people by it, in capitals. */
function hasOwnNumber(ask: Ask<Personnel>) {
  const { doc: before, next } = ask
  const code = next && isEmployed(next) && employeeNumber(next)
  if (!code || (before && isEmployed(before) && employeeNumber(before) === code)) return true
  const taken = (['employeeCode', 'code'] as const)
    .flatMap((field) => others(ask, field, spellings(code)))
    .find((one) => isEmployed(one) && codeKey(employeeNumber(one)) === codeKey(code))
  return insist(!taken, `Mã NV ${code} đã là của ${(taken && nameOfPerson(taken)) || 'người khác'}.`)
}

/** Lists and colleagues name people by these, too. */
const hasOwnNames = (ask: Ask<Personnel>) =>
  (['username', 'email'] as const).every((field) => {
    const name = ask.next?.[field] ?? ''
    const small = name.toLowerCase()
    if (!name || name === ask.doc?.[field]) return true
    const isTaken = others(ask, field, [name, small]).some((one) => String(one[field] ?? '').toLowerCase() === small)
    return insist(!isTaken, `${name} đã là tên đăng nhập của người khác.`)
  })

/** Departments are merged while somebody is away: in the former one nobody would find him. */
function hasPlace({ doc: before, next, get }: Ask<Personnel>) {
  const place = next?.department
  const comesBack = !!before && !!next && !isEmployed(before) && isEmployed(next)
  const isThere = !comesBack || !place || (isDocumentId(place) && get(`${DEPARTMENTS}/${place}`))
  return insist(isThere, 'Phòng ban cũ của người này không còn. Chọn phòng ban hiện nay trước.')
}

const administers = (person: Personnel | null) => !!person && canAct(person) && roleOf(person) === 'admin'
/** Nobody could make another one. */
function leavesAdministrator({ id, doc: before, next, find, after }: Ask<Personnel>) {
  if (!administers(before) || administers(next)) return true
  const all = [...find(PERSONNEL, 'role', '==', 'admin'), ...find(PERSONNEL, 'isAdmin', '==', true)]
  return insist(
    all.some((one) => one.id !== id && administers(after(`${PERSONNEL}/${String(one.id)}`))),
    'Phải còn ít nhất một quản trị viên đang làm việc. Hãy giao vai trò cho người khác trước.',
  )
}

/** Why a person's record is refused, whoever writes it. */
const keepsPerson = holdsAll<Ask<Personnel>>({
  'no colleague has his number': hasOwnNumber,
  'nobody else signs in by his names': hasOwnNames,
  'his telephone number can be called': ({ doc: before, next }) =>
    insist(!next?.phone || next.phone === before?.phone || isPhone(next.phone), 'Số điện thoại chỉ gồm chữ số.'),
  'who comes back comes into a department that is there': hasPlace,
  'an administrator is left': leavesAdministrator,
})

const named = ({ earlier }: Ask) =>
  fullNames.flatMap((name) => earlier(PERSONNEL, name, '>', '') as unknown as (Personnel & { id: string })[])

/** The signing service finds people by their card: with a colleague's one would have his signature asked for. */
function hasOwnCard(ask: Ask) {
  const { above, doc, next, get } = ask
  const card = (next as PersonnelPrivate | null)?.cccd
  if (!card || card === doc?.cccd) return true
  const isTaken = named(ask).some(
    (one) => one.id !== above.uid && canAct(one) && get(`${PERSONNEL}/${one.id}/private/info`)?.cccd === card,
  )
  return insist(!isTaken, 'Số CCCD này đang ở hồ sơ của người khác: xem lại số, hoặc nhờ phòng nhân sự.')
}

/** What everybody keeps up to date about themselves. */
const ownFields = new Set(
  `phone personalEmail dateOfBirth gender maritalStatus placeOfBirth ethnicity religion permanentAddress currentAddress
  emergencyContact photoUrl lastLogin lastLoginDevice updatedAt updatedBy`.split(/\s+/),
)

// ---- the factories' own administrators: they keep the people and departments of the factories, and nobody else's rights

const ofFactory = (department: Department | null | undefined) =>
  !!department && (!!department.factory || !!department.parentId || Object.hasOwn(factories, department.code ?? ''))

const keptByFactory = new Set(
  'hoTen name factory department position positionId assignments phone status disabled updatedAt'.split(' '),
)
const ofNewPeople = new Set([...keptByFactory, 'username', 'email', 'role', 'createdAt'])

/** The factories' page lists nobody else. Older records name their department. */
const isOfFactory = ({ get, find }: Ask, { factory, department = '' }: Personnel) =>
  !!factory ||
  ofFactory(get(`${DEPARTMENTS}/${department}`)) ||
  (!!department && find(DEPARTMENTS, 'name', '==', department).some(ofFactory))

/** Without a way to more rights: a department opens applications, a role everything. */
function keepsFactoryPeople(ask: Ask): boolean {
  const { doc, get } = ask
  const [before, next] = [doc as Personnel | null, ask.next as Personnel | null]
  if (!next || !isFactoryAdmin(ask) || isOwn(ask)) return false
  const names = changed(ask)
  const moved = names.includes('department') && !!next.department
  if (moved && !ofFactory(get(`${DEPARTMENTS}/${next.department}`))) return false
  if (before && !isOfFactory(ask, before)) return false
  if (!before) return next.role === 'user' && names.every((name) => ofNewPeople.has(name))
  const higher = ['admin', 'auditor'].includes(roleOf(before))
  // Nobody comes back this way.
  const back = (names.includes('status') || names.includes('disabled')) && isEmployed(next)
  return !higher && !back && names.every((name) => keptByFactory.has(name))
}

/** People who lose their department, position or team lose what follows from it, and nobody sees why. */
const isFree = (ask: Ask, ...fields: ('department' | 'position' | 'positionId' | 'team' | 'factory')[]) =>
  !!ask.next ||
  insist(
    !fields.some((field) => (ask.find(PERSONNEL, field, '==', ask.id) as Personnel[]).some(isEmployed)),
    'Còn người đang thuộc mục này. Chuyển họ sang chỗ khác rồi xóa.',
  )

/** Nobody holds it beside his main position. */
function isNotHeld(ask: Ask, field: 'departmentId' | 'positionId') {
  const held = ask.next ? [] : (ask.find(EMPLOYEE_POSITIONS, field, '==', ask.id) as EmployeePosition[])
  const people = held.flatMap(({ userId, personnelId }) => {
    const person = accountAt(ask.get, userId || personnelId)
    return person && isEmployed(person) ? nameOfPerson(person) : []
  })
  return insist(
    !people.length,
    `${[...new Set(people)].join(', ')} còn kiêm nhiệm ở đây. Xóa chức vụ kiêm nhiệm đó trước.`,
  )
}

/** Teams, shifts and departments would belong to nothing that anybody finds. */
function hasNoneBelow(ask: Ask, ...places: [collection: string, field: string][]) {
  const below = ask.next ? [] : places.flatMap(([collection, field]) => ask.find(collection, field, '==', ask.id))
  const names = below.map(({ name, id }) => String(name || id)).join(', ')
  return insist(!below.length, `Còn ${names} thuộc mục này. Xóa hoặc chuyển sang chỗ khác trước.`)
}

/** Purchases take a department's signers by its code. Shifts of two factories share theirs. */
function hasOwnCode(ask: Ask) {
  const place = ({ factory, parentId }: Department) => `${factory || ''}/${parentId || ''}`
  const twin = (twins(ask, DEPARTMENTS, 'code', true) as (Department & { id?: unknown })[]).find(
    (one) => one.id !== ask.id && place(one) === place(ask.next!),
  )
  return insist(!twin, `Mã ${twin?.code} đã là của ${nameOfDepartment(twin) || 'phòng ban khác'}.`)
}

const catalog = { read: colleagues, write: isAdmin }
const kept = (write: Rule['write']): Rule => ({ ...catalog, write })

export const rules: Rules = {
  categoryPersonnel: {
    holds: PERSONNEL_FIELDS,
    closed: {
      fields: PRIVATE_LIFE,
      to({ caller, may }) {
        if (may('people.keep')) return true
        const some = may('people.keep:*')
        return (id, field) =>
          id === caller?.uid || (some && may(`people.keep:${String(field('department'))}/${String(field('team'))}`))
      },
    },
    read: colleagues,
    outsiders: { read: isOwn }, // that he has left, or is not known yet
    // Rights are given by the server's functions only.
    write: (ask: Ask<Personnel>) =>
      (isAdmin(ask)
        ? !ask.next || !changed(ask).includes('appRolesCache')
        : keepsPeople(ask) ||
          keepsFactoryPeople(ask) ||
          keepsUnitPeople(ask) ||
          (isOwn(ask) && !!ask.doc && !!ask.next && changed(ask).every((name) => ownFields.has(name)))) &&
      keepsPerson(ask),
  },
  'categoryPersonnel/{uid}/private': {
    read: (ask) => ask.caller?.uid === ask.above.uid || isAdmin(ask),
    write: (ask) => isAdmin(ask) || (ask.caller?.uid === ask.above.uid && hasOwnCard(ask)),
  },
  users: {
    // Older records may lie under another id: then the e-mail tells whose they are. Anybody can sign up under a free one.
    read: (ask) => isAdmin(ask) || ask.doc?.email === ask.caller!.email || isOwn(ask),
    write: isAdmin,
    outsiders: { read: isOwn },
  },
  user_sessions: { read: isOwn, write: isOwn, auditorsToo: true, outsiders: isOwn },
  [PAGE_VISITS]: { read: isAdmin, write: (ask) => !ask.doc && ask.next?.userId === ask.caller?.uid },
  roleDefinitions: catalog,
  positionRoles: catalog,
  appPermissions: catalog,
  // Written by the server's functions, together with what the pages read.
  [USER_ROLES]: { read: (ask) => seesAll(ask) || isOwn(ask), write: () => false },
  [PERMISSION_LOG]: {
    read: seesAll,
    write: (ask) => isAdmin(ask) && !ask.doc && (ask.next as RightsChange | null)?.actor?.userId === ask.caller?.uid,
  },
  [PERMISSION_REQUESTS]: {
    read: (ask) => seesAll(ask) || ask.doc?.requesterId === ask.caller?.uid,
    write: (ask) =>
      isAdmin(ask) || (!ask.doc && ask.next?.requesterId === ask.caller?.uid && ask.next?.status === 'pending'),
  },
  [DEPARTMENTS]: kept(
    (ask) =>
      (organises(ask, ask.doc ? ask.id : undefined) ||
        (isFactoryAdmin(ask) && [ask.doc, ask.next].every((one) => !one || ofFactory(one as Department)))) &&
      isFree(ask, 'department') &&
      isNotHeld(ask, 'departmentId') &&
      hasNoneBelow(ask, [TEAMS, 'department'], [DEPARTMENTS, 'parentId']) &&
      hasOwnCode(ask),
  ),
  [POSITIONS]: kept(
    (ask) =>
      (isFactoryAdmin(ask) || organises(ask)) && isFree(ask, 'position', 'positionId') && isNotHeld(ask, 'positionId'),
  ),
  [TEAMS]: {
    holds: TEAMS_FIELDS,
    ...kept(
      (ask) =>
        [ask.doc, ask.next].every((team) => !team || organises(ask, (team as Team).department)) && isFree(ask, 'team'),
    ),
  },
  [FACTORIES]: {
    ...kept((ask) => organises(ask) && isFree(ask, 'factory') && hasNoneBelow(ask, [DEPARTMENTS, 'factory'])),
    outsiders: isDriver, // there they unload
  },
  [EMPLOYEE_POSITIONS]: kept(keepsPositions),
}
