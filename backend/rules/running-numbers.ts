// Running numbers: pages propose the highest number of a series and one more. A slip ("9999" after "12") would push all
// later numbers up, so it is refused. A rule reads a code exactly as the page does that proposes the next.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/contract'
import type { Condition } from '#backend/documents/admin'
import { LOST_NUMBERS, type LostNumbers } from '#records/lost-numbers'
import { movedRecord } from './bin'
import type { Ask } from './index'
import { perCommit } from './per-commit'
import { insist } from './refusal'

/** "KHN-2026-": 8 */
export type Place = readonly [series: string, number: number]

export interface NumberBook {
  /** The collection, and where its records of a series are found. */
  name: string
  ofSeries: (series: string) => Condition
  /** Nothing: the record has no running number. */
  placeOf: (record: Data) => Place | undefined
  /** Numbers that the book may leave out. */
  skips?: number
  /** The highest number with which a series may begin, where a company had another book before. */
  begins?: number
}

const highestKnown = perCommit<number>()
function highestOf({ earlier, get }: Ask, { name, ofSeries, placeOf }: NumberBook, series: string): number {
  const found = highestKnown({ earlier })
  const key = `${name} ${series}`
  let highest = found.get(key)
  if (highest !== undefined) return highest
  highest = 0
  // Numbers that went lost are not given again.
  const lost = (get(`${LOST_NUMBERS}/${name}`) as unknown as LostNumbers | null)?.rows ?? []
  for (const one of [...earlier(name, ...ofSeries(series)), ...lost]) {
    const [own, last = 0] = placeOf(one) ?? []
    if (own === series && last > highest) highest = last // an older record may have none
  }
  found.set(key, highest)
  return highest
}

/** Is the number of a new record, or the new one of an old record, among the next ones of its series? */
export function runsOn(ask: Ask, book: NumberBook): boolean {
  const { doc, next } = ask
  const { placeOf, skips = 100, begins = 0 } = book
  const [series, number = 0] = (next && placeOf(next)) ?? []
  const known = doc ?? movedRecord(ask)[0]
  const [before, old] = (known && placeOf(known)) ?? []
  if (series === undefined || number <= skips || (before === series && Object.is(old, number))) return true
  // As they were before: two records of one commit would lead each other on.
  const highest = highestOf(ask, book, series)
  return insist(number <= (highest ? highest + skips : begins), `Số ${number} cách xa số cuối đang có (${highest}).`)
}

/** Has no other record the number that this write gives? */
export function isOnlyOne({ doc, next, find }: Ask, { name, ofSeries, placeOf }: NumberBook, number: string) {
  const place = next && placeOf(next)
  if (!place || isDeepStrictEqual(place, doc && placeOf(doc))) return true
  const isTaken = find(name, ...ofSeries(place[0])).some((one) => isDeepStrictEqual(placeOf(one), place))
  return insist(!isTaken, `Số ${number} đã có người dùng.`)
}
