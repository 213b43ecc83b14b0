// Who may do what on the IT console: while roles do not decide, administrators everything and everybody else no more than to
// look; else what `me` says.
import { showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { APP, departmentLimit, LEGACY_VIEW } from './core/rights'

export const ItamAccess = {
  APP,
  /** Do roles and departments decide? */
  enabled: () => modules.ITAM_ACCESS_CONTROL === true,
  isAdmin: () => me.isAdmin,

  can(permission: string) {
    const isView = LEGACY_VIEW.includes(permission)
    if (!ItamAccess.enabled()) return isView || me.isAdmin
    return (isView ? me.sees : me.may)(`${APP}.${permission}`)
  },

  /** Every write asks it first. */
  guard(permission: string) {
    const may = ItamAccess.can(permission)
    if (!may) void showAlert('Bạn không có quyền thực hiện thao tác này.')
    return may
  },

  /** Ids; null for no limit, as for auditors. */
  allowedDepartments: () =>
    me.isAdmin || !me.writes || !ItamAccess.enabled() ? null : departmentLimit(me.record?.appRolesCache?.[APP]?.scopes),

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
