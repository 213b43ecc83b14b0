// The drivers' accounts, and the vehicles of the company.
import { type Driver, DRIVERS, VEHICLES } from '#records/drivers'
import { isDocumentId } from '#utils/text'
import type { Ask, Rules } from './index'
import { type Asker, changed, isAdmin, staff } from './people'

/** The account that the administration made: anybody could sign up with an address that has none yet. */
const isAccountOf = ({ caller }: Asker, id: string, driver: Partial<Driver> | null) =>
  !!caller?.email && id === caller.email && driver?.authCreated === true && (!driver.uid || driver.uid === caller.uid)
const isHis = (ask: Ask) => isAccountOf(ask, ask.id, ask.doc)

/** Drives a truck of the company: may know where the latex is fetched and delivered, and what colleagues say of the roads. */
export function isDriver(ask: Asker) {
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
  },
  [VEHICLES]: { read: (ask) => !!staff(ask), write: isAdmin },
}
