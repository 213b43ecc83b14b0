// The centrifuge workbook.
import { EXPORT_SLIPS, STORAGE_LOTS, WORKBOOK_DAYS, WORKBOOK_SETTINGS } from '#records/latex-workbook'
import { isFactoryAdmin, mayInFactory, worksInFactory } from './factory-rights'
import type { Rule, Rules } from './index'
import { staff } from './people'

const kept: Rule = {
  read: (ask) => !!staff(ask),
  write: (ask) => (ask.next ? worksInFactory(ask) : isFactoryAdmin(ask)),
}

export const rules: Rules = {
  [WORKBOOK_DAYS]: kept,
  [STORAGE_LOTS]: kept,
  [EXPORT_SLIPS]: { ...kept, write: worksInFactory },
  [WORKBOOK_SETTINGS]: { ...kept, write: (ask) => mayInFactory(ask, 'lytam', 'edit') },
}
