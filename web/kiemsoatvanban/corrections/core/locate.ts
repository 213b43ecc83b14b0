// Finds a passage in the document's text, also where the AI typed its blanks, quotes or dashes another way.

const folded = new Map<string, string>()
for (const [as, signs] of [
  ['"', '“”„‟″«»'],
  ["'", '‘’‚‛′`´'],
  ['-', '‐‑‒–—―−'],
  ['•', '·∙●▪'],
  ['Đ', 'ÐƉ'],
  ['đ', 'ð'],
] as const)
  for (const sign of signs) folded.set(sign, as)

/** The text with single blanks and plain signs, and for each of its characters the place in the input. */
export function _chuanHoa(text: string): { s: string; map: number[] } {
  // Looking at the end of a growing text copies all of it: the signs are joined at the end.
  const signs: string[] = []
  const map: number[] = []
  for (let at = 0; at < text.length; at++) {
    const blank = /\s/.test(text[at]!)
    if (blank && (!signs.length || signs.at(-1) === ' ')) continue
    signs.push(blank ? ' ' : (folded.get(text[at]!) ?? text[at]!))
    map.push(at)
  }
  if (signs.at(-1) === ' ') {
    signs.pop()
    map.pop()
  }
  return { s: signs.join(''), map }
}

/** Many passages are looked up in one long text, one after the other. */
let latest = { text: '', plain: _chuanHoa('') }
function plainText(text: string) {
  if (latest.text !== text) latest = { text, plain: _chuanHoa(text) }
  return latest.plain
}

/** Occurrences, also those that overlap. */
function count(text: string, passage: string, first: number) {
  let times = 0
  for (let at = first; at >= 0; at = text.indexOf(passage, at + 1)) times++
  return times
}

export interface Place {
  start: number
  end: number
  /** How often the passage occurs; the first one counts. */
  soLan: number
}

export function timViTri(text: string, passage: string): Place | null {
  if (!passage) return null
  const exact = text.indexOf(passage)
  if (exact >= 0) return { start: exact, end: exact + passage.length, soLan: count(text, passage, exact) }
  const { s: wanted } = _chuanHoa(passage)
  if (!wanted) return null
  const { s, map } = plainText(text)
  const at = s.indexOf(wanted)
  if (at < 0) return null
  return { start: map[at]!, end: map[at + wanted.length - 1]! + 1, soLan: count(s, wanted, at) }
}

const isBoundary = (sign: string | undefined) => /[\s.,;:!?)\]”"'…]/.test(sign ?? '')

/** How much of the beginning and of the end two passages share, in whole words. */
export function _phanChung(before: string, after: string): { dau: number; cuoi: number } {
  const most = Math.min(before.length, after.length)
  let start = 0
  while (start < most && before[start] === after[start]) start++
  while (start > 0 && start < before.length && !isBoundary(before[start])) start--
  let cuoi = 0
  while (cuoi < most - start && before.at(-1 - cuoi) === after.at(-1 - cuoi)) cuoi++
  while (cuoi > 0 && !isBoundary(before[before.length - cuoi])) cuoi--
  return { dau: start, cuoi }
}
