// What pages report about themselves and the people who use them.
import type { Rules } from './index'
import { changed, isAdmin, partnerOf, staff } from './people'

export const rules: Rules = {
  // Written once, by whoever did it or before anybody had signed in. A page that heard no answer sends an entry again.
  auditLogs: {
    read: (ask) => isAdmin(ask) || staff(ask)?.role === 'auditor',
    write: (ask) =>
      (!!staff(ask) || !!partnerOf(ask)) &&
      !!ask.next &&
      ask.next.id === ask.id &&
      [ask.caller!.uid, 'anonymous'].includes(ask.next.userId as string) &&
      (!ask.doc || changed(ask).every((field) => field === 'syncedAt')),
    auditorsToo: true,
  },
  // Read to learn whether the database answers.
  _health: { read: (ask) => !!staff(ask) || !!partnerOf(ask), write: () => false },
}
