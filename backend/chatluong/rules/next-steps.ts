// Steps that people confirm by hand after a record was made are its proof for auditors: everybody confirms in his own name, on
// the day itself. Taking one back is for everybody.
import { isDeepStrictEqual } from 'node:util'
import type { FollowedRecord } from '#records/next-steps'
import { signsNow } from '#backend/rules/authors'
import type { Ask } from '#backend/rules/index'
import { noteUnless } from '#backend/rules/refusal'

/** Is every step that this write confirms confirmed by the caller himself? A new record brings those of where it stood before. */
export function ownTicks(ask: Ask): boolean {
  const [before, now] = [ask.doc, ask.next].map((one) => (one as FollowedRecord | null)?.buocTiep ?? {})
  const fresh = Object.entries(now!).filter(([step, tick]) => !isDeepStrictEqual(tick, before![step]))
  return (
    !ask.doc ||
    noteUnless(
      fresh.every(([, tick]) => signsNow(ask, tick?.by, tick?.byName, tick?.at)),
      'a step is confirmed in another name',
    )
  )
}
