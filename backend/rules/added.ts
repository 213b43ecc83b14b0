// What a list holds beyond what it held before: an entry that now stands there twice is one more, and brings as much again.
import { isDeepStrictEqual } from 'node:util'

export function added<Entry>(
  before: readonly Entry[] = [],
  now: readonly Entry[] = [],
  key: (entry: Entry) => unknown = (entry) => entry,
): Entry[] {
  const left = before.map(key)
  return now.filter((entry) => {
    const own = key(entry)
    const at = left.findIndex((one) => isDeepStrictEqual(one, own))
    if (at >= 0) left.splice(at, 1)
    return at < 0
  })
}
