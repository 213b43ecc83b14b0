// Vietnamese texts: searching without accents, ordering, the one spelling of codes, and typed text as document id or file name.

let folded = new Map<string, string>()
let foldedBefore = folded
/** What is remembered at most: some megabytes. */
const FOLDED = { texts: 20_000, length: 400 }

/**
 * Lower case, without accents, đ as d, single blanks: "Đội  Bến Cát" → "doi ben cat". Searches fold the same thousands of
 * names at every letter: they are remembered.
 */
export function unaccented(text: unknown) {
  const written = String(text ?? '')
  const known = folded.get(written) ?? foldedBefore.get(written)
  if (known !== undefined) return known
  const plain = written
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/đ/g, 'd')
    .replace(/\s+/g, ' ')
    .trim()
  if (folded.size >= FOLDED.texts) {
    foldedBefore = folded // of a longer list the rest would push all out, and the next letter begin anew
    folded = new Map()
  }
  if (written.length <= FOLDED.length) folded.set(written, plain)
  return plain
}

/** Several texts as one to search in; what is missing leaves nothing. */
export const unaccentedTexts = (texts: readonly unknown[]) => unaccented(texts.map((text) => text ?? '').join(' '))

/** The same with nothing but letters, digits and single blanks: "Cty TNHH An-Phát" → "cty tnhh an phat". */
export const unaccentedWords = (text: unknown) =>
  unaccented(text)
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()

/**
 * The text of a file as people type it: some programs write each accent as a sign of its own, and many a hyphen that does
 * not break.
 */
export const typedText = (text: string) => text.normalize('NFC').replace(/[\u2010\u2011]/g, '-')

/** What a file cuts where its line or cell is full: "Máy in" and "laser", "12/BG-" and "AP". */
export const oneLine = (text: unknown) =>
  typedText(String(text ?? ''))
    .replace(/(?<=[\p{L}\p{N}]-)\s*\n\s*(?=[\p{L}\p{N}])/gu, '')
    .replace(/\s+/g, ' ')
    .trim()

/** A cell of a CSV file, in quotes. No text becomes a formula there: table programs would run it. */
export function csvCell(value: unknown) {
  const written = String(value ?? '')
  const runs = typeof value === 'string' && /^[=+\-@\t\r]/.test(written) && !/^-?[\d.,]+$/.test(written)
  return `"${runs ? "'" : ''}${written.replaceAll('"', '""')}"`
}

/** What stands before and after the first such sign: "Số: HC-12". Both are empty where a line has none. */
export function pairIn(line: string, sign: RegExp): [name: string, value: string] {
  const at = line.search(sign)
  return at < 1 ? ['', ''] : [line.slice(0, at).trim(), line.slice(at + 1).trim()]
}

/** The key under which codes, plates, team and point names are compared: "Lô 12-A" and "lo12a" → "LO12A"; 0 counts as none. */
export const normCode = (value: unknown) =>
  value
    ? String(value)
        .normalize('NFKD')
        .replace(/[đĐ]/g, 'D')
        .toUpperCase()
        .replace(/[^A-Z0-9]/g, '')
    : ''

/** What nobody sees: signs that come along from Word, a joiner between letters. Braille has a blank of its own. */
const UNSEEN = /[\p{DI}\p{Cf}\u2800]/gu
/**
 * One code has one spelling: "HĐ  7 " is "HĐ 7", "Ａ1" is "A1", and letters and accents stand together. Codes are stored so (`is:
 * 'code'` of `records/declaration`) and looked up so.
 */
export function plainCode(code: unknown): string {
  const text = String(code ?? '')
  if (/^[!-~]*$/.test(text)) return text
  const seen = text.normalize('NFKC').replace(UNSEEN, '').normalize('NFKC')
  return seen
    .replace(/[\p{Pd}−]/gu, '-')
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim()
}

/** The key under which codes are compared: "hd 7/ab" and "HD7/AB" are one, "HD-1/12" and "HD-11/2" are two. */
export const codeKey = (code: unknown) => plainCode(code).replaceAll(' ', '').toUpperCase()

/** How one code may stand in older records, for who looks it up letter by letter. */
export function spellings(code: string): string[] {
  const [plain, key] = [plainCode(code), codeKey(code)]
  const range = (text: string) => text.replace(/(\d)-(?=\d)/g, '$1–') // lots "200–203K"
  return [...new Set([code, plain, plain.toUpperCase(), key, key.toLowerCase(), range(plain), range(key)])]
}

/** Vietnamese letters as plain ones, "Đội" as "Doi"; all else stays. For fonts and readers that know no Vietnamese. */
export const plainLetters = (value: unknown) =>
  String(value ?? '')
    .normalize('NFD')
    .replace(/([aeiouy])[\u0300-\u0303\u0306\u0309\u031b\u0323]+/gi, '$1')
    .replace(/đ/g, 'd')
    .replace(/Đ/g, 'D')
    .normalize('NFC')

/** Does each word of the query stand somewhere in the texts? An empty query matches everything. */
export function matchesQuery(query: string, ...texts: unknown[]): boolean {
  const words = unaccented(query)
  if (!words) return true
  const hay = unaccentedTexts(texts)
  return words.split(' ').every((word) => hay.includes(word))
}

let collator: Intl.Collator | undefined
/** Vietnamese order, numbers by their value: "Tổ 2" before "Tổ 10". */
export const compareText = (a: unknown, b: unknown) =>
  a === b // lists are sorted by team first, and have a handful of teams
    ? 0
    : (collator ??= new Intl.Collator('vi', { numeric: true })).compare(String(a ?? ''), String(b ?? ''))
/** `rows.sort(byText((row) => row.name))` */
export const byText =
  <Row>(text: (row: Row) => unknown) =>
  (a: Row, b: Row) =>
    compareText(text(a), text(b))

const control = /\p{Cc}/gu

/**
 * Typed text as a document id. A slash would name another path; a few forms are reserved.
 * Nothing typed is an error: all empty codes would meet in one document.
 */
export function documentId(typed: unknown, instead = '-'): string {
  const id = String(typed ?? '')
    .normalize('NFC')
    .replace(control, '')
    .trim()
    .replace(/\//g, instead)
  if (!id) throw new Error('Mã không được để trống')
  if (/^\.\.?$/.test(id)) return id.replace(/\./g, '_')
  return id.replace(/^__(.*)__$/s, '_$1_')
}

/** Any text as one part of a path in the file store: "Bản 1.pdf" → "B_n_1.pdf". */
export const pathPart = (text: string) => text.replace(/[^A-Za-z0-9_.-]/g, '_').replace(/^\.{1,2}$/, '_') || '_'

/** Does it look like what it is? "CN00001 " or "ＣN00001" would be a second worker's document. */
export const isPlainId = (id: string) => /^[!-~]+$/.test(id) || id === id.replace(HIDDEN, '').trim().normalize('NFC')
const HIDDEN = /[\p{Cc}\u00ad\u200b\u200e\u200f\u2060\ufeff\uff01-\uff5e]/gu

/** May the typed text serve as a document id just as it stands? For forms that refuse instead of replacing. */
export const isDocumentId = (typed: string) =>
  typeof typed === 'string' && !!typed.replace(control, '').trim() && documentId(typed) === typed // records hold anything

/** Typed text as a file name, accents kept: "Báo cáo 1/2026.xlsx" → "Báo cáo 1-2026.xlsx". */
export function fileName(typed: unknown): string {
  const name = String(typed ?? '')
    .normalize('NFC')
    .replace(control, ' ')
    .replace(/[\\/:*?"<>|#%[\]]+/g, '-')
    .replace(/\s+/g, ' ')
    .replace(/^[.\s]+|(?<![.\s])[.\s]+$/g, '')
  const ending = /\.\w{1,8}$/.exec(name)?.[0] ?? ''
  const stem = name.slice(0, name.length - ending.length).slice(0, 120) || 'tep'
  return (/^(con|prn|aux|nul|com\d|lpt\d)$/i.test(stem) ? `_${stem}` : stem) + ending
}

/** Of a file's name: "Ảnh thẻ.JPG" → "jpg"; '' for one without. */
export const extensionOf = (name: string) => (name.includes('.') ? name.split('.').pop()!.toLowerCase() : '')

/** "a.pdf", or "a (2).pdf" where that one is taken: for files of one folder or archive. */
export function freeName(name: string, taken: (name: string) => boolean): string {
  let free = name
  for (let n = 2; taken(free); n++) free = name.replace(/(\.\w{1,5})?$/, ` (${n})$1`)
  return free
}
