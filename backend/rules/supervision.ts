// What supervisors of the latex harvest record.
import { SUPERVISION_ENTRIES } from '#records/supervision-entries'
import type { Rules } from './index'
import { mayWrite, opens, staff } from './people'

export const rules: Rules = {
  // Findings are added in one's own name and never change.
  [SUPERVISION_ENTRIES]: {
    read: (ask) => !!staff(ask),
    write: (ask) =>
      mayWrite(ask) && opens(ask, 'giamsatmu') && !ask.doc && !!ask.next?.doiId && ask.next.uid === ask.caller?.uid,
  },
}
