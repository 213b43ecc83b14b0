// The quality laboratory: its records are read by everybody who works here, and written by who uses its page.
import {
  LAB_ASSIGNMENTS,
  LAB_EQUIPMENT,
  LATEX_RECEIVE_LOG,
  LATEX_SAMPLES,
  PRODUCTS,
  RECEIVE_LOG,
  SAMPLES,
  SAMPLING_TRACKING,
  SYNC_EPOCH,
  TESTS_LATEX,
  TESTS_SVR,
} from '#records/laboratory'
import type { Ask, Rule, Rules } from './index'
import { isAdmin, mayWrite, opens, staff } from './people'

export const worksInLab = (ask: Ask) => mayWrite(ask) && opens(ask, 'chatluong')

const record: Rule = { read: (ask) => !!staff(ask), write: worksInLab }

export const rules: Rules = {
  [SAMPLES]: record,
  [RECEIVE_LOG]: record,
  [LATEX_SAMPLES]: record,
  [LATEX_RECEIVE_LOG]: record,
  [TESTS_SVR]: record,
  [TESTS_LATEX]: record,
  [SAMPLING_TRACKING]: record,
  [LAB_EQUIPMENT]: record,
  [PRODUCTS]: record,
  [SYNC_EPOCH.split('/')[0]!]: record,
  // Rights rest on these.
  [LAB_ASSIGNMENTS]: { read: (ask) => !!staff(ask), write: isAdmin },
}
