// Who is here, and what he may do: pages ask `me`, in the words that the access rules ask with.
import type { CurrentUser } from './current-user'
import { modules } from './modules'
import { Permissions } from './account/permissions'
import { nameOfPerson } from '#records/personnel'
import { ALL, type Right } from './account/rights'

export const me = {
  /** The account; '' as long as the page does not know who is here. */
  get id(): string {
    return modules.currentUser?.id ?? ''
  },
  get name(): string {
    return nameOfPerson(modules.currentUser)
  },
  /** His personnel record. An auditor's reads as an administrator's: what somebody may do, ask `may` and `sees`. */
  get record(): CurrentUser | null | undefined {
    return modules.currentUser
  },
  /** False for auditors, and for everybody where the page is open for reading only. */
  get writes(): boolean {
    return !modules.__RO_ACTIVE__
  },
  /** Administrator of the suite: no auditor, though his record reads so. */
  get isAdmin(): boolean {
    return me.may(ALL)
  },
  /** Before whatever changes something: "fuel.manage". The rule of the record asks the same. */
  may: (right: Right): boolean => me.writes && Permissions.may(right),
  /** Before what is only shown: an auditor sees it, too. */
  sees: (right: Right): boolean => Permissions.may(right),
}
