// Who works on the carbon footprint: accounts of the suite with a role in this application.
import type { Admin } from '#backend/documents/admin'
import { carbonRights } from '#backend/nortanegreen/rules/carbon'
import { isAdmin, staff } from '#backend/rules/people'
import { isEmployed, type Personnel, PERSONNEL, nameOfPerson, mainAssignment } from '#records/personnel'
import { PERMISSION_LOG, type RightsChange, USER_ROLES, type UserRoles } from '#records/rights'
import { SHORTEST_PASSWORD } from '#nhansu/constants'
import type { CarbonAccount } from '#nortanegreen/api/contract'
import { type CarbonRole, carbonRole, isClosed, RIGHTS_OF } from '#nortanegreen/rights'
import { timeText } from '#nortanegreen/store/entries'
import { instantOf } from '#utils/dates'
import { withRight } from './carbon'
import { grantRoles, revokeRoles } from '#backend/nhansu/functions/grants'
import { askerOf, type Call, callable, FunctionError, staffOnly, sentText } from '#backend/functions/registry'

const APP = 'nortanegreen'

function account(id: string, person: Personnel, vai_tro: CarbonRole): CarbonAccount {
  const lastLogin = instantOf(person.lastLogin)
  const main = mainAssignment(person)
  return {
    id,
    ten_dang_nhap: person.username ?? '',
    ten_hien_thi: nameOfPerson(person),
    chuc_danh: main?.positionName ?? '',
    email: person.personalEmail ?? person.email ?? '',
    vai_tro,
    kich_hoat: isEmployed(person) && !isClosed(person.appRolesCache?.[APP]),
    dang_nhap_cuoi: lastLogin ? timeText(lastLogin) : null,
  }
}

/** Everybody who was given a role here. */
function accounts(documents: Admin) {
  const granted = documents.list<UserRoles>(USER_ROLES).filter(({ data }) => data.appRoles?.[APP]?.roles?.length)
  return granted
    .flatMap(({ id }) => {
      const person = documents.get<Personnel>(`${PERSONNEL}/${id}`)
      return person ? [account(id, person, carbonRole('user', person.appRolesCache?.[APP]))] : []
    })
    .sort((one, other) => one.ten_dang_nhap.localeCompare(other.ten_dang_nhap))
}
const administrators = (all: CarbonAccount[]) => all.filter((one) => one.vai_tro === 'QUAN_TRI' && one.kich_hoat)

callable('cfpPhien', staffOnly, (call) => {
  const ask = askerOf(call)
  const person = staff(ask)!
  const rights = carbonRights(ask)
  const role = (Object.keys(RIGHTS_OF) as CarbonRole[]).find((one) =>
    RIGHTS_OF[one].every((right) => rights.includes(right)),
  )
  return {
    // Also when the only administrator has left: the others go on with their work.
    co_tai_khoan: !!accounts(call.backend.documents).length,
    nguoi_dung: role ? account(call.caller.uid, person, role) : null,
    quyen: rights,
    duoc_tao_quan_tri: isAdmin(ask),
  }
})

callable('cfpTaiKhoan', withRight('quan_tri'), ({ backend: { documents, identity } }) => ({
  tai_khoan: accounts(documents).map((one) => {
    const seen = identity.getUser(one.id)?.lastLoginAt
    return seen ? { ...one, dang_nhap_cuoi: timeText(new Date(seen)) } : one
  }),
}))

const LAST = 'Phải có ít nhất một tài khoản quản trị đang hoạt động.'

/** Closing keeps the role: everything is denied to the person instead. */
function setClosed(documents: Admin, uid: string, closed: boolean) {
  const change = <Entry extends { customPermissions?: { granted?: string[]; denied?: string[] } }>(
    all: Record<string, Entry> = {},
  ) => {
    const { granted = [], denied = [] } = all[APP]?.customPermissions ?? {}
    const others = denied.filter((one) => one !== '*')
    const customPermissions = { granted, denied: closed ? [...others, '*'] : others }
    return { ...all, [APP]: { ...all[APP], customPermissions } }
  }
  const person = documents.get<Personnel>(`${PERSONNEL}/${uid}`)
  const stored = documents.get<UserRoles>(`${USER_ROLES}/${uid}`)
  documents.commit([
    { update: `${PERSONNEL}/${uid}`, data: { appRolesCache: change(person?.appRolesCache) } },
    { set: `${USER_ROLES}/${uid}`, data: { ...stored, appRoles: change(stored?.appRoles) } },
  ])
}

function note(call: Call, uid: string, before: string[], after: string[]) {
  const name = (id: string) => nameOfPerson(call.backend.documents.get<Personnel>(`${PERSONNEL}/${id}`))
  call.backend.documents.add(PERMISSION_LOG, {
    timestamp: new Date(),
    action: after.length ? 'GRANT_ROLE' : 'REVOKE_ROLE',
    actor: { userId: call.caller.uid, name: name(call.caller.uid) },
    appId: APP,
    target: { userId: uid, userName: name(uid) },
    changes: { before, after },
    ip: 'app-nortanegreen',
  } satisfies RightsChange)
  // As whoever takes a leader's place by the records of people: see `gainedBy`.
  if (before.includes('QUAN_TRI') && !isAdmin(askerOf(call))) call.backend.identity.guard(uid, call.caller.uid)
}

/** A new account, by its sign-in name, or a changed one, by its id. */
callable('cfpDatVaiTro', withRight('quan_tri'), async (call) => {
  const { data, backend } = call
  const { documents, identity } = backend
  const username = sentText(data.ten_dang_nhap, 200).toLowerCase()
  const uid = username
    ? documents.list<Personnel>(PERSONNEL, { where: [['username', '==', username]] })[0]?.id
    : sentText(data.id, 200)
  const person = uid && !uid.includes('/') ? documents.get<Personnel>(`${PERSONNEL}/${uid}`) : null
  if (!uid || !person || !isEmployed(person))
    throw new FunctionError(
      'NOT_FOUND',
      username
        ? `Bộ ứng dụng chưa có ai tên đăng nhập "${username}". Thêm người này ở trang Nhân sự trước.`
        : 'Không tìm thấy tài khoản này.',
    )
  const all = accounts(documents)
  const was = all.find(({ id }) => id === uid)
  if (username && was) throw new FunctionError('ALREADY_EXISTS', `${username} đã có trong danh sách tài khoản.`)
  const role = (sentText(data.vai_tro) || was?.vai_tro) as CarbonRole | undefined
  if (!role || !Object.hasOwn(RIGHTS_OF, role)) throw new FunctionError('INVALID_ARGUMENT', 'Chưa chọn vai trò.')
  const active = typeof data.kich_hoat === 'boolean' ? data.kich_hoat : (was?.kich_hoat ?? true)

  const others = administrators(all).filter(({ id }) => id !== uid)
  if (!others.length && (role !== 'QUAN_TRI' || !active)) throw new FunctionError('FAILED_PRECONDITION', LAST)
  const byAdmin = isAdmin(askerOf(call))
  if (!administrators(all).length && !byAdmin)
    throw new FunctionError(
      'PERMISSION_DENIED',
      'Chỉ quản trị viên của bộ ứng dụng được tạo tài khoản quản trị đầu tiên.',
    )

  const password = typeof data.mat_khau === 'string' ? data.mat_khau : ''
  if (password) {
    if (!byAdmin)
      throw new FunctionError(
        'PERMISSION_DENIED',
        'Chỉ quản trị viên của bộ ứng dụng được đặt mật khẩu cho người khác.',
      )
    if (password.length < SHORTEST_PASSWORD)
      throw new FunctionError('INVALID_ARGUMENT', `Mật khẩu ≥ ${SHORTEST_PASSWORD} ký tự`)
    if (!identity.getUser(uid)) throw new FunctionError('NOT_FOUND', 'Người này chưa có tài khoản đăng nhập.')
    await identity.updateUser(uid, { password, lockedUntil: 0, passwordBy: call.caller.uid })
  }
  if (was?.vai_tro !== role)
    note(call, uid, grantRoles(documents, { userId: uid, appId: APP, roles: [role], departments: [] }) ?? [], [role])
  if (active !== (was?.kich_hoat ?? true)) setClosed(documents, uid, !active)
  return { id: uid }
})

callable('cfpBoVaiTro', withRight('quan_tri'), (call) => {
  const { documents } = call.backend
  const uid = sentText(call.data.id, 200)
  const all = accounts(documents)
  const was = all.find(({ id }) => id === uid)
  if (!was) throw new FunctionError('NOT_FOUND', 'Không tìm thấy tài khoản này.')
  if (uid === call.caller.uid) throw new FunctionError('FAILED_PRECONDITION', 'Không thể xóa tài khoản đang dùng')
  if (!administrators(all).some(({ id }) => id !== uid)) throw new FunctionError('FAILED_PRECONDITION', LAST)
  setClosed(documents, uid, false)
  revokeRoles(documents, uid, [APP])
  note(call, uid, [was.vai_tro], [])
  return { id: uid }
})
