// What the server notes about changes of the lists that devices keep.
import { ISO_RECORDS } from '#records/iso-records'
import type { Rules } from './index'
import { colleagues } from './people'

/** Everybody here reads some of them, and follows them all: the server does not name the others in the log. */
const SOME_CLOSED = new Set<string>([ISO_RECORDS])

export const rules: Rules = {
  catalogs: { read: colleagues, write: () => false },
  // Ids tell what was planned, and who has read what: a log is as open as the list that it is about.
  'catalogChangeLog/{name}/catalogEntries': {
    read: (ask) => SOME_CLOSED.has(ask.above.name!) || ask.readsAll(ask.above.name!),
    write: () => false,
  },
}
