// The centrifuge workbook.
import { EXPORT_SLIPS, STORAGE_LOTS, WORKBOOK_DAYS, WORKBOOK_SETTINGS } from '#records/latex-workbook'
import { mayInFactory, mayOnTabs, recordOf } from './factory-rights'
import type { Rules } from './index'

const kept = recordOf('lytam')

export const rules: Rules = {
  [WORKBOOK_DAYS]: kept,
  [STORAGE_LOTS]: kept,
  [EXPORT_SLIPS]: { ...kept, write: (ask) => (ask.next ? kept.write(ask) : mayOnTabs(ask, 'delete', 'lytam')) },
  [WORKBOOK_SETTINGS]: { ...kept, write: (ask) => mayInFactory(ask, 'lytam', 'edit') },
}
