// The drivers' accounts, and the vehicles of the company.
import { DRIVER_SETTINGS, DRIVERS, VEHICLES } from '#records/drivers'
import type { Rules } from './index'
import { changed, isAdmin, staff } from './people'

export const rules: Rules = {
  // Drivers are no staff: their address is their id, and nothing but the PIN is theirs to set.
  [DRIVERS]: {
    read: (ask) => isAdmin(ask) || (!!ask.caller?.email && ask.id === ask.caller.email),
    write: (ask) =>
      isAdmin(ask) ||
      (!!ask.doc &&
        !!ask.next &&
        !!ask.caller?.email &&
        ask.id === ask.caller.email &&
        changed(ask).every((name) => name === 'pinHash' || name === 'updatedAt')),
  },
  [DRIVER_SETTINGS]: { read: isAdmin, write: isAdmin },
  [VEHICLES]: { read: (ask) => !!staff(ask), write: isAdmin },
}
