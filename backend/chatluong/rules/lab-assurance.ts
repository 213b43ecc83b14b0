// The assurance of test results: evaluations of the analysts, comparisons between laboratories, validated methods, audits.
import {
  ASSURANCE_PLANS,
  AUDIT_ROUNDS,
  AUDIT_ROUNDS_FIELDS,
  type Evaluation,
  EVALUATIONS,
  EVALUATIONS_FIELDS,
  METHOD_VALIDATIONS,
  OLDER_PT,
  ASSURANCE_PLAN_FIELDS,
  PT_PROVIDERS,
  PT_ROUNDS,
  PT_ROUNDS_FIELDS,
  VALIDATIONS_FIELDS,
} from '#records/laboratory-assurance'
import { type Moved, OLDER_CORRECTIONS, OLDER_NONCONFORMING } from '#records/shared-register'
import { FIRST_VALIDATION } from '#chatluong/assurance/core/validation-data'
import type { Ask, Rules } from '#backend/rules/index'
import { changed } from '#backend/rules/people'
import { closedBy, DAILY, LEADING, labRecord, labRegister, signable } from './laboratory'

const MARKS: readonly string[] = ['migratedToIsoNCRs', 'migratedAt', 'deletedFromIsoNCRs'] satisfies (keyof Moved)[]
/** The shared register takes over what they say: here they are only marked as moved. */
const isMoved = (ask: Ask) => !!ask.next && changed(ask).every((name) => MARKS.includes(name))

export const rules: Rules = {
  [OLDER_CORRECTIONS]: labRegister(DAILY, isMoved),
  [OLDER_NONCONFORMING]: labRegister(DAILY, isMoved),
  [PT_ROUNDS]: { holds: PT_ROUNDS_FIELDS, ...labRegister(DAILY) },
  [OLDER_PT]: labRegister(DAILY),
  [PT_PROVIDERS]: labRegister(DAILY),
  [ASSURANCE_PLANS]: { holds: ASSURANCE_PLAN_FIELDS, ...labRegister(LEADING) },
  [EVALUATIONS]: {
    holds: EVALUATIONS_FIELDS,
    ...signable<Evaluation>(labRegister(DAILY), ({ performerId, signedByUserId, signedByName, signedAt }) => ({
      of: performerId,
      by: signedByUserId,
      name: signedByName,
      day: signedAt,
    })),
  },
  // Who approves says what methods can do; the first version, which comes with the system, is stored by who comes first.
  [METHOD_VALIDATIONS]: {
    holds: VALIDATIONS_FIELDS,
    read: labRecord.read,
    write: (ask) => (!ask.doc && ask.id === FIRST_VALIDATION ? labRecord : labRegister(['canApprove'])).write(ask),
  },
  // Corrective actions are raised for the findings of a signed round as well.
  [AUDIT_ROUNDS]: { holds: AUDIT_ROUNDS_FIELDS, ...labRegister(DAILY, closedBy('tepBanKy', 'phatHien')) },
}
