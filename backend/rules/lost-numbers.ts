// Who may read all records of a collection knows the numbers of those that went lost.
import { LOST_NUMBERS } from '#records/lost-numbers'
import type { Rules } from './index'

export const rules: Rules = {
  [LOST_NUMBERS]: { read: (ask) => ask.readsAll(ask.id), write: () => false },
}
