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

const lists = perCommit<object[]>()
/** Documents whose field has this value, read once for all who ask in this commit: nobody changes them. */
export function readOnce<Row extends object>(
  from: Pick<Ask, 'earlier'>,
  name: string,
  field: string,
  value: unknown,
): Row[] {
  const known = lists(from)
  const key = JSON.stringify([name, field, value])
  let found = known.get(key)
  if (!found) known.set(key, (found = from.earlier(name, field, '==', value)))
  return found as Row[]
}
