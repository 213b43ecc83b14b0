// `NhansuPerms`: what the signed-in person may see and change on the personnel page. The access rules ask the same.
import type { Auth } from 'firebase/auth'
import { type Personnel, roleOf } from '#records/personnel'
import { db } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { secondSignIn } from '#utils/account/new-account'
import { watchOtherDevices } from '#utils/account/one-device'
import { Permissions } from '#utils/account/permissions'
import { settings } from '#utils/settings'
import { signOutHere } from '#utils/account/sign-out'
import type { Employee, TeamRow } from './core/people'
import { APP, isInReach, reachOf, type Scope, scopeOf } from './core/rights'

let second: Auth | undefined

const isAdmin = (user: Personnel | null | undefined) => !!user && roleOf(user) === 'admin'

export const NhansuPerms = {
  isAdmin,
  /** Makes accounts and changes their passwords; the page's own sign-in stays as it is. */
  getSecondaryAuth: () => (second ??= secondSignIn()),

  isSingleSessionEnabled: async () => settings.oneDeviceSignIn as boolean,
  startSessionListener: (uid: string, react: (message: string) => unknown) =>
    watchOtherDevices(uid, { enabled: true, leave: () => react('Tài khoản đã đăng nhập từ thiết bị khác') }),
  forceLogout: async (message: string) => {
    await signOutHere().catch((error: unknown) => console.warn('[personnel]', error))
    alert(message)
    location.href = '/'
  },

  /** Tells of every change of roles and of the person's own rights, for as long as the page is open. */
  subscribeRoleDefs(uid: string, react: () => unknown) {
    const { unsubscribeAll } = Permissions.subscribeToAllPermissions(db, uid, APP, react)
    return unsubscribeAll
  },

  /** With the roles of the person's position. */
  getScope: (user: Personnel): Scope => scopeOf(Permissions.getAppRights(APP) ?? user.appRolesCache?.[APP]),
  canViewAll: (user: Personnel) => isAdmin(user) || NhansuPerms.getScope(user).type === 'all',

  /** The departments into which the person may put people; null: all of them. */
  departmentsFor: (user: Personnel) =>
    NhansuPerms.canViewAll(user) ? null : reachOf(NhansuPerms.getScope(user), user, []).departments,

  canAddEmployee: () => me.may('people.place'),
  canEditEmployee(user: Personnel & { id?: string }, person: Employee, managed: readonly TeamRow[]) {
    if (me.isAdmin) return true
    const higher = ['admin', 'auditor'].includes(roleOf(person))
    if (higher || person.id === user.id || !me.may('people.place')) return false
    const scope = NhansuPerms.getScope(user)
    const led = managed.map(({ id }) => id)
    return scope.type === 'all' || isInReach(reachOf(scope, user, led), person)
  },
  /** Without a department: what all of them share. */
  canManageDepartments: (user: Personnel, department = '') =>
    me.may('people.organise:*') && (NhansuPerms.departmentsFor(user)?.includes(department) ?? true),
}

publish({ NhansuPerms })
