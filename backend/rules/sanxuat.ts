// The factory: its standards, which everybody who works here reads, and its production records.
import { COAGULUM_STORAGE } from '#records/coagulum-storage'
import { LOT_COUNTERS, OLD_LOTS } from '#records/finished-lots'
import { LINE_RECORDS } from '#records/line-records'
import { OVEN_DAYS } from '#records/oven-days'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { FACTORY_SETTINGS, SHIFT_SCHEDULES } from '#records/shift-schedules'
import { TCCS_OVERRIDES } from '#records/standard-overrides'
import { WAREHOUSE_VOUCHERS } from '#records/warehouse-vouchers'
import { WAREHOUSES } from '#records/warehouses'
import { isFactoryAdmin, mayInFactory, worksInFactory } from './factory-rights'
import type { Rule, Rules } from './index'
import { isAdmin, mayWrite, staff } from './people'

/** A purge from the factory's bin is an administrator's. */
const kept: Rule = {
  read: (ask) => !!staff(ask),
  write: (ask) => (ask.next ? worksInFactory(ask) : isFactoryAdmin(ask)),
}

export const rules: Rules = {
  [TCCS_OVERRIDES]: { read: (ask) => !!staff(ask), write: isAdmin },
  [FACTORY_SETTINGS]: { read: (ask) => !!staff(ask), write: (ask) => mayInFactory(ask, 'quantri', 'edit') },
  [WAREHOUSES]: { read: (ask) => !!staff(ask), write: (ask) => mayInFactory(ask, 'quantri', 'edit') },
  [WAREHOUSE_VOUCHERS]: {
    read: (ask) => !!staff(ask),
    write: (ask) => mayInFactory(ask, 'kho', !ask.next ? 'delete' : ask.doc ? 'edit' : 'create'),
  },
  [PRODUCTION_BATCHES]: kept,
  [LINE_RECORDS]: kept,
  [COAGULUM_STORAGE]: kept,
  [SHIFT_SCHEDULES]: kept,
  [OVEN_DAYS]: kept,
  // Lots are numbered on the traceability page, too, by whoever may write them.
  [LOT_COUNTERS]: { ...kept, write: (ask) => (ask.next ? mayWrite(ask) : isFactoryAdmin(ask)) },
  [OLD_LOTS]: { read: isFactoryAdmin, write: () => false },
}
