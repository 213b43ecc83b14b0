// The log of the garden-and-yield page: who changed prices, imported panels, opened personal data.
import { AUDIT_LOG } from '#records/audit-log'
import { signs } from '#backend/rules/authors'
import type { Rules } from '#backend/rules/index'
import { isJustNow, mayWrite } from '#backend/rules/people'

export const rules: Rules = {
  // Entries are added in one's own name as things happen, and never change. Those of imports say what an undo takes back.
  [AUDIT_LOG]: {
    read: (ask) => mayWrite(ask) && ask.may('garden.manage'),
    write: (ask) =>
      !ask.doc &&
      signs(ask, ask.next?.by, ask.next?.byName) &&
      isJustNow(ask.next?.at) &&
      (ask.may('garden.manage') || !String(ask.next?.action).startsWith('pc_import')),
  },
}
