// What the signed-in person may do in the laboratory. It rests on `staffAssignments`: while they are being read, only
// administrators have rights.
import type { LabAssignment, LabPermission } from '#records/laboratory'
import { today } from '#utils/dates'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { assignmentOn, isAssigned, mayEnter } from './core/assignments'
import { staffAssignments } from './page'

export const _isAdminUser = () => me.record?.role === 'admin' || me.record?.isAdmin === true

/** The assignment that holds today among those that pass the test; several become one. */
export const _pcTim = (list: readonly LabAssignment[], test: (one: LabAssignment) => boolean) =>
  assignmentOn(today(), list, test)

/** The person's own. Indicators are also given by the user name; approving and managing people are not. */
export function ownAssignment({ byUserName = false } = {}) {
  const { id, email } = me.record ?? {}
  const names = [id, email, byUserName && email?.split('@')[0]].filter(Boolean)
  return _pcTim(staffAssignments, ({ userId }) => names.includes(userId))
}

/** Administrators may everything. */
export const mayInLab = (right: LabPermission) => _isAdminUser() || ownAssignment()?.permissions?.[right] === true

/**
 * Who writes in a register: administrators by their role, others by one of these rights in their assignment. An
 * auditor's view of an administrator gives none.
 */
export const mayInRegister = (rights: readonly LabPermission[]) =>
  !!me.record &&
  me.writes &&
  (me.record.role === 'admin' || rights.some((right) => ownAssignment()?.permissions?.[right] === true))

/**
 * For assurance and personnel records, an assignment decides for administrators too; without one they may everything,
 * others nothing.
 */
export function _currentUserCan(right: LabPermission) {
  if (!me.record || !me.writes) return false
  const own = ownAssignment()
  return own ? own.permissions?.[right] === true : _isAdminUser()
}

export const _canManageStaffAssignments = () => mayInLab('canManageHR')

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
  if (tab === 'TONGHOP' || me.record?.role === 'admin' || isNamed(tab)) return true
  const own = ownAssignment({ byUserName: true })
  const isTester = !!own || (modules.qualityApprovalConfig?.strictIsolation === true && isNamed())
  return !isTester || isAssigned(own, kind, tab)
}

/** May the person enter results of the indicator? The server asks the same. */
export const fillsIndicator = (kind: 'svr' | 'latex', tab: string) =>
  me.writes && (_isAdminUser() || isNamed(tab) || mayEnter(ownAssignment({ byUserName: true }), kind, tab))

/** "Phê duyệt kết quả". Here an assignment also decides for administrators. */
function _userCanApprove() {
  const own = ownAssignment()
  return own ? own.permissions?.canApprove === true : _isAdminUser()
}

/** Assisted filling of test sheets. Here an assignment also decides for administrators. */
export function mayFillAssisted() {
  const own = ownAssignment({ byUserName: true })
  return own ? own.permissions?.canAIFill === true : _isAdminUser()
}

const names = {
  _isAdminUser,
  _currentUserCan,
  _pcTim,
  _canManageStaffAssignments,
  _userCanApprove,
  _qcIsAdmin: _isAdminUser,
  _qcCanSeeIndicator: (indicator: string) => seesIndicator('svr', indicator),
  /** The lot plays no part yet. */
  _qcCanEditIndicator: (indicator: string, _lot?: string) => fillsIndicator('svr', indicator),
}
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
