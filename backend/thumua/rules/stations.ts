// What the programs of the weighing stations and of the purchase stations write, and the accounts of their operators.
import type { Declaration } from '#records/declaration'
import {
  PERMISSION_CATALOG,
  PURCHASE_ACCOUNTS,
  PURCHASE_FACTORIES,
  PURCHASE_LOG,
  PURCHASE_STATIONS,
  STATION_ACCOUNTS,
  STATION_LOG,
} from '#records/stations'
import type { Ask, Judges, Rule, Rules } from '#backend/rules/index'
import { colleagues, isPurchaseStation, isWeighingStation, mayWrite } from '#backend/rules/people'

/** By it all screens look for what was weighed: under anything else it would be in no figure. */
const DATED: Declaration = {
  name: 'weighed',
  holds: { ngay: { is: 'day', label: 'Ngày', from: '2000-01-01', ahead: 366 } },
  texts: ['ngay'],
}
/** Only the station's program writes it. */
const ofStation = (station: Judges) => ({ write: () => false, outsiders: { read: station, write: station } })
/** What the reception points record every day. */
export const weighingRule: Rule = { ...ofStation(isWeighingStation), read: colleagues, holds: DATED }

const admins = (ask: Ask) => mayWrite(ask) && ask.may('garden.manage')
/** They hold password hashes: auditors do not see them either. */
const accounts = { read: admins, write: (ask: Ask) => admins(ask) && !!ask.next }
const log = { read: (ask: Ask) => ask.may('garden.manage') }
const catalog = { ...ofStation(isPurchaseStation), read: colleagues }

export const rules: Rules = {
  [STATION_ACCOUNTS]: { ...accounts, outsiders: { read: isWeighingStation } },
  [PURCHASE_ACCOUNTS]: {
    ...accounts,
    outsiders: { read: isPurchaseStation, write: (ask) => isPurchaseStation(ask) && ask.id === PERMISSION_CATALOG },
  },
  [PURCHASE_FACTORIES]: catalog,
  [PURCHASE_STATIONS]: catalog,
  [STATION_LOG]: { ...log, ...ofStation(isWeighingStation) },
  [PURCHASE_LOG]: { ...log, ...ofStation(isPurchaseStation) },
}
