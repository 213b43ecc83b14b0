// The marks of stored transactions: everybody's own, never changed. Auditors keep their agreements in transactions, too.
import { SAVED_MARKS } from '#records/saved-marks'
import type { Rules } from './index'
import { anyAccount } from './people'

export const rules: Rules = {
  [SAVED_MARKS]: {
    read: ({ caller, doc }) => !doc || doc.by === caller!.uid,
    write: ({ caller, doc, next }) =>
      !doc && next?.by === caller!.uid && Object.keys(next).length === (next.givenUp ? 3 : 2),
    auditorsToo: true,
    outsiders: anyAccount,
  },
}
