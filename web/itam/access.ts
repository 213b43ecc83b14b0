// Who may do what on the IT console: administrators everything, everybody else what his roles say, or no more than to
// look while roles do not decide.
import { showAlert } from '#components/dialog'
import type {} from '#utils/current-user'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import type {} from '#utils/account/permissions'
import { APP, departmentLimit, LEGACY_VIEW } from './core/rights'

/** The browser has an interface of the same name. */
const model = () => (typeof modules.Permissions?.getAppScopes === 'function' ? modules.Permissions : undefined)

export const ItamAccess = {
  APP,
  /** Do roles and departments decide? */
  enabled: () => modules.ITAM_ACCESS_CONTROL === true,
  isAdmin: () => !!model()?.isGlobalAdmin() || String(me.record?.role ?? '').toLowerCase() === 'admin',

  can(permission: string) {
    // Auditors count as administrators, but change nothing.
    if (!me.writes && !LEGACY_VIEW.includes(permission)) return false
    if (ItamAccess.isAdmin()) return true
    if (!ItamAccess.enabled()) return LEGACY_VIEW.includes(permission)
    return !!model()?.hasPermissionWithOverrides(APP, permission)
  },

  /** Every write asks it first. */
  guard(permission: string) {
    const may = ItamAccess.can(permission)
    if (!may) void showAlert('Bạn không có quyền thực hiện thao tác này.')
    return may
  },

  /** Ids; null for no limit. */
  allowedDepartments(): string[] | null {
    if (ItamAccess.isAdmin() || !ItamAccess.enabled()) return null
    const rights = model()
    return rights ? departmentLimit(rights.getAppScopes(APP)) : null
  },

  inDeptScope(departmentId = '') {
    const limit = ItamAccess.allowedDepartments()
    return !limit || limit.includes(departmentId)
  },

  applyButtons(root: ParentNode = document) {
    for (const control of root.querySelectorAll<HTMLElement>('[data-itam-perm]'))
      control.hidden = !ItamAccess.can(control.dataset.itamPerm!)
  },
}

export const itamCan = (permission: string) => ItamAccess.can(permission)
export const itamGuard = (permission: string) => ItamAccess.guard(permission)
export const applyItamPerms = () => ItamAccess.applyButtons()

publish({ ItamAccess, itamCan, itamGuard, applyItamPerms })
declare module '#utils/modules' {
  interface Modules {
    ITAM_ACCESS_CONTROL: boolean
  }
}
