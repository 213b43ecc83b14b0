// All lists behind the assurance of results, loaded together once per page.
import {
  ASSURANCE_PLANS,
  type AssurancePlan,
  AUDIT_ROUNDS,
  type AuditRound,
  type Evaluation,
  EVALUATIONS,
  METHOD_VALIDATIONS,
  type MethodValidation,
  OLDER_PT,
  PT_PROVIDERS,
  PT_ROUNDS,
  PT_ROUNDS_FIELDS,
  type PtRound,
  type Round,
} from '#records/laboratory-assurance'
import type { CorrectiveAction } from '#records/corrective-actions'
import type { RegisterRecord } from '#records/laboratory-registers'
import { OLDER_CORRECTIONS } from '#records/shared-register'
import { loadCompanyCodes } from '#chatluong/catalogs/company-codes'
import { mergeFindings } from '#chatluong/assurance/core/audits-rules'
import { causeId, sharedCorrection, storedCorrection } from '#chatluong/assurance/core/corrections-rules'
import { mergeEntries } from '#chatluong/frame/core/merge'
import { mergeResults } from '#chatluong/assurance/core/proficiency'
import { napHuongDanPhuongPhap } from '#chatluong/catalogs/guides'
import { recordBook } from '#chatluong/register-frame/register-book'
import { sharedBook } from '#chatluong/register-frame/shared-register'
import { personIdByName } from '#chatluong/frame/organisation'
import { instantOf } from '#utils/dates'
import { pathPart } from '#utils/offline/attachments'

/**
 * Days are compared as text, so they must be written to sort that way, year first. With a =
 * 2024-05-02 and b = 2024-05-01, b is smaller and the result is -1: a comes first. A row without a
 * day counts as '' and goes to the end; equal days give 0.
 */
const newestDay =
  <Row>(day: (row: Row) => string | undefined) =>
  (a: Row, b: Row) =>
    (day(b) ?? '') < (day(a) ?? '') ? -1 : Number((day(b) ?? '') > (day(a) ?? ''))
/**
 * The later year first, then the higher round within it: round 1 of 2024 stands before round 4 of
 * 2023. A missing year or round counts as 0 and so comes last.
 */
const lastRound = (a: Round, b: Round) => (b.nam || 0) - (a.nam || 0) || (b.dot || 0) - (a.dot || 0)

export const assurancePlans = recordBook<AssurancePlan>(ASSURANCE_PLANS)
export const evaluations = recordBook<Evaluation>(EVALUATIONS, {
  order: newestDay(({ evalDate }) => evalDate),
  serverTimes: true,
})
export const olderTests = recordBook<RegisterRecord & { reportDate?: string }>(OLDER_PT, {
  order: newestDay(({ reportDate }) => reportDate),
})
/**
 * The results in `chiTieu` are merged by a rule of their own from three states: before the change,
 * mine, and what is stored. A record may lack the list before or in the store, which then counts
 * as empty.
 */
export const proficiencyRounds = recordBook<PtRound>(PT_ROUNDS, {
  holds: PT_ROUNDS_FIELDS,
  order: lastRound,
  merge: { chiTieu: (before, mine, stored) => mergeResults(before ?? [], mine, stored ?? []) },
})
export const audits = recordBook<AuditRound>(AUDIT_ROUNDS, {
  order: lastRound,
  merge: { phatHien: (before, mine, stored) => mergeFindings(before ?? [], mine, stored ?? []) },
})
export const validations = recordBook<MethodValidation>(METHOD_VALIDATIONS, {
  serverTimes: true,
  // The version alone would give two validations of one method version the same id; the
  // milliseconds tell them apart.
  newId: ({ version }) => `mv_${pathPart(version)}_${Date.now()}`,
  merge: {
    data: (before, mine, stored) => mergeEntries(before, mine, stored),
    tinhToan: mergeEntries,
    tepHoSo: (before, mine, stored) => mergeEntries(before, mine, stored),
  },
})
export const providers = recordBook<RegisterRecord & { ten?: string; name?: string }>(PT_PROVIDERS)

/** Milliseconds of a server's time or an ISO text. */
export const madeAt = ({ createdAt }: RegisterRecord) => instantOf(createdAt)?.getTime() || 0
/** In the register that is shared with the management system; newest first. */
export const corrections = sharedBook<CorrectiveAction>({
  labKind: 'car',
  older: OLDER_CORRECTIONS,
  // The conversion needs to look people up by name, so the lookup is handed in here as its second
  // argument.
  shared: (sheet) => sharedCorrection(sheet, personIdByName),
  toShared: storedCorrection,
  // The laboratory's own status lies in `labStatus` of the shared record and is put over the
  // shared `status`, which therefore does not show here. Without a `labStatus` the correction
  // counts as open.
  fromShared: (stored) => ({
    ...stored,
    status: (stored as { labStatus?: CorrectiveAction['status'] }).labStatus || 'open',
  }),
  // A correction whose time is missing or unreadable has the time 0 and goes to the end.
  order: (a, b) => madeAt(b) - madeAt(a),
  idOf: causeId,
  serverTimes: true,
})

/**
 * `loadAll` goes through this list: a new book has to be added here, or it is not loaded with the
 * others.
 */
const books = [assurancePlans, evaluations, olderTests, proficiencyRounds, audits, validations, providers, corrections]

/** Each says itself what went wrong, and then keeps the device's copy. */
export async function loadAll() {
  // The loads run side by side, so none may count on another being finished. If one of them
  // rejects, `loadAll` rejects too and the next step is not reached.
  await Promise.all([...books.map((book) => book.load()), napHuongDanPhuongPhap(), loadCompanyCodes()])
  // Comes after the wait, so that seeding starts once all the loads above have finished.
  await (await import('./validation')).seedMethodValidation()
}
