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
  // One document is read to learn whether the database answers; it need not be there.
  _health: { read: (ask) => ask.id === 'check' && (!!staff(ask) || !!partnerOf(ask)), write: () => false },
}
