// What the signed-in person may do in the workforce mode. Each question looks at the grants anew.
import { COL, type HrAccess } from '#records/garden'
import { db, doc, getDocFromServer } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { getDataSoon } from '#utils/lists/read-soon'
import { changed } from '#utils/news'
import { unread } from '#sanluong/page'
import { covers, grantOf, type Grants, grantsOf, isHrMaster } from './core/hr-grants'

export const accessRef = () => doc(db, COL.rights, 'hr_access')

/** By account. Nothing while they are not read: nobody but an administrator has any rights then. */
export let _hrGrants: Grants = {}

function take(access: HrAccess | undefined) {
  _hrGrants = grantsOf(access)
  unread.delete('access')
  changed('hrAccess')
}
export const loadHrAccess = async () => take(await getDataSoon<HrAccess>(accessRef()))

/** As they are stored now. Rejects without a network. */
export const rereadHrAccess = async () => take((await getDocFromServer(accessRef())).data() as HrAccess | undefined)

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
declare module '#utils/news' {
  interface News {
    /** The rights in workforce mode have been read. */
    hrAccess: void
  }
}
