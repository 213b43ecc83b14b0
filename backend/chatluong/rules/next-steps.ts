// Steps that people confirm by hand after a record was made are its proof for auditors: everybody confirms in his own name, on
// the day itself.
import { isDeepStrictEqual } from 'node:util'
import { TRASH_COLLECTION } from '#records/lab-trash'
import type { FollowedRecord, StepTick } from '#records/next-steps'
import { signsNow } from '#backend/rules/authors'
import { moved } from '#backend/rules/bin'
import type { Ask } from '#backend/rules/index'
import { isAdmin } from '#backend/rules/people'
import { noted } from '#backend/rules/refusal'

const ticksOf = (record: unknown) => ((record as FollowedRecord | null | undefined)?.buocTiep ?? {}) as Ticks
type Ticks = Record<string, StepTick | undefined>

/** A new record brings what was confirmed where it stood before: in the bin, or in an older register. */
function broughtAlong(ask: Ask): Ticks {
  const binned = ask.earlier(TRASH_COLLECTION, 'originalId', '==', ask.id).map(({ originalData }) => originalData)
  return Object.assign({}, ...[...binned, ...moved(ask)].map(ticksOf)) as Ticks
}

/** Is every step that this write confirms confirmed by the caller himself? Taking one back is for everybody. */
export function ownTicks(ask: Ask): boolean {
  const { doc, next } = ask
  if (typeof (next?.buocTiep ?? {}) !== 'object') return false
  const now = Object.entries(ticksOf(next))
  const before = ticksOf(doc)
  let news = now.filter(([step, tick]) => !isDeepStrictEqual(tick, before[step]))
  if (!news.length) return true
  if (!doc) {
    if (isAdmin(ask)) return true // a backup
    const brought = broughtAlong(ask)
    news = news.filter(([step, tick]) => !isDeepStrictEqual(tick, brought[step]))
  }
  return noted(
    news.every(([, tick]) => signsNow(ask, tick?.by, tick?.byName, tick?.at)),
    'a step is confirmed in another name',
  )
}
