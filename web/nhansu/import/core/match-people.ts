// Rows of a workbook that belong to people: which columns, which person, which values.
import { type Employee, isOut } from '#nhansu/core/people'
import { belowHeading } from '#utils/papers/excel'

/** By the texts of the heading row; empty cells are ''. */
export type SheetRow = Record<string, unknown>

const textOf = (cell: unknown) => String(cell ?? '').trim()
/** A list may begin with its title: the headings stand in the first row that names cards or addresses, else in the first. */
function headingRow(rows: readonly (readonly unknown[])[]) {
  const names = (cell: unknown) => [headings.cccd, headings.email].some((one) => one.test(textOf(cell).toLowerCase()))
  return Math.max(
    0,
    rows.findIndex((row) => new Set(row.map(textOf).filter(Boolean)).size > 1 && row.some(names)),
  )
}

export function recordsOf(all: readonly (readonly unknown[])[]): SheetRow[] {
  const start = headingRow(all)
  const first = belowHeading(all, start)
  // Of heads in two lines the lower one names the column ("Số" below "CCCD"), with the upper one.
  const names = (all[start] ?? []).map((head, at) => {
    const lines = all.slice(start, first).map((row) => textOf(row[at]))
    return [...new Set(lines)].filter((line) => /\p{L}/u.test(line)).join(' ') || textOf(head)
  })
  return all
    .slice(first)
    .filter((row) => row.some((cell) => cell !== '' && cell != null))
    .map((row) => Object.fromEntries(names.flatMap((name, at) => (name ? [[name, row[at] ?? '']] : []))))
}

export interface Columns {
  match: string
  cccd: string
  email: string
}

/** Whole words: "Username" is nobody's name. */
const heading = (texts: string) => new RegExp(`(?<!\\p{L})(${texts})(?!\\p{L})`, 'u')
const headings: Record<keyof Columns, RegExp> = {
  match: heading('họ tên|hoten|tên(?! đăng nhập)|name'),
  cccd: heading('cccd|cmnd|căn cước'),
  email: heading('e-?mail|mail'),
}

/** The last heading that fits. */
export function guessColumns(heads: readonly string[]): Columns {
  const last = (kind: keyof Columns) => heads.filter((head) => headings[kind].test(head.toLowerCase())).at(-1)
  return { match: last('match') ?? heads[0] ?? '', cccd: last('cccd') ?? '', email: last('email') ?? '' }
}

/** An exact code, an exact name, or whole words of one name alone: another person's number must not be overwritten. */
function personFor(value: unknown, people: readonly Employee[]): Employee | undefined {
  const wanted = String(value ?? '')
    .normalize('NFC')
    .trim()
    .toLowerCase()
  if (!wanted) return undefined
  const name = ({ hoTen }: Employee) => hoTen.normalize('NFC').trim().toLowerCase()
  const only = (found: Employee[]) => (found.length === 1 ? found[0] : undefined)
  const coded = people.filter(({ employeeCode }) => employeeCode.toLowerCase() === wanted)
  // Who came back has his old number in a new record.
  if (coded.length) return only(coded) ?? only(coded.filter((one) => !isOut(one)))
  const named = people.filter((one) => name(one) === wanted)
  return named.length ? only(named) : only(people.filter((one) => ` ${name(one)} `.includes(` ${wanted} `)))
}

/** A number cell has lost the zeros in front of its twelve digits; a text that begins with one has lost others. */
export function cardNumber(cell: unknown) {
  const text = textOf(cell).replace(/(?<=\d)[\s.]+(?=\d)/g, '') // "079 087 001 235"
  return /^[1-9]\d{9,10}$/.test(text) ? text.padStart(12, '0') : text
}
/** Of today's cards, and of those before them. */
const isCard = (text: string) => /^(\d{9}|\d{12})$/.test(text)

export interface Match {
  row: SheetRow
  value: unknown
  cccd: string
  email: string
  /** What stands there in place of a card's number or an address: it is not written. */
  unreadCard?: string
  unreadEmail?: string
  /** Another row has other values for the same person: none of them is written. */
  clash?: boolean
  /** Who has this card already, or stands with it in another row: it is not written. */
  holder?: Employee
  person?: Employee
}

export function matchRows(rows: readonly SheetRow[], columns: Columns, people: readonly Employee[]): Match[] {
  const matches = rows.map((row): Match => {
    const person = personFor(row[columns.match], people)
    const card = columns.cccd ? cardNumber(row[columns.cccd]) : ''
    const written = columns.email ? textOf(row[columns.email]) : ''
    // The exported list has the account's own address there: it is nobody's personal one.
    const email = written.toLowerCase() === person?.email?.toLowerCase() ? '' : written
    const isAddress = /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)
    return {
      row,
      value: row[columns.match],
      cccd: isCard(card) ? card : '',
      ...(card && !isCard(card) && { unreadCard: card }),
      email: isAddress ? email : '',
      ...(email && !isAddress && { unreadEmail: email }),
      person,
    }
  })
  const differ = (key: 'cccd' | 'email') => (one: Match) =>
    !!one.person &&
    !!one[key] &&
    matches.some((other) => other.person === one.person && !!other[key] && other[key] !== one[key])
  const [cards, addresses] = [differ('cccd'), differ('email')]
  return matches.map((one) => (cards(one) || addresses(one) ? { ...one, clash: true } : one))
}

/**
 * Signatures are asked for by the card, from whoever it belongs to: none goes to a second person. `holders`: accounts that have it
 * now, by its number. Who gets another card by the same list gives his own free.
 */
export function withHolders(
  matches: readonly Match[],
  holders: ReadonlyMap<string, readonly string[]>,
  people: readonly Employee[],
): Match[] {
  const given = matches.filter(({ person, cccd, clash }) => person && cccd && !clash)
  const leaves = (id: string, card: string) => given.some((one) => one.person!.id === id && one.cccd !== card)
  return matches.map((one) => {
    const { person, cccd } = one
    if (!person || !cccd) return one
    const beside = given.find((other) => other.cccd === cccd && other.person !== person)?.person
    const has = people.find(
      (other) =>
        other.id !== person.id && !isOut(other) && holders.get(cccd)?.includes(other.id) && !leaves(other.id, cccd),
    )
    const holder = beside ?? has
    return holder ? { ...one, holder } : one
  })
}
