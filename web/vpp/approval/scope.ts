// For which departments the person at this device approves.
import { modules } from '#utils/modules'
import { executiveScope } from '#vpp/core/department-scope'
import { allDepartments, type SupplyUser } from '#vpp/page'

const user = () => modules.currentUser as SupplyUser | null | undefined

/** The executive's; undefined: all. Needs the departments: `await loadPersonnelData()` first. */
export const getLDKhoiDepartments = () => executiveScope(user()?.appRolesCache?.vpp, allDepartments)
