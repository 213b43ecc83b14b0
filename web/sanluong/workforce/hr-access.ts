// What the signed-in person may do in the workforce mode. The grants are read once; each question looks at them anew.
import { COL, type HrAccess } from '#records/garden'
import { db, doc, getDocFromServer } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { getDocSoon } from '#utils/lists/read-soon'
import { covers, grantOf, type Grants, grantsOf, isHrMaster } from './core/hr-grants'

export const accessRef = () => doc(db, COL.rights, 'hr_access')

/** By account. Nothing while they are not read: nobody but an administrator has any rights then. */
export let _hrGrants: Grants = {}
let known = false

/** Never rejects; after a failure the next call reads again. */
export async function loadHrAccess() {
  if (known) return _hrGrants
  try {
    _hrGrants = grantsOf((await getDocSoon(accessRef())).data() as HrAccess | undefined)
    known = true
  } catch (error) {
    console.warn('[hr_access]', (error as Error).message)
  }
  return _hrGrants
}

/** As they are stored now. Rejects without a network. */
export async function rereadHrAccess() {
  _hrGrants = grantsOf((await getDocFromServer(accessRef())).data() as HrAccess | undefined)
  known = true
}

/** May grant, and read the audit log. */
export const _canGrantHr = () => isHrMaster(me.record) && me.writes
export const _myGrant = () => grantOf(me.record, me.record?.id ?? '', _hrGrants)
export const _isHrAdmin = () => !!_myGrant()
export const _hrCanPii = () => !!_myGrant()?.pii
export const _hrFullScope = () => _myGrant()?.scope === '*'
export const _hrInScope = (unit: string | null | undefined) => covers(_myGrant(), unit)
export const _canManageWorkers = () => me.writes && (me.may('garden.edit') || _isHrAdmin())
export const _canManageWorkerDoi = (unit: string | null | undefined) =>
  me.writes && (me.may('garden.edit') || _hrInScope(unit))

publish({ loadHrAccess })
