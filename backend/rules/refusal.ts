// What a refusal says: to the person on the page, and to whoever reads the server's log.
import { StoreError } from '#backend/documents/contract'
import { Pace } from '#backend/pace'

class Refusal extends StoreError {
  constructor(words: string) {
    super('PERMISSION_DENIED', words)
  }
}

/** A condition with the words for whom it refuses: `insist(isFree(ask), 'Số phiếu này đã có.')`. It ends the rule. */
export function insist(holds: unknown, words: string): true {
  if (!holds) throw new Refusal(words)
  return true
}
/** The same of what is wrong, in words or as a `Fault`: `noFault(readingFault(next))`. About an unlikely one the page has asked. */
export function noFault(fault: string | { text: string; unlikely?: boolean } | false | null | undefined): true {
  const words = fault && typeof fault === 'object' ? !fault.unlikely && fault.text : fault
  return insist(!words, words || '')
}

let missed: string[] = []
/** The same for the log alone, where the words would tell a secret: answers the condition itself. */
export function noteUnless(holds: unknown, what: string): boolean {
  if (!holds) missed.push(what)
  return !!holds
}

/**
 * Why a record is refused, as one table: sentences that must hold, each with its condition. The first that does not stands in
 * the log; words for the person give the conditions themselves, by `insist`.
 */
export const holdsAll =
  <Asked>(table: Record<string, (ask: Asked) => boolean>) =>
  (ask: Asked): boolean =>
    Object.entries(table).every(([sentence, holds]) => {
      try {
        return noteUnless(holds(ask), sentence)
      } catch (error) {
        missed.push(sentence) // beside the words for the person, which have ended the rule
        throw error
      }
    })

/** The rule's answer; a text is its refusal, '' without a reason. */
export function answerOfRule(rule: () => boolean): true | string {
  missed = []
  try {
    return rule() || ''
  } catch (error) {
    if (error instanceof Refusal) return error.message
    throw error
  }
}

/** Whoever tries thousands of times does not fill the disk. */
const lines = new Pace(20, 3000)

/** The error for the page, and a line for the log. */
export function refuse(way: string, path: string, uid = 'nobody', words = ''): StoreError {
  const why = [words, ...missed].filter(Boolean).join(' | ')
  missed = []
  if (lines.take(uid)) console.info(`[rights] ${uid}: ${way} ${path} refused${why && `: ${why}`}`)
  return words
    ? new Refusal(words)
    : new StoreError('PERMISSION_DENIED', `Missing or insufficient permissions: ${path}`)
}
