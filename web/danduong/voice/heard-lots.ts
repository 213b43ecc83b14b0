// The lots that a heard sentence may mean: "lô ba sáu" is 36, and 3.6 as most people say it.
import { isLotNumber } from '#danduong/search/lot-search'
import type { SearchResult } from '#danduong/search/results'
import { voiceToLotQuery } from './spoken'

interface HeardLots {
  query: string
  /** The likeliest first. */
  results: SearchResult[]
  /** Lots of both readings are there: only the person knows which one he means. */
  isOpen?: boolean
}

export function lotsHeard(text: string, search: (query: string) => SearchResult[]): HeardLots {
  const query = voiceToLotQuery(text)
  const results = query ? search(query) : []
  const numbered = results.filter((lot) => isLotNumber(query, lot))
  const said = voiceToLotQuery(text, true)
  // Many recognisers write "36" for both.
  const apart = numbered.length ? said : said.replace(/\d(?=\d)/g, '$& ')
  if (apart === query) return { query, results }
  const known = new Set(numbered.map(({ name }) => name))
  const others = search(apart).filter((lot) => isLotNumber(apart, lot) && !known.has(lot.name))
  if (!others.length) return { query, results }
  return numbered.length
    ? { query, results: [...numbered, ...others], isOpen: true }
    : { query: apart, results: others }
}
