// Legal citations in a text: "Nghị định số 214/2025/NĐ-CP", "Luật Đấu thầu", "khoản 2 Điều 5"; and which law each one names.
import { findNumber, numberKey, numberPattern, plainKey, shortNumber } from '#kiemsoatvanban/core/document-number'
import type { LegalReference } from '#kiemsoatvanban/page'

const ALONE = String.raw`(?<!\p{L})` // not inside another word
/** Decisions of ministries and companies may go without a year: 4353/QĐ-UBND. */
const YEARLESS = String.raw`\d+/[A-ZĐ]{1,8}(?:-[A-ZĐƯƠ\d]+)+`
/** The number by which a citation names a document; '' for an article, or a law cited by its name. */
export const citedNumber = (cited: string) => findNumber(cited) || (new RegExp(YEARLESS, 'iu').exec(cited)?.[0] ?? '')
const BARE = String.raw`(?<![\d/])(?:${numberPattern()}|${YEARLESS})`
const NUMBER = String.raw`(?:${numberPattern()}|\d+/\d{4}(?![\d/])|${YEARLESS})`

const numbered = (words: string) => new RegExp(String.raw`${ALONE}${words}\s+(?:số\s*:?\s*)?${NUMBER}`, 'giu')
/** A law is cited by its name, too, with or without number or year behind it. */
const LAW = String.raw`${ALONE}(?:Bộ\s+luật|Luật|BỘ\s+LUẬT|LUẬT)\s+(?=\p{Lu})[^\d\n.,;:()/“”"]{2,80}?`
const LAW_ENDS = String.raw`(?=\s+(?:và|ngày|của|được|này|hiện|quy\s+định|số)(?!\p{L})|\s*(?:[.,;:()/“”"\n]|$))`

/** In the order in which they count; also for the full texts of the register. */
const LEGAL_PATTERNS: readonly { regex: RegExp; type: string }[] = [
  { type: 'thongtulientich', regex: numbered(String.raw`Thông\s+tư\s+liên\s+tịch`) },
  { type: 'thongtu', regex: numbered(String.raw`Thông\s+tư`) },
  { type: 'nghidinh', regex: numbered(String.raw`Nghị\s+định`) },
  { type: 'nghiquyet', regex: numbered(String.raw`Nghị\s+quyết`) },
  { type: 'quyetdinh', regex: numbered(String.raw`Quyết\s+định`) },
  { type: 'phaplenh', regex: numbered(String.raw`Pháp\s+lệnh`) },
  { type: 'chithi', regex: numbered(String.raw`Chỉ\s+thị`) },
  { type: 'congvan', regex: numbered(String.raw`Công\s+văn`) },
  { type: 'boluat', regex: numbered(String.raw`Bộ\s+luật`) },
  { type: 'luat', regex: numbered('Luật') },
  {
    type: 'luat',
    regex: new RegExp(String.raw`${LAW}\s+(?:(?:số\s+)?${numberPattern()}|(?:năm\s+)?\d{4}(?![\d/]))`, 'gu'),
  },
  { type: 'luat', regex: new RegExp(`${LAW}${LAW_ENDS}`, 'gu') },
  { type: 'quychuan', regex: /(?<!\p{L})(?:QCVN|TCVN)\s*\d[\d-]*:\d{4}(?:\/[A-ZĐ]+)?/gu },
  { type: 'sohieu', regex: new RegExp(BARE, 'gu') },
  {
    type: 'shortref',
    regex: new RegExp(String.raw`${ALONE}(?:NĐ|TT|QĐ|NQ)\s+(?:số\s+)?\d+(?:/\d{4})?(?![\d/])`, 'gu'),
  },
  {
    type: 'dieu',
    regex:
      /(?<!\p{L})(?:(?:điểm\s+[a-zđ](?:\s*,)?\s+)?(?:khoản\s+\d+[a-zđ]?(?:\s*,)?\s+))?điều\s+\d+[a-zđ]?(?![\p{L}\d])|(?<!\p{L})khoản\s+\d+(?![\p{L}\d])/giu,
  },
]

/** In the order of the text; none lies over another. */
export function findCitations(text: string): LegalReference[] {
  const seen = new Set<string>()
  const found: LegalReference[] = []
  for (const { regex, type } of LEGAL_PATTERNS)
    for (const match of text.matchAll(regex)) {
      const [cited] = match
      const place = `${match.index}:${cited.length}`
      if (seen.has(place)) continue
      seen.add(place)
      found.push({
        text: cited,
        type,
        startIndex: match.index,
        endIndex: match.index + cited.length,
        matchedLegalDocId: '',
      })
    }
  found.sort((one, other) => one.startIndex - other.startIndex)
  const kept: LegalReference[] = []
  for (const one of found) {
    const last = kept.at(-1)
    if (!last || one.startIndex >= last.endIndex) kept.push(one)
    else if (one.endIndex - one.startIndex > last.endIndex - last.startIndex) kept[kept.length - 1] = one
  }
  return kept
}

/** 14/2025/NĐ-CP does not stand in 214/2025/NĐ-CP. */
function holdsNumber(text: string, number: string) {
  const digitEnds = /\d$/.test(number)
  for (let at = text.indexOf(number); at >= 0; at = text.indexOf(number, at + 1))
    if (!/\d/.test(text[at - 1] ?? '') && !(digitEnds && /\d/.test(text[at + number.length] ?? ''))) return true
  return false
}

interface Named {
  id: string
  number?: string
  title?: string
}

/** The first record whose number the citation names. By its title alone only where the citation gives no number. */
export function matchLaw<Law extends Named>(cited: string, laws: readonly Law[]): Law | undefined {
  const full = findNumber(cited)
  const numbered = laws.filter(({ number }) => numberKey(number))
  const withKey = (keyOf: typeof numberKey) => {
    const key = keyOf(cited)
    const named = keyOf(full || shortNumber(cited)) || key
    return numbered.find(({ number }) => {
      const own = keyOf(number)
      return holdsNumber(key, own) || holdsNumber(own, named)
    })
  }
  const byNumber = withKey(numberKey) ?? (full ? withKey(plainKey) : undefined)
  if (byNumber || full) return byNumber
  const words = cited.toLowerCase()
  return numbered.find(({ title }) => title?.trim() && words.includes(title.trim().toLowerCase()))
}
