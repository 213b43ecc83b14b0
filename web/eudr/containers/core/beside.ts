// Two books tell of what leaves a lot: containers, and the papers of the factory (vouchers, for latex export slips). A slip and
// a container of one delivery instruction are the same trucks, and count once.
import type { Beside, FinishedLot } from '#records/finished-lots'
import { round, sum } from '#utils/numbers'
import { codeKey, unaccentedWords } from '#utils/text'

function byDelivery(rows: readonly Beside[]) {
  const sums = new Map<string, number>()
  for (const { units, delivery = '' } of rows) sums.set(delivery, (sums.get(delivery) ?? 0) + units)
  return sums
}

/** What one book has of each delivery beyond the other one. Without a delivery nobody knows that it is the same. */
export function surplusOver(book: readonly Beside[], other: readonly Beside[]): Beside[] {
  const known = byDelivery(other)
  return [...byDelivery(book)].flatMap(([delivery, all]) => {
    const units = round(all - (delivery ? (known.get(delivery) ?? 0) : 0), 2)
    return units > 0 ? [{ units, ...(delivery && { delivery }) }] : []
  })
}

/** Those of other deliveries: what its own papers took lies in its containers, or will. */
export const ofOthers = (rows: readonly Beside[] = [], delivery?: string | null) =>
  rows.filter((one) => !one.delivery || one.delivery !== codeKey(delivery))
/** Units that are gone for this delivery. */
export const takenBeside = (rows: readonly Beside[] | undefined, delivery?: string | null) =>
  sum(ofOthers(rows, delivery).map(({ units }) => units))

/** Older copies of latex say only what all slips took together. */
export const leftBeside = ({ leftBeside: rows, kgDaXuatLyTam: kg }: FinishedLot, delivery?: string | null) =>
  rows || kg ? takenBeside(rows ?? [{ units: kg! }], delivery) : 0

const LEGAL_FORMS = new Set(
  'cong ty cty tnhh cp co phan mtv tm dv sx xnk company corp inc co ltd llc gmbh sas bv pte jsc'.split(' '),
)
/**
 * Each book has its customers typed by hand: a word of the name in common is enough, or its first letters ("LT Gloves" for
 * "Công ty Găng tay Lộc Thành").
 */
export function isOtherCustomer(one: unknown, other: unknown): boolean {
  const [names, others] = [one, other].map((name) => unaccentedWords(name).split(' ').filter(Boolean)) as [
    string[],
    string[],
  ]
  const own = (words: readonly string[]) => words.filter((word) => !LEGAL_FORMS.has(word))
  const lettersOf = (words: readonly string[]) => words.map((word) => word[0]).join('')
  const isIn = (words: readonly string[], whole: readonly string[]) =>
    own(words).some((word) => whole.includes(word) || (word.length > 1 && lettersOf(whole).includes(word)))
  return !!own(names).length && !!own(others).length && !isIn(names, others) && !isIn(others, names)
}
