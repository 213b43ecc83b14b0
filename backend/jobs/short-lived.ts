// Records that are of use for a time only: after some days no page asks for the mark of a transaction, and what was
// answered from outside is compared once, when a page stores what came of it.
import { AI_READINGS } from '#backend/rules/ai-readings'
import { OUTSIDE_ANSWERS } from '#backend/rules/outside-answers'
import { MARKED_DAYS, SAVED_MARKS } from '#records/saved-marks'
import { daily } from './index'

/** Days. A device may have been without a line, or in a drawer, before it sends what it holds. */
const kept = { [SAVED_MARKS]: MARKED_DAYS, [AI_READINGS]: 180, [OUTSIDE_ANSWERS]: 180 }

daily('short-lived records', '03:20', ({ documents }) => {
  for (const [name, days] of Object.entries(kept)) {
    const old = documents.list(name, { where: [['at', '<', new Date(Date.now() - days * 86_400_000)]] })
    for (let at = 0; at < old.length; at += 500)
      documents.commit(old.slice(at, at + 500).map(({ path }) => ({ delete: path })))
  }
})
