// What the signed-in person may do in the workforce mode. Each question looks at the grants anew.
import { COL, type HrAccess } from '#records/garden'
import { db, doc, getDocFromServer } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { getDataSoon } from '#utils/lists/read-soon'
import { changed } from '#utils/news'
import { unreadCatalogs } from '#sanluong/page'
import { grantCovers, grantOf, type Grants, grantsByAccount, isHrMaster } from './core/hr-grants'

export const hrAccessRef = () => doc(db, COL.rights, 'hr_access')

/** By account. Nothing while they are not read: nobody but an administrator has any rights then. */
export let hrGrants: Grants = {}

function take(access: HrAccess | undefined) {
  hrGrants = grantsByAccount(access)
  unreadCatalogs.delete('access')
  changed('hrAccess')
}
export const loadHrAccess = async () => take(await getDataSoon<HrAccess>(hrAccessRef()))

/** As they are stored now. Rejects without a network. */
export const rereadHrAccess = async () => take((await getDocFromServer(hrAccessRef())).data() as HrAccess | undefined)

/** May grant, and read the audit log. */
export const mayGrantHr = () => isHrMaster(me.record) && me.writes
export const myHrGrant = () => grantOf(me.record, me.record?.id ?? '', hrGrants)
export const hasHrGrant = () => !!myHrGrant()
export const maySeePersonalData = () => !!myHrGrant()?.pii
export const hasFullHrScope = () => myHrGrant()?.scope === '*'
export const isInHrScope = (unit: string | null | undefined) => grantCovers(myHrGrant(), unit)
export const mayEditWorkers = () => me.writes && (me.may('garden.edit') || hasHrGrant())
export const mayEditWorkersOf = (unit: string | null | undefined) =>
  me.writes && (me.may('garden.edit') || isInHrScope(unit))

publish({ loadHrAccess })
declare module '#utils/news' {
  interface News {
    /** The rights in workforce mode have been read. */
    hrAccess: void
  }
}
