// Numbers of legal documents, 214/2025/NĐ-CP: how they are found in a text, and when two of them name the same document.
import { codeKey, unaccented } from '#utils/text'

/** How far the code behind the year reaches depends on where the number stands. */
const codes = {
  /** As issued: letters, digits, underscores and hyphens. */
  plain: String.raw`[A-Za-zĐđƠơƯư\d_-]+`,
  /** In what the AI writes about a regulation: all letters with marks, no digits. */
  letters: String.raw`[A-Za-z\u00C0-\u024F-]+`,
  /** In running text, up to the next sign: blank, comma or semicolon. */
  words: String.raw`[^\s,;]+`,
  /** In a summary, where a full stop ends it, too. */
  summary: String.raw`[^\s.,;]+`,
}
export type NumberForm = keyof typeof codes

/** For use inside larger patterns. */
export const numberPattern = (form: NumberForm = 'plain') => String.raw`(?<!\d)\d+/\d{4}/${codes[form]}`

/** The first document number of a text; '' for none. */
export const findNumber = (text: string | null | undefined, form?: NumberForm) =>
  new RegExp(numberPattern(form)).exec(text ?? '')?.[0] ?? ''

/** All of them, in the order of the text, repeats kept. */
export const findNumbers = (text: string | null | undefined, form?: NumberForm) =>
  (text ?? '').match(new RegExp(numberPattern(form), 'g')) ?? []

/** "214/2025", from which people know a document; '' where the number has no year (4353/QĐ-UBND). */
export const shortNumber = (text: string | null | undefined) => /(?<!\d)\d+\/\d{4}/.exec(text ?? '')?.[0] ?? ''

/** Each citation of a long text is held against all numbers of the register. */
const keys = new Map<string, string>()
/** Two numbers name the same document when their keys are equal. */
export function numberKey(number: string | null | undefined) {
  if (!number) return ''
  let key = keys.get(number)
  if (key === undefined) keys.set(number, (key = codeKey(number).toLowerCase()))
  return key
}

/** As it is where somebody typed "214/2025/ND-CP": for questions, and where no number has the key itself. */
export const plainKey = (number: string | null | undefined) => unaccented(numberKey(number))

/** The leading digits, the slash and the year of a number; '' where it has no year. */
export const shortKey = (number: string | null | undefined) => /^\d+\/\d{4}/.exec(numberKey(number))?.[0] ?? ''

/** Is the document among those with these keys? One whose key begins alike is the same document, written otherwise. */
export function isInSet(number: string | null | undefined, keys: ReadonlySet<string>) {
  if (!numberKey(number)) return false
  if (keys.has(numberKey(number))) return true
  const short = shortKey(number)
  return !!short && [...keys].some((key) => key.startsWith(short))
}
