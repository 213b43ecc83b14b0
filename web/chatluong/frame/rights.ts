// Whose assignment is it, and which tabs of the test sheets are the person's. What he may do he is asked by `me` of
// `#utils/me`, as the access rules ask: `me.may('laboratory.canApprove')`.
import type { LabAssignment, LabPermission } from '#records/laboratory'
import { today } from '#utils/dates'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { assignmentOn, isAssigned } from './core/assignments'
import { staffAssignments } from './page'

/** The assignment that holds today among those that pass the test; several become one. */
export const currentAssignment = (list: readonly LabAssignment[], test: (one: LabAssignment) => boolean) =>
  assignmentOn(today(), list, test)

/** The person's own; older ones name the user name. */
export function ownAssignment() {
  const { id, email } = me.record ?? {}
  const names = [id, email, email?.split('@')[0]].filter(Boolean)
  return currentAssignment(staffAssignments, ({ userId }) => names.includes(userId))
}

/** Who writes in a register: by one of these rights. */
export const mayInRegister = (rights: readonly LabPermission[]) => rights.some((right) => me.may(`laboratory.${right}`))

/** The approval settings name testers as well. */
function isNamed(tab?: string) {
  const { knvByIndicator = {} } = modules.qualityApprovalConfig ?? {}
  const lists = tab === undefined ? Object.values(knvByIndicator) : [knvByIndicator[tab]]
  return lists.some((people) => people?.includes(me.id))
}

/**
 * Is this tab of the test sheets the person's? Testers see their own indicators; administrators, and people who test
 * nothing, see all. The summary is everybody's.
 */
export function seesIndicator(kind: 'svr' | 'latex', tab: string) {
  if (tab === 'TONGHOP' || me.sees('laboratory') || isNamed(tab)) return true
  const own = ownAssignment()
  const isTester = !!own || (modules.qualityApprovalConfig?.strictIsolation === true && isNamed())
  return !isTester || isAssigned(own, kind, tab)
}

publish({
  _isAdminUser: () => me.isAdmin,
  _currentUserCan: (right: LabPermission) => me.may(`laboratory.${right}`),
  _pcTim: currentAssignment,
  _canManageStaffAssignments: () => me.may('laboratory.canManageHR'),
  _userCanApprove: () => me.may('laboratory.canApprove'),
  _qcIsAdmin: () => me.isAdmin,
  _qcCanSeeIndicator: (indicator: string) => seesIndicator('svr', indicator),
  /** The lot plays no part yet. */
  _qcCanEditIndicator: (indicator: string, _lot?: string) => me.may(`laboratory.enters:${indicator}`),
})
