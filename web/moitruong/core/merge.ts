// What somebody changed in a form, on top of what others have stored since he opened it.
type Tree = Readonly<Record<string, unknown>>

const isTree = (value: unknown): value is Tree => !!value && typeof value === 'object' && !Array.isArray(value)
const isWords = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((one) => typeof one === 'string')
const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/** Members that the form does not send stay. Of lists of words single ones are added and taken out. */
export function merged(shown: unknown, sent: unknown, stored: unknown): unknown {
  if (isTree(sent)) {
    const [before, now] = [shown, stored].map((value) => (isTree(value) ? value : {}))
    return {
      ...now,
      ...Object.fromEntries(Object.entries(sent).map(([key, value]) => [key, merged(before![key], value, now![key])])),
    }
  }
  if (stored === undefined) return sent
  if (isWords(sent) && isWords(stored)) {
    const before = isWords(shown) ? shown : []
    const kept = stored.filter((one) => sent.includes(one) || !before.includes(one))
    return [...kept, ...sent.filter((one) => !before.includes(one) && !kept.includes(one))]
  }
  return same(shown, sent) ? stored : sent
}
