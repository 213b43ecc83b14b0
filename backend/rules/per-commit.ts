// What the documents of one commit have asked already: hundreds of them ask for the same.
import type { Ask } from './index'

/** `earlier` is the commit's own, and so are the answers. */
export function perCommit<Answer>() {
  const known = new WeakMap<Ask['earlier'], Map<string, Answer>>()
  return ({ earlier }: Pick<Ask, 'earlier'>): Map<string, Answer> => {
    const answers = known.get(earlier) ?? new Map<string, Answer>()
    known.set(earlier, answers)
    return answers
  }
}
