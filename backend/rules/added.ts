// What a list holds beyond what it held before: an entry that now stands there twice is one more, and brings as much again.
import { isDeepStrictEqual } from 'node:util'

/** Equal entries have the same text, whatever the order of their members: of thousands each is held against few. */
const textOf = (entry: unknown) =>
  JSON.stringify(entry, (_, value: unknown) =>
    value && typeof value === 'object' && !Array.isArray(value)
      ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
      : value,
  )

export function newEntries<Entry>(
  before: readonly Entry[] = [],
  now: readonly Entry[] = [],
  key: (entry: Entry) => unknown = (entry) => entry,
): Entry[] {
  const left = new Map<string, unknown[]>()
  for (const own of before.map(key)) {
    const alike = left.get(textOf(own))
    if (alike) alike.push(own)
    else left.set(textOf(own), [own])
  }
  return now.filter((entry) => {
    const own = key(entry)
    const alike = left.get(textOf(own)) ?? []
    const at = alike.findIndex((one) => isDeepStrictEqual(one, own))
    if (at >= 0) alike.splice(at, 1)
    return at < 0
  })
}
