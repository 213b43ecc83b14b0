// The assurance of test results: evaluations of the analysts, comparisons between laboratories, validated methods, audits.
import {
  ASSURANCE_PLANS,
  AUDIT_ROUNDS,
  AUDIT_ROUNDS_HELD,
  type Evaluation,
  EVALUATIONS,
  EVALUATIONS_HELD,
  METHOD_VALIDATIONS,
  OLDER_PT,
  PLANS_HELD,
  PT_PROVIDERS,
  PT_ROUNDS,
  PT_ROUNDS_HELD,
  VALIDATIONS_HELD,
} from '#records/laboratory-assurance'
import { type Moved, OLDER_CORRECTIONS, OLDER_NONCONFORMING } from '#records/shared-register'
import { FIRST_VALIDATION } from '#chatluong/assurance/core/validation-data'
import type { Ask, Rules } from '#backend/rules/index'
import { changed } from '#backend/rules/people'
import { closedBy, DAILY, LEADING, record, register, signable } from './laboratory'

const MARKS: readonly string[] = ['migratedToIsoNCRs', 'migratedAt', 'deletedFromIsoNCRs'] satisfies (keyof Moved)[]
/** The shared register takes over what they say: here they are only marked as moved. */
const isMoved = (ask: Ask) => !!ask.next && changed(ask).every((name) => MARKS.includes(name))

export const rules: Rules = {
  [OLDER_CORRECTIONS]: register(DAILY, isMoved),
  [OLDER_NONCONFORMING]: register(DAILY, isMoved),
  [PT_ROUNDS]: { holds: PT_ROUNDS_HELD, ...register(DAILY) },
  [OLDER_PT]: register(DAILY),
  [PT_PROVIDERS]: register(DAILY),
  [ASSURANCE_PLANS]: { holds: PLANS_HELD, ...register(LEADING) },
  [EVALUATIONS]: {
    holds: EVALUATIONS_HELD,
    ...signable<Evaluation>(register(DAILY), ({ performerId, signedByUserId, signedByName, signedAt }) => ({
      of: performerId,
      by: signedByUserId,
      name: signedByName,
      day: signedAt,
    })),
  },
  // Who approves says what methods can do; the first version, which comes with the system, is stored by who comes first.
  [METHOD_VALIDATIONS]: {
    holds: VALIDATIONS_HELD,
    read: record.read,
    write: (ask) => (!ask.doc && ask.id === FIRST_VALIDATION ? record : register(['canApprove'])).write(ask),
  },
  // Corrective actions are raised for the findings of a signed round as well.
  [AUDIT_ROUNDS]: { holds: AUDIT_ROUNDS_HELD, ...register(DAILY, closedBy('tepBanKy', 'phatHien')) },
}
