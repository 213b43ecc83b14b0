// Accounts and logs of the weighing stations. The stations themselves pass these rules.
import {
  PURCHASE_ACCOUNTS,
  PURCHASE_FACTORIES,
  PURCHASE_LOG,
  PURCHASE_STATIONS,
  STATION_ACCOUNTS,
  STATION_LOG,
} from '#records/stations'
import type { Ask, Rules } from '#backend/rules/index'
import { colleagues, mayWrite, staff } from '#backend/rules/people'

const admins = (ask: Ask) => mayWrite(ask) && ask.may('garden.manage')
/** They hold password hashes: auditors do not see them either. */
const accounts = { read: admins, write: (ask: Ask) => admins(ask) && !!ask.next }
const log = { read: (ask: Ask) => admins(ask) || staff(ask)?.role === 'auditor', write: () => false }
const catalog = { read: colleagues, write: () => false }

export const rules: Rules = {
  [STATION_ACCOUNTS]: accounts,
  [PURCHASE_ACCOUNTS]: accounts,
  [PURCHASE_FACTORIES]: catalog,
  [PURCHASE_STATIONS]: catalog,
  [STATION_LOG]: log,
  [PURCHASE_LOG]: log,
}
