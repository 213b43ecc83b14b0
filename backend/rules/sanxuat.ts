// The factory: its standards, which everybody who works here reads, and its production records.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { BALANCE_DAYS } from '#records/balance-days'
import { COAGULUM_STORAGE } from '#records/coagulum-storage'
import { LOT_COUNTERS, OLD_LOTS } from '#records/finished-lots'
import { LINE_RECORDS } from '#records/line-records'
import { OVEN_DAYS } from '#records/oven-days'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { BATCH_STAGES } from '#records/production-stages'
import { FACTORY_SETTINGS, SHIFT_SCHEDULES } from '#records/shift-schedules'
import { TCCS_OVERRIDES } from '#records/standard-overrides'
import { WAREHOUSE_VOUCHERS } from '#records/warehouse-vouchers'
import { WAREHOUSES } from '#records/warehouses'
import { worksWithLots } from './eudr'
import { isFactoryAdmin, mayInFactory, recordOf } from './factory-rights'
import type { Ask, Rule, Rules } from './index'
import { changed, staff } from './people'

const read = (ask: Ask) => !!staff(ask)

const processing = recordOf('mes', 'donggoi', 'candoi')

/** What was entered at a stage of a batch belongs to who works there; it goes into the bin from the stage it is at. */
const batch: Rule = {
  read,
  write(ask) {
    const { doc, next } = ask
    const may = (stage: string, ...actions: ('create' | 'edit' | 'delete')[]) =>
      actions.some((action) => mayInFactory(ask, 'mes', action, stage))
    if (!processing.write(ask) || !next) return processing.write(ask)
    if (next.deletedAt && !doc?.deletedAt) return may(String((doc ?? next).processStage), 'delete')
    const entered = (data: Data | null, stage: string) => (data?.stageData as Data | undefined)?.[stage]
    return BATCH_STAGES.every(
      (stage) => isDeepStrictEqual(entered(doc, stage), entered(next, stage)) || may(stage, 'create', 'edit'),
    )
  },
}

const planned = recordOf('quanlyca')
/** What whoever counts bales writes beside the plan of a day. */
const closing = new Set(['factory', 'date', 'banhChot', 'banhChotNgay'])

const administered = { read, write: isFactoryAdmin }

export const rules: Rules = {
  [TCCS_OVERRIDES]: administered,
  [FACTORY_SETTINGS]: administered,
  [WAREHOUSES]: administered,
  [WAREHOUSE_VOUCHERS]: {
    read,
    write: (ask) => mayInFactory(ask, 'kho', !ask.next ? 'delete' : ask.doc ? 'edit' : 'create'),
  },
  [PRODUCTION_BATCHES]: batch,
  [LINE_RECORDS]: processing,
  [COAGULUM_STORAGE]: processing,
  [SHIFT_SCHEDULES]: {
    read,
    write: (ask) =>
      planned.write(ask) || (!!ask.next && changed(ask).every((name) => closing.has(name)) && processing.write(ask)),
  },
  [OVEN_DAYS]: recordOf('mes'),
  // Lots are numbered on the traceability page, too, by whoever may write them.
  [LOT_COUNTERS]: { read, write: (ask) => (ask.next ? worksWithLots(ask) : isFactoryAdmin(ask)) },
  // Reckoned by the server alone.
  [BALANCE_DAYS]: { read, write: () => false },
  [OLD_LOTS]: { read: isFactoryAdmin, write: () => false },
}
