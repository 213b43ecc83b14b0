// What pages report about themselves and the people who use them.
import { Pace } from '#backend/pace'
import { LARGEST_ENTRY } from '#legacy/monitoring/log-tools'
import type { Rules } from './index'
import { changed, isLight, isPartner, seesAll } from './people'

/** Entries of one person: nobody buries among them what he has done. A page of weeks without a network brings some hundred. */
const BURST = 3000

export const rules: Rules = {
  // Written once, by whoever did it. What was done before anybody had signed in names who sends it. A page that heard no
  // answer sends an entry again.
  auditLogs: {
    pace: new Pace(BURST, 10_000),
    read: seesAll,
    write: (ask) => {
      const { caller, doc, next, id } = ask
      if (next?.id !== id || !isLight(ask, LARGEST_ENTRY)) return false
      const { userId, sentBy } = next
      if (![userId, sentBy].includes(caller!.uid) || ![caller!.uid, 'anonymous'].includes(userId as string))
        return false
      return !doc || changed(ask).every((field) => field === 'syncedAt' || (field === 'sentBy' && !doc.sentBy))
    },
    auditorsToo: true,
    outsiders: isPartner,
  },
  // One document is read to learn whether the database answers; it need not be there.
  _health: { read: ({ id }) => id === 'check', write: () => false, outsiders: isPartner },
}
