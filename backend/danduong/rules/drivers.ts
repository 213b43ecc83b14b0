// The drivers' accounts, and the vehicles of the company.
import { type Driver, DRIVERS, VEHICLES } from '#records/drivers'
import { isEmployed } from '#records/personnel'
import { isDocumentId } from '#utils/text'
import type { Ask, Rules } from '#backend/rules/index'
import { changed, colleagues, isAdmin, type Known } from '#backend/rules/people'
import { accountAt } from '#backend/rules/workplace'

/** The account that the administration made: anybody could sign up with an address that has none yet. */
function isAccountOf({ caller, get }: Known, id: string, driver: Partial<Driver> | null) {
  if (!caller?.email || id !== caller.email || !driver?.authCreated) return false
  const employee = accountAt(get, caller.uid) // some drive beside their work, until they leave
  return (!driver.uid || driver.uid === caller.uid) && (!employee || isEmployed(employee))
}
const isHis = (ask: Ask) => isAccountOf(ask, ask.id, ask.doc)

/** Drives a truck of the company: may know where the latex is fetched and delivered, and what colleagues say of the roads. */
export function isDriver(ask: Known) {
  const id = ask.caller?.email ?? ''
  const driver = isDocumentId(id) ? (ask.get(`${DRIVERS}/${id}`) as Driver | null) : null
  return driver?.active !== false && isAccountOf(ask, id, driver)
}

export const rules: Rules = {
  // Drivers are no staff: their address is their id, and nothing but the PIN is theirs to set.
  [DRIVERS]: {
    read: (ask) => isAdmin(ask) || isHis(ask),
    write: (ask) =>
      isAdmin(ask) ||
      (isHis(ask) && !!ask.next && changed(ask).every((name) => name === 'pinHash' || name === 'updatedAt')),
    outsiders: isHis,
  },
  [VEHICLES]: { read: colleagues, write: isAdmin },
}
