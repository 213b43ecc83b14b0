// The drivers' accounts, and the vehicles of the company.
import { type Driver, DRIVERS, VEHICLES } from '#records/drivers'
import type { Ask, Rules } from './index'
import { changed, isAdmin, staff } from './people'

/** The account that the administration made: anybody could sign up with an address that has none yet. */
const isHis = ({ caller, id, doc }: Ask) => {
  const { authCreated, uid } = (doc ?? {}) as Partial<Driver>
  return !!caller?.email && id === caller.email && authCreated === true && (!uid || uid === caller.uid)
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
