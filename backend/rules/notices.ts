// Notices inside the pages: everybody marks his own as read, and puts himself among the readers of those for many.
import { isDeepStrictEqual } from 'node:util'
import { BROADCASTS, USER_NOTIFICATIONS } from '#records/notices'
import type { Ask, Rules } from './index'
import { changed, colleagues, isAdmin } from './people'

const uidOf = ({ caller }: Ask) => caller?.uid ?? ''
const changesOnly = (ask: Ask, field: string) => !!ask.doc && !!ask.next && changed(ask).every((name) => name === field)

/** Once; a second device may say it again. */
function addsHimself(ask: Ask) {
  const [before, after] = [ask.doc, ask.next].map((notice) => (notice?.readBy as string[] | undefined) ?? [])
  return isDeepStrictEqual(after, [...new Set([...before!, uidOf(ask)])])
}

export const rules: Rules = {
  [USER_NOTIFICATIONS]: {
    read: (ask) => isAdmin(ask) || ask.doc?.userId === uidOf(ask),
    write: (ask) => changesOnly(ask, 'read') && ask.doc!.userId === uidOf(ask),
  },
  [BROADCASTS]: {
    read: colleagues,
    write: (ask) => isAdmin(ask) || (changesOnly(ask, 'readBy') && addsHimself(ask)),
  },
}
