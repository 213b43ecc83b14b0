// What the signed-in person may do in the laboratory. It rests on `staffAssignments`: while they are being read, only
// administrators have rights.
import type { LabAssignment, LabPermission } from '#records/laboratory'
import { today } from '#utils/dates'
import { modules, publish } from '#utils/modules'
import { assignmentOn } from './core/assignments'
import { staffAssignments } from './page'

export const _isAdminUser = () => modules.currentUser?.role === 'admin' || modules.currentUser?.isAdmin === true

/** The assignment that holds today among those that pass the test; several become one. */
export const _pcTim = (list: readonly LabAssignment[], test: (one: LabAssignment) => boolean) =>
  assignmentOn(today(), list, test)

/** The person's own. Indicators are also given by the user name; approving and managing people are not. */
export function ownAssignment({ byUserName = false } = {}) {
  const { id, email } = modules.currentUser ?? {}
  const names = [id, email, byUserName && email?.split('@')[0]].filter(Boolean)
  return _pcTim(staffAssignments, ({ userId }) => names.includes(userId))
}

/** Administrators may everything. */
export const mayInLab = (right: LabPermission) => _isAdminUser() || ownAssignment()?.permissions?.[right] === true

const names = { _isAdminUser, _pcTim }
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
