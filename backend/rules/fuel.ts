// The fuel station: balances, ledger and station figures are the server's to write; who sees more than his own wallet
// stands in the settings.
import {
  FUEL_CATALOGS,
  FUEL_DAYS,
  FUEL_LEDGER,
  FUEL_PENDING,
  FUEL_STATUS,
  FUEL_WALLETS,
  type WalletSettings,
} from '#records/fuel'
import type { DepartmentAccess } from '#records/rights'
import { type FuelRights, fuelRights, NO_RIGHTS } from '#nhienlieu/core/rights'
import type { Ask, Rules } from './index'
import { type Asker, isOwn, staff } from './people'

export function fuelRightsOf(ask: Asker): FuelRights {
  const person = staff(ask)
  if (!person) return NO_RIGHTS
  const settings = ask.get(`${FUEL_CATALOGS}/vi`) as WalletSettings | null
  const access = ask.get('appPermissions/nhienlieu_department_access') as DepartmentAccess | null
  return fuelRights({ ...person, id: ask.caller!.uid }, settings ?? {}, access)
}

const seesAll = (ask: Asker) => fuelRightsOf(ask).xemTatCa
const nobody = () => false
/** Read by everybody at the page's start. */
const open = ['vi', 'boSung']

export const rules: Rules = {
  [FUEL_WALLETS]: { read: (ask) => seesAll(ask) || (!!staff(ask) && isOwn(ask)), write: nobody },
  [FUEL_LEDGER]: {
    read: (ask: Ask) => seesAll(ask) || (!!staff(ask) && ask.doc?.uid === ask.caller!.uid),
    write: nobody,
  },
  [FUEL_PENDING]: { read: seesAll, write: nobody },
  [FUEL_CATALOGS]: {
    read: (ask) => fuelRightsOf(ask).admin || (!!staff(ask) && open.includes(ask.id)),
    write: (ask) => fuelRightsOf(ask).admin && !!ask.next && ['ips', ...open].includes(ask.id),
  },
  [FUEL_STATUS]: { read: (ask) => !!staff(ask), write: nobody },
  [FUEL_DAYS]: { read: (ask) => fuelRightsOf(ask).dashboard, write: nobody },
}
