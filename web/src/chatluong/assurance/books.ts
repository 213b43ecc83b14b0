// All lists behind the assurance of results, loaded together once per page.
import {
  ASSURANCE_PLANS,
  type AssurancePlan,
  AUDIT_ROUNDS,
  type Evaluation,
  EVALUATIONS,
  METHOD_VALIDATIONS,
  type MethodValidation,
  OLDER_PT,
  PT_PROVIDERS,
  PT_ROUNDS,
  type PtRound,
  type Round,
} from '#records/laboratory-assurance'
import type { RegisterRecord } from '#records/laboratory-registers'
import { napHuongDanPhuongPhap } from '#src/chatluong/guides'
import { recordBook } from '#src/chatluong/register/book'
import { pathPart } from '#utils/attachments'

/**
 * Newest first, compared as text, which suits days written like 2026-01-05. A row without a day
 * counts as the empty string and goes last.
 */
const newestDay =
  <Row>(day: (row: Row) => string | undefined) =>
  (a: Row, b: Row) =>
    (day(b) ?? '') < (day(a) ?? '') ? -1 : Number((day(b) ?? '') > (day(a) ?? ''))
/**
 * The higher nam first, and within the same nam the higher dot. A missing number counts as 0 and
 * so comes after the others.
 */
const lastRound = (a: Round, b: Round) => (b.nam || 0) - (a.nam || 0) || (b.dot || 0) - (a.dot || 0)

export const plans = recordBook<AssurancePlan>(ASSURANCE_PLANS)
export const evaluations = recordBook<Evaluation>(EVALUATIONS, {
  order: newestDay(({ evalDate }) => evalDate),
  serverTimes: true,
})
export const olderTests = recordBook<RegisterRecord & { reportDate?: string }>(OLDER_PT, {
  order: newestDay(({ reportDate }) => reportDate),
})
export const rounds = recordBook<PtRound>(PT_ROUNDS, { order: lastRound })
export const audits = recordBook<Round>(AUDIT_ROUNDS, { order: lastRound })
export const validations = recordBook<MethodValidation>(METHOD_VALIDATIONS, {
  serverTimes: true,
  // The time in milliseconds keeps two records of the same version apart.
  newId: ({ version }) => `mv_${pathPart(version)}_${Date.now()}`,
})
export const providers = recordBook<RegisterRecord & { ten?: string; name?: string }>(PT_PROVIDERS)

/**
 * The list that loadAll goes through: a book left out here would not be loaded with the others.
 */
const books = [plans, evaluations, olderTests, rounds, audits, validations, providers]

/** Each says itself what went wrong, and then keeps the device's copy. */
export async function loadAll() {
  await Promise.all([...books.map((book) => book.load()), napHuongDanPhuongPhap()])
  // Must wait for the loads above, so that seeding meets the books already filled. If one of those
  // loads rejects, this step is not reached.
  await (await import('./validation')).seedMethodValidation()
}
