// The fuel station: balances, ledger and station figures are the server's to write; who sees more than his own wallet
// stands in the settings.
import {
  FUEL_CATALOGS,
  FUEL_DAYS,
  FUEL_LEDGER,
  FUEL_PENDING,
  FUEL_STATUS,
  FUEL_TYPES,
  FUEL_WALLETS,
  WALLET_SETTINGS_FIELDS,
} from '#records/fuel'
import type { Ask, Rules } from '#backend/rules/index'
import { isOwn } from '#backend/rules/people'

const seesAll = (ask: Ask) => ask.may('fuel.see')
const seesStation = (ask: Ask) => ask.may('fuel.see.station')
const nobody = () => false
/** Read by everybody at the page's start. */
const open = ['vi', 'boSung']

export const rules: Rules = {
  [FUEL_WALLETS]: { read: (ask) => seesAll(ask) || isOwn(ask), write: nobody },
  [FUEL_LEDGER]: { read: (ask) => seesAll(ask) || ask.doc?.uid === ask.caller!.uid, write: nobody },
  [FUEL_PENDING]: { read: seesAll, write: nobody },
  [FUEL_CATALOGS]: {
    holds: WALLET_SETTINGS_FIELDS,
    read: (ask) => ask.may('fuel') || open.includes(ask.id),
    write: (ask) => ask.may('fuel') && !!ask.next && ['ips', ...open].includes(ask.id),
  },
  // The summary lists all cards: whoever knows a card's code can have one made and fill in another's name.
  [FUEL_STATUS]: { read: (ask) => seesStation(ask) || ask.id === FUEL_TYPES, write: nobody },
  [FUEL_DAYS]: { read: seesStation, write: nobody },
}
