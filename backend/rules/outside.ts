// Settings of the whole suite, and what the stand-ins for outside services keep.
import { COMPANY_STAMPS, SIGNING_SETTINGS } from '#records/signing'
import type { Rules } from './index'
import { isIsoAdmin } from '#backend/iso/rules/iso'
import { isAdmin } from './people'
import { issuesStatements } from '#backend/eudr/rules/traceability-rights'

export const rules: Rules = {
  appConfig: {
    // Whoever has the picture of a stamp can put it under anything.
    read: (ask) => issuesStatements(ask) || !COMPANY_STAMPS.includes(ask.id),
    write: (ask) => isAdmin(ask) || (`appConfig/${ask.id}` === SIGNING_SETTINGS && isIsoAdmin(ask)),
  },
  /** Holds people's codes: not for auditors. */
  outbox: { read: isAdmin, write: () => false },
}
