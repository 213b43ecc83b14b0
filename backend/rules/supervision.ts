// What supervisors of the latex harvest record.
import { STIMULANTS, TAPPING_DIARY } from '#records/field-diary'
import { SUPERVISION_ENTRIES } from '#records/supervision-entries'
import type { Ask, Rules } from './index'
import { mayWrite, opens, staff } from './people'

/** Written by the weighing application: past these rules. */
const outside = { read: (ask: Ask) => !!staff(ask), write: () => false }

export const rules: Rules = {
  [TAPPING_DIARY]: outside,
  [STIMULANTS]: outside,
  // Findings are added in one's own name and never change.
  [SUPERVISION_ENTRIES]: {
    read: (ask) => !!staff(ask),
    write: (ask) =>
      mayWrite(ask) && opens(ask, 'giamsatmu') && !ask.doc && !!ask.next?.doiId && ask.next.uid === ask.caller?.uid,
  },
}
