// A record's rule as a table: each condition answers why it refuses, in the words that the person reads.
import type { Ask } from './index'
import { insist } from './refusal'

/** `about`: what the conditions of a record look at. Nothing to say: it holds. */
export type Condition<About> = (about: About, ask: Ask) => string | false | null | undefined

/** Asks one after the other; the first that refuses ends the rule. */
export const meets = <About>(about: About, ask: Ask, conditions: readonly Condition<About>[]): boolean =>
  conditions.every((refusal) => {
    const why = refusal(about, ask)
    return insist(!why, why || '')
  })
