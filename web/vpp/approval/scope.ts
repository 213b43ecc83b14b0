// For which departments the person at this device approves. Needs the departments: `await loadPersonnelData()` first.
import { me } from '#utils/me'
import { executiveScope, unitScope } from '#vpp/core/department-scope'
import { allDepartments, type SupplyUser, userPermissions } from '#vpp/page'

const user = () => me.record as SupplyUser | null | undefined
const rights = () => user()?.appRolesCache?.vpp

/** The executive's; undefined: all. */
export const getLDKhoiDepartments = () => executiveScope(rights(), allDepartments)

/** The unit head's; undefined: all. */
export const getLDDVDepartments = () =>
  unitScope(
    {
      seesAll: userPermissions.isAdmin || userPermissions.isCVP,
      heads: user()?.approverDepartments ?? [],
      rights: rights(),
      department: user()?.department,
    },
    allDepartments,
  )
