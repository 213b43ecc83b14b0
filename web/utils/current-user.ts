// What a page says about the signed-in person under page-wide names.
import { type Personnel, roleOf } from '#records/personnel'
import { publish } from './modules'

/** The person's record, with the account id under both names that readers use. */
export interface CurrentUser extends Personnel {
  id: string
  uid: string
}

declare module './modules' {
  interface Modules {
    currentUser: CurrentUser | null
    /** May the person change the catalogs and records of this page? */
    CAN_EDIT: boolean
    CAN_VIEW_ALL: boolean
    /** May the person work on land-use planning? */
    CAN_QUYHOACH: boolean
    /** The page is open for reading only. */
    __RO_ACTIVE__: boolean
  }
}

/**
 * For the page's start-up, and after a change of the record. Older ones spell the role otherwise, and pages ask for it by
 * its name; some of them set a role apart from the mark `isAdmin`.
 */
export function setCurrentUser(uid: string, record: Personnel): CurrentUser {
  const currentUser = { ...record, role: roleOf({ role: record.role }), id: uid, uid }
  publish({ currentUser })
  return currentUser
}
