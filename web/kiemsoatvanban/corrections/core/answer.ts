// Reads the AI's edits, also from an answer that was cut off.
import type { Edit } from '#records/document-revisions'
import type { NotDone } from './edits'

/** The whole objects of an array in JSON text that may end anywhere. */
export function wholeObjectsOf(answer: string, name: string): Record<string, unknown>[] {
  // Scanning begins right behind the opening bracket of the first array with this name; without
  // one the result is empty.
  const key = new RegExp(`"${name}"\\s*:\\s*\\[`).exec(answer)
  if (!key) return []
  const objects: Record<string, unknown>[] = []
  // Braces and brackets inside strings must not count, or a quoted passage containing "}" would
  // end its object early.
  let quoted = false
  let depth = 0
  let start = 0
  for (let at = key.index + key[0].length; at < answer.length; at++) {
    const sign = answer[at]
    if (quoted) {
      // Skips the escaped character, so \" does not end the string.
      if (sign === '\\') at++
      else if (sign === '"') quoted = false
    } else if (sign === '"') quoted = true
    else if (sign === '{') {
      // Only an outermost brace marks a start. In [{"a":1},{"b": the first object returns to depth
      // 0 and is kept, the second never does.
      if (!depth++) start = at
    } else if (sign === '}' && depth && !--depth) {
      try {
        objects.push(JSON.parse(answer.slice(start, at + 1)) as Record<string, unknown>)
      } catch {
        // one broken edit does not spoil the others
      }
    } else if (sign === ']' && !depth) break
  }
  return objects
}

type Given = Record<string, unknown>
/**
 * Numbers become text, line ends become \n, and anything else becomes ''.
 */
const text = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? String(value).replace(/\r\n?/g, '\n') : ''
const list = (value: unknown): Given[] =>
  Array.isArray(value) ? value.filter((each): each is Given => !!each && typeof each === 'object') : []

/**
 * A single item is treated like a list: "2" gives [2], while "x" becomes NaN and drops out. An
 * unknown kind counts as a replacement.
 */
function readEdit({ items, kind, find, replace, reason }: Given): Edit {
  const known = kind === 'insert_after' || kind === 'delete' ? kind : 'replace'
  return {
    items: (Array.isArray(items) ? items : [items]).map(Number).filter((number) => number > 0),
    kind: known,
    find: text(find),
    replace: known === 'delete' ? '' : text(replace),
    reason: text(reason),
  }
}

export function docKetQuaTuChinh(answer: string | null | undefined) {
  const bare = (answer ?? '')
    .trim()
    .replace(/^```(?:json)?\s*/i, '')
    .replace(/```$/, '')
  const first = bare.indexOf('{')
  if (first < 0) throw new Error('AI không trả về JSON')
  const last = bare.lastIndexOf('}')
  let given: Given
  let biCat = false
  try {
    // Thrown into the catch below, so an answer without a closing brace is salvaged like one that
    // does not parse.
    if (last < first) throw new Error('cụt')
    given = JSON.parse(bare.slice(first, last + 1)) as Given
  } catch (error) {
    given = { edits: wholeObjectsOf(bare, 'edits'), notDone: wholeObjectsOf(bare, 'notDone') }
    // With nothing salvaged the parse error goes on to the caller; otherwise biCat tells that the
    // lists may be incomplete.
    if (!list(given.edits).length && !list(given.notDone).length) throw error
    biCat = true
  }
  // Edits whose find text is blank are left out, whatever their kind.
  return {
    edits: list(given.edits)
      .map(readEdit)
      .filter(({ find }) => find.trim()),
    notDone: list(given.notDone).map(({ item, why }): NotDone => ({ item: Number(item) || 0, why: text(why) })),
    biCat,
  }
}
