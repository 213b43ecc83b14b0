// Two people in one field of a form: the later one is told, once, before anything of the other's is written over.
import { db, type DocumentReference, runTransaction } from '#utils/db'
import { showNumber } from '#utils/numbers'

type Tree = Record<string, unknown>
const isTree = (value: unknown): value is Tree => !!value && typeof value === 'object' && !Array.isArray(value)
const same = (a: unknown, b: unknown) => JSON.stringify(a ?? '') === JSON.stringify(b ?? '')

/** Signs of a text that a message can hold. */
const LONGEST = 120
const short = (text: string) => (text.length > LONGEST ? `${text.slice(0, LONGEST)}…` : text)
const inQuotes = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number'
    ? ` ("${typeof value === 'number' ? showNumber(value) : short(value)}")`
    : ''

function meet(shown: Tree, sent: Tree, stored: Tree, label: (path: string[]) => string, above: string[]): string[] {
  return Object.keys(sent).flatMap((key) => {
    const path = [...above, key]
    const [typed, now] = [sent[key], stored[key]]
    if (isTree(typed)) {
      const before = isTree(shown[key]) ? shown[key] : (shown[key] = {})
      return meet(before as Tree, typed, isTree(now) ? now : {}, label, path)
    }
    // Forms show defaults for what was never stored.
    if (now === undefined || same(typed, shown[key]) || same(now, shown[key]) || same(now, typed)) return []
    shown[key] = now
    return [label(path) + inQuotes(now)]
  })
}

/**
 * Fails where the stored record has other values than the form was `shown` in fields that this person changed. `shown`
 * follows, so that whoever saves again means it.
 */
export function tellOfOthers(shown: object, sent: object, stored: object, label: (path: string[]) => string) {
  const met = meet(shown as Tree, sent as Tree, stored as Tree, label, [])
  if (met.length) throw new Error(`Người khác vừa sửa: ${met.join(', ')}. Lưu lần nữa để thay bằng nội dung của bạn.`)
}

/** Changes a stored record by what a form `sent`, now or not at all; a deleted one does not come back. */
export const updateAfterOthers = (
  place: DocumentReference,
  { shown, sent, stamps, label }: { shown: object; sent: object; stamps?: object; label: (path: string[]) => string },
) =>
  runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(place)).data()
    if (stored) tellOfOthers(shown, sent, stored, label)
    transaction.update(place, { ...sent, ...stamps })
  })
