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
export function plainWithPlaces(text: string): { s: string; map: number[] } {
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
let latest = { text: '', plain: plainWithPlaces('') }
function plainText(text: string) {
  if (latest.text !== text) latest = { text, plain: plainWithPlaces(text) }
  return latest.plain
}

/** Where a passage stands, also where it overlaps itself. */
function all(text: string, passage: string, first: number) {
  const found: number[] = []
  for (let at = first; at >= 0; at = text.indexOf(passage, at + 1)) found.push(at)
  return found
}

export interface Place {
  start: number
  end: number
  /** How often the passage occurs; the first one counts. */
  soLan: number
}

type Span = Pick<Place, 'start' | 'end'>
function around(text: string, { start, end }: Span) {
  const last = text.indexOf('\n', end)
  const before = text.slice(start && text.lastIndexOf('\n', start - 1) + 1, start)
  return { before, behind: text.slice(end, last < 0 ? undefined : last) }
}

/** "Điều 5. Trách nhiệm ⇥ 12" in a table of contents, which may have a number of its own in front. */
function isEntry(text: string, span: Span) {
  const { before, behind } = around(text, span)
  return /^\s*(?:\S{1,6}\t)?$/.test(before) && /^(?:\s*\t|\s?[.…]{3,})\s*\d{1,4}\s*$/.test(behind)
}
function isLine(text: string, span: Span) {
  const { before, behind } = around(text, span)
  return !before.trim() && !behind.trim()
}

/** The first one; of a heading not its entries in the table of contents, which is written anew from the headings. */
function choose(text: string, starts: number[], spanAt: (at: number) => Span): Place {
  const first = spanAt(starts[0]!)
  if (starts.length > 1 && isEntry(text, first)) {
    const others = starts.map(spanAt).filter((span) => !isEntry(text, span))
    if (others.some((span) => isLine(text, span))) return { ...others[0]!, soLan: others.length }
  }
  return { ...first, soLan: starts.length }
}

export function timViTri(text: string, passage: string): Place | null {
  if (!passage) return null
  const exact = text.indexOf(passage)
  if (exact >= 0) return choose(text, all(text, passage, exact), (start) => ({ start, end: start + passage.length }))
  const { s: wanted } = plainWithPlaces(passage)
  if (!wanted) return null
  const { s, map } = plainText(text)
  const at = s.indexOf(wanted)
  if (at < 0) return null
  return choose(text, all(s, wanted, at), (from) => ({ start: map[from]!, end: map[from + wanted.length - 1]! + 1 }))
}

const isBoundary = (sign: string | undefined) => /[\s.,;:!?)\]”"'…]/.test(sign ?? '')

/** How much of the beginning and of the end two passages share, in whole words. */
export function sharedEnds(before: string, after: string): { dau: number; cuoi: number } {
  const most = Math.min(before.length, after.length)
  let start = 0
  while (start < most && before[start] === after[start]) start++
  const same = start
  while (start > 0 && start < before.length && !isBoundary(before[start])) start--
  // Parted between its two line feeds, a paragraph would get an empty one in front.
  while (start < same && before[start] === '\n') start++
  let cuoi = 0
  while (cuoi < most - start && before.at(-1 - cuoi) === after.at(-1 - cuoi)) cuoi++
  while (cuoi > 0 && !isBoundary(before[before.length - cuoi])) cuoi--
  return { dau: start, cuoi }
}
