// The laboratory's trash, and the log of what people did to its records.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/contract'
import { ACTIONS_FIELDS, AUDIT_LOG_COLLECTION, TRASH_COLLECTION, TRASH_FIELDS } from '#records/lab-trash'
import { CHANGES_FIELDS, TEST_CHANGES } from '#records/laboratory-audit'
import { signs } from '#backend/rules/authors'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { isAdmin, isJustNow } from '#backend/rules/people'
import { opensLab, worksInLab } from './laboratory'

/** Written anew it has got other stamps. */
const content = ({ _syncAt: _time, trimReason: _why, ...rest }: Data) => rest
const isOf = (entry: Data, record: Data | null) =>
  !!record && isDeepStrictEqual(content(record), content(entry.originalData as Data))
const recordOf = ({ originalCollection, originalId }: Data) => `${String(originalCollection)}/${String(originalId)}`
/** An entry holds a record as it stands, and goes when that is back; administrators clear away what has expired. */
const bins = (ask: Ask) =>
  ask.next
    ? !ask.doc && isOf(ask.next, ask.get(recordOf(ask.next))) && signs(ask, ask.next.deletedBy, ask.next.deletedByName)
    : isAdmin(ask) || isOf(ask.doc!, ask.after(recordOf(ask.doc!)))

/** Entries are added in one's own name, and never changed. */
const log: Rule = {
  read: opensLab,
  write: (ask) => worksInLab(ask) && !ask.doc && !!ask.next && signs(ask, ask.next.userId, ask.next.userName),
}

export const rules: Rules = {
  [TRASH_COLLECTION]: {
    holds: TRASH_FIELDS,
    read: opensLab,
    write: (ask) => worksInLab(ask) && bins(ask),
  },
  [AUDIT_LOG_COLLECTION]: {
    holds: ACTIONS_FIELDS,
    ...log,
    // What stood in a record that was deleted, assessments of colleagues too: the factories see the page, and not these.
    closed: {
      fields: ['metadata', 'snapshot'],
      to: (ask) => ask.may('laboratory.work') || (() => false),
    },
  },
  // People are shown the newest.
  [TEST_CHANGES]: {
    holds: CHANGES_FIELDS,
    ...log,
    write: (ask) => log.write(ask) && isJustNow(ask.next!.timestamp),
  },
}
