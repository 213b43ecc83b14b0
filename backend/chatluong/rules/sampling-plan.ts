// How often lots are sampled: the quantity table, the seasons, and the verdicts by which the next lots may be sampled less.
import { isDeepStrictEqual } from 'node:util'
import { SAMPLING_TRACKING } from '#records/laboratory'
import { QTY_RULE_FIELDS, SEASON_FIELDS, TRACKING_FIELDS } from '#records/laboratory-fields'
import { QTY_RULES, QTY_SETTINGS, SAMPLING_SEASONS } from '#records/laboratory-plan'
import { signs } from '#backend/rules/authors'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { colleagues, isAdmin, isLately } from '#backend/rules/people'
import { isInTrash, labRecord, worksInLab } from './laboratory'

/** Who may delete gives lots other numbers, and their records other names. */
const tracking: Rule = {
  holds: TRACKING_FIELDS,
  read: labRecord.read,
  write: (ask) =>
    worksInLab(ask) && (!!ask.next || ask.may('laboratory.canDelete') || isInTrash(SAMPLING_TRACKING, ask)),
}

const withdrawal: readonly string[] = ['archivedAt', 'archivedBy', 'archivedByName', '_syncAt']
/** Who may issue quantities does it for his own indicators. A version is never changed: only withdrawn. */
function issues(ask: Ask) {
  const { doc, next } = ask
  const indicator = String((next ?? doc)?.indicator ?? '').slice('chk'.length)
  if (!next || !ask.may('laboratory.canEditSampleQty') || !ask.may(`laboratory.tests:${indicator}`)) return false
  // The latest version is in force, and says who issued it.
  if (!doc) return signs(ask, next.createdBy, next.createdByName) && isLately(next.createdAt)
  return (
    signs(ask, next.archivedBy, next.archivedByName) &&
    Object.keys({ ...doc, ...next }).every(
      (field) => withdrawal.includes(field) || isDeepStrictEqual(doc[field], next[field]),
    )
  )
}

export const rules: Rules = {
  [SAMPLING_TRACKING]: tracking,
  [QTY_RULES]: { holds: QTY_RULE_FIELDS, read: colleagues, write: issues },
  [QTY_SETTINGS.split('/')[0]!]: { read: colleagues, write: isAdmin },
  [SAMPLING_SEASONS]: {
    holds: SEASON_FIELDS,
    read: colleagues,
    write: (ask) => ask.may('laboratory.canApprove'),
  },
}
