// Finds in the document what the AI wrote about it: passages with other blanks, and clues where the passage is no help.
import { findNumber, shortNumber } from '#kiemsoatvanban/core/document-number'
import { plainWithPlaces } from '#kiemsoatvanban/corrections/core/locate'
import type { Finding } from '#records/assessments'

export interface Span {
  pos: number
  end: number
}

/** Any run of blanks in the needle stands for any run of blanks in the haystack; letters keep their case. */
export function flexSearch(haystack: string, needle: string): Span | null {
  const wanted = needle.replace(/\s+/g, ' ')
  if (!wanted) return null
  const first = wanted.split(' ', 1)[0]!
  const word = first.length >= 3 ? first : ''
  for (let pos = haystack.indexOf(word); pos >= 0 && pos < haystack.length; pos = haystack.indexOf(word, pos + 1)) {
    const end = matchFrom(haystack, pos, wanted)
    if (end >= 0) return { pos, end }
  }
  return null
}

function matchFrom(haystack: string, start: number, wanted: string) {
  let at = start
  for (const sign of wanted.split('')) {
    if (sign !== ' ') {
      if (haystack[at++] !== sign) return -1
    } else {
      if (!/\s/.test(haystack[at] ?? '')) return -1
      while (/\s/.test(haystack[at] ?? '')) at++
    }
  }
  return at
}

/** Looks up many terms in one text: letter case, blanks, quotes and dashes may differ. The first occurrence counts. */
export function finder(text: string) {
  const { s, map } = plainWithPlaces(text.toLowerCase())
  return (term: string): Span | null => {
    const { s: wanted } = plainWithPlaces(term.toLowerCase())
    if (wanted.length < 3) return null
    const at = s.indexOf(wanted)
    return at < 0 ? null : { pos: map[at]!, end: map[at + wanted.length - 1]! + 1 }
  }
}

const article = ({ article: named }: Finding) => {
  const number = /\d+/.exec(named ?? '')?.[0]
  return number ? [`Điều ${number}`] : []
}
const quoted = ({ quote }: Finding) => (quote && quote.trim().length >= 8 ? [quote.trim()] : [])

/** Six words in a row that the explanation takes from the document. */
function borrowed({ detail = '' }: Finding, text: string) {
  const words = detail.split(/\s+/).filter(Boolean)
  for (let at = 0; at + 6 <= words.length; at++) {
    const run = words.slice(at, at + 6).join(' ')
    if (text.includes(run)) return [run]
  }
  return []
}

const filled = (terms: string[]) => terms.filter((term) => term.length >= 3)

/** Where the document cites the finding's regulation. */
export const regulationClues = (item: Finding, text: string) =>
  filled([
    findNumber(item.regulation, 'letters'),
    shortNumber(item.regulation),
    ...article(item),
    ...quoted(item),
    ...borrowed(item, text),
  ])

const PASSAGES = /[“”"«»]([^“”"«»]{8,80})[“”"«»]/g

/** Where one of many findings is marked. */
export const findingClues = (item: Finding) =>
  filled([
    ...quoted(item),
    ...[...(item.detail ?? '').matchAll(PASSAGES)]
      .map(([, passage]) => passage!.trim())
      .filter((one) => one.length >= 8),
    ...article(item),
    findNumber(item.regulation, 'words'),
    shortNumber(item.regulation),
  ])
