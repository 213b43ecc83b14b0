// What the administration, and the heads of departments and teams, do to other people's sign-in accounts.
import { IdentityError } from '#backend/identity/contract'
import { isAdmin } from '#backend/rules/people'
import { readerOf, rightsIn } from '#backend/rules/kept-rights'
import { mayGive, standingOf } from '#backend/rules/rights-given'
import { rightsAtWork } from '#backend/rules/rights-of'
import { findIn, peopleKeeper } from '#backend/nhansu/rules/unit-people'
import type { Backend } from '#backend/services'
import { mayBecome, mayKeep } from '#legacy/personnel/rights'
import { SHORTEST_PASSWORD } from '#nhansu/constants'
import { assignmentsOf } from '#nhansu/core/people'
import { DEPARTMENTS, POSITIONS } from '#records/departments'
import { type GlobalRole, type Personnel, PERSONNEL } from '#records/personnel'
import { isPhone } from '#records/personnel-fields'
import { instantOf } from '#utils/dates'
import { accountEmail } from '#utils/account/identity'
import { settings } from '#utils/settings'
import {
  adminsOnly,
  askerOf,
  type Call,
  callable,
  FunctionError,
  plainRequest,
  sentText,
  writersOnly,
} from '#backend/functions/registry'
import { checkNoDriver } from '#backend/profile/functions/sign-in'

function checkedPassword(value: unknown) {
  const password = typeof value === 'string' ? value : ''
  if (password.length < SHORTEST_PASSWORD)
    throw new FunctionError('INVALID_ARGUMENT', `Mật khẩu ≥ ${SHORTEST_PASSWORD} ký tự`)
  return password
}

/** A new password also ends a pause after wrong ones, and every session of the account. */
async function setPassword({ identity }: Backend, by: string, uid: string, password: string, check?: () => void) {
  if (!identity.getUser(uid)) throw new FunctionError('NOT_FOUND', 'Người này chưa có tài khoản đăng nhập.')
  await identity.updateUser(uid, { password, lockedUntil: 0, passwordBy: by === uid ? undefined : by }, check)
  return { success: true }
}

plainRequest('hrSetUserPasswordHttp', adminsOnly, async ({ data, backend, caller }) => {
  const uid = sentText(data.uid, 200)
  const password = checkedPassword(data.newPassword)
  if (!uid) throw new FunctionError('INVALID_ARGUMENT', 'Thiếu tài khoản đích')
  return setPassword(backend, caller.uid, uid, password)
})

export function holdersOf({ documents }: Call['backend'], cccd: string): string[] {
  if (!/^\d{12}$/.test(cccd)) return []
  const found = documents.list('private', { group: true, where: [['cccd', '==', cccd]] })
  return found.flatMap(({ path }) => {
    const [collection, uid] = path.split('/')
    return collection === PERSONNEL ? uid! : [] // files of workers have such a part, too
  })
}
/** Accounts whose private part has this identity card. */
callable('holdersOfCard', adminsOnly, ({ data, backend }) => holdersOf(backend, sentText(data.cccd, 20)))

const MOST_CARDS = 5000
/** The same for a whole list, in its order. */
callable('holdersOfCards', adminsOnly, ({ data, backend }) =>
  (Array.isArray(data.cards) ? data.cards : [])
    .slice(0, MOST_CARDS)
    .map((card) => holdersOf(backend, sentText(card, 20))),
)

// ---- the older personnel list

const refuse = () => {
  throw new FunctionError('PERMISSION_DENIED', 'Bạn không có quyền làm việc này với người này. Hãy nhờ quản trị viên.')
}

function keeping(call: Call) {
  return peopleKeeper({ ...askerOf(call), find: findIn(call.backend.documents) }) ?? refuse()
}

const rightsAs = ({ backend: { store } }: Call, id: string, person: Personnel) =>
  rightsAtWork(readerOf(store), id, person)

function checkReset(call: Call, id: string) {
  const person = id && !id.includes('/') ? call.backend.documents.get<Personnel>(`${PERSONNEL}/${id}`) : null
  if (!person) throw new FunctionError('NOT_FOUND', 'Không tìm thấy nhân sự')
  const { me, teams, levelOf } = keeping(call)
  if (!mayKeep(me, teams, { ...person, id }, levelOf)) refuse()
  const { identity } = call.backend
  const { email = '', claims = {} } = identity.getUser(id) ?? {}
  checkNoDriver(call, email, 'đặt lại mật khẩu') // some drive beside their work
  if (isAdmin(askerOf(call))) return
  // Who sets a password can sign in with it. Also one who leads just as they do: he may be a colleague of his own making.
  if (identity.isGuarded(id) || standingOf(rightsAs(call, id, person)))
    throw new FunctionError(
      'PERMISSION_DENIED',
      'Người này giữ chức vụ quản lý (hoặc vừa thôi giữ). Hãy nhờ quản trị viên đặt lại mật khẩu.',
    )
  // Whoever keeps people may enter one under the id of any account.
  if (Object.keys(claims).length)
    throw new FunctionError(
      'PERMISSION_DENIED',
      'Tài khoản này là của đối tác hoặc trạm cân: nhờ quản trị viên đặt lại mật khẩu.',
    )
}

callable('resetPersonnelPassword', writersOnly, (call) => {
  const id = sentText(call.data.personnelId, 200)
  const check = () => checkReset(call, id)
  check()
  return setPassword(call.backend, call.caller.uid, id, checkedPassword(call.data.newPassword), check)
})

const ROLES = ['admin', 'vpp', 'user']
const fields = ['hoTen', 'phone', 'department', 'position', 'team', 'factory'] as const

function newPerson(call: Call) {
  const { data } = call
  const username = sentText(data.username, 100).toLowerCase().replace(`@${settings.mailDomain}`, '')
  if (!/^[\w.-]{2,64}$/.test(username)) throw new FunctionError('INVALID_ARGUMENT', 'Tên đăng nhập không hợp lệ')
  const role = sentText(data.role) || 'user'
  if (!ROLES.includes(role)) throw new FunctionError('INVALID_ARGUMENT', 'Vai trò không hợp lệ')
  const typed = Object.fromEntries(fields.map((name) => [name, sentText(data[name], 200)])) as Record<
    (typeof fields)[number],
    string
  >
  if (!typed.hoTen) throw new FunctionError('INVALID_ARGUMENT', 'Thiếu họ tên')
  if (!isPhone(typed.phone)) throw new FunctionError('INVALID_ARGUMENT', 'Số điện thoại chỉ gồm chữ số')
  const person = { ...typed, username, role: role as GlobalRole }

  const { me, teams, levelOf } = keeping(call)
  if (!isAdmin(askerOf(call)) && !mayBecome(me, teams, person, levelOf)) refuse()
  // Lists of names may hold this one already.
  const mine = rightsIn(call.backend.store, call.caller.uid)
  if ([...rightsAs(call, '-', { ...person, email: accountEmail(username) })].some((right) => !mayGive(mine, right)))
    throw new FunctionError(
      'PERMISSION_DENIED',
      'Vai trò, chức vụ, phòng ban hoặc tên đăng nhập này đem lại một quyền mà bạn không được trao. Hãy lập tài khoản thường, rồi nhờ quản trị viên giao quyền.',
    )
  return person
}

/** A page that did not hear the answer asks again after some seconds; then nobody else has made this account. */
const REPEATED_MS = 10 * 60_000

async function isRepeated({ backend, caller }: Call, uid: string, person: Personnel, password: string) {
  const stored = backend.documents.get<Personnel>(`${PERSONNEL}/${uid}`)
  const made = instantOf(stored?.createdAt)
  if (stored?.createdBy !== caller.uid || !made || Date.now() - +made > REPEATED_MS) return false
  const same = Object.entries(person).every(([name, value]) => stored[name as keyof Personnel] === value)
  return same && !!(await backend.identity.checkPassword(stored.email!, password))
}

/** By address. */
const making = new Map<string, Promise<unknown>>()

async function createPerson(call: Call, person: Personnel, email: string, password: string) {
  const { documents, identity } = call.backend
  const taken = () => new FunctionError('ALREADY_EXISTS', 'Username đã tồn tại trong hệ thống!')
  const known = identity.getUserByEmail(email)
  if (known) {
    if (await isRepeated(call, known.uid, person, password)) return { id: known.uid }
    throw taken()
  }
  if (documents.list(PERSONNEL, { where: [['username', '==', person.username]], limit: 1 }).length) throw taken()
  const { uid } = await identity
    .createUser({ email, password, passwordBy: call.caller.uid })
    .catch((error: unknown) => {
      throw error instanceof IdentityError && error.code === 'EMAIL_EXISTS' ? taken() : error
    })
  try {
    newPerson(call) // once more: his position may have risen while the password was hashed
    const nameIn = (catalog: string) => (id: string) => String((id && documents.get(`${catalog}/${id}`)?.name) || '')
    const names = { department: nameIn(DEPARTMENTS), position: nameIn(POSITIONS) }
    const at = new Date()
    const made = { email, status: 'active', disabled: false, createdBy: call.caller.uid, createdAt: at, updatedAt: at }
    documents.set(`${PERSONNEL}/${uid}`, { ...person, ...assignmentsOf(person, names), ...made })
  } catch (error) {
    identity.deleteUser(uid) // the user name stays free
    throw error
  }
  return { id: uid }
}

callable('createPersonnel', writersOnly, async (call) => {
  const person = newPerson(call)
  const password = checkedPassword(call.data.password)
  const email = accountEmail(person.username)
  checkNoDriver(call, email)
  await making.get(email)?.catch(() => {})
  const work = createPerson(call, person, email, password)
  making.set(email, work)
  try {
    return await work
  } finally {
    if (making.get(email) === work) making.delete(email)
  }
})

const MOST_LOGS = 10_000
/** Pages write them by their own clocks, which may be wrong by a day, ms. */
const AHEAD_MS = 86_400_000

/** The newest first, of the last ten thousand that fit. Times are milliseconds; "security" stands for "security.login", too. */
callable('getAuditLogs', adminsOnly, ({ data, backend }) => {
  const where: [string, '==' | '>=' | '<=', string | number][] = [
    ['userId', '==', sentText(data.userId)],
    ['severity', '==', sentText(data.severity)],
    ['timestamp', '>=', Number(data.startTime)],
    // Entries of a time to come would stand before all others for ever.
    ['timestamp', '<=', Math.min(Number(data.endTime) || Infinity, Date.now() + AHEAD_MS)],
  ]
  const type = sentText(data.type)
  const logs = backend.documents
    .list<{ type?: string }>('auditLogs', {
      where: where.filter(([, , value]) => value),
      orderBy: ['timestamp', 'desc'],
      limit: MOST_LOGS,
    })
    .filter(({ data: { type: own } }) => !type || own === type || String(own).startsWith(`${type}.`)) // pages write them
  const limit = Math.max(1, Math.trunc(Number(data.limit)) || 100)
  return { total: logs.length, logs: logs.slice(0, limit).map(({ id, data: entry }) => ({ id, ...entry })) }
})
