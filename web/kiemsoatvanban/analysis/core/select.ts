// Which laws and internal documents go to the AI with a checked document, and which of them the register lacks.
import { findNumber, findNumbers, isInSet, numberKey, shortNumber } from '#kiemsoatvanban/core/document-number'
import { notInForce } from '#kiemsoatvanban/internal/core/in-force'
import type { LegalReference } from '#kiemsoatvanban/page'
import { allAmending, isOut, numbersIn } from '#kiemsoatvanban/register/core/law'
import { beginsAhead, normalizeExpDate } from '#kiemsoatvanban/updates/core/alerts'
import type { InternalDocument } from '#records/internal-documents'
import { CLEARED, type LegalDocument } from '#records/legal-documents'
import { isRelatedDomain } from './field-of-law'

export interface Law extends LegalDocument {
  id: string
}

export interface SentLaw {
  title: string
  number: string
  fullText: string
  /** Named by the document itself, or what amends or replaces such a law. */
  priority?: boolean
  amendedBy?: string
  replacedBy?: string
  /** It amends the law with this number. */
  isAmendmentOf?: string
  /** The day on which it begins, while that lies ahead. */
  _from?: string
  /** It replaces the law with this number, which has expired. */
  isReplacementOf?: string
  /** Out of force, sent for reference only. */
  _expired?: boolean
  /** Not the document names it, but the text of another chosen law. */
  _deepRef?: boolean
  _referencedBy?: string
}

export interface RelatedLaw {
  title: string
  number: string
  fullText: string
  /** The law in `relatedTo` amends this one, or has replaced it. */
  relationType: 'amends' | 'replaced-by-priority'
  relatedTo: string
}

/** A law that the analysis needed and could not send. */
export interface LawWithoutContent {
  number: string
  title: string
  /** '' where the register does not have it. */
  id: string
  referencedBy: string[]
}

export interface UsedLaw {
  number: string
  title: string
  role: 'match' | 'amendment' | 'replacement' | 'amended' | 'replaced' | 'cited'
  relatedTo: string
  hasContent: boolean
  expired: boolean
  replacedBy: string
}

export interface ExpiringLaw {
  number: string
  title: string
  expiredDate: string
  replacedBy: string
}

export interface InternalText {
  title: string
  number: string
  fullText: string
  /** Why nothing is held against it: it has ended, has not begun, or is a draft. */
  notInForce?: string
}

export interface Selection {
  allLegalDocs: SentLaw[]
  relatedDocs: RelatedLaw[]
  noContent: LawWithoutContent[]
  used: UsedLaw[]
  expired: ExpiringLaw[]
  expiring: ExpiringLaw[]
  intPriority: InternalText[]
  intOther: InternalText[]
  /** Keys of the laws that the AI gets to read, and of expired ones that it is told of with their replacement. */
  sent: Set<string>
}

const THE_UPLOAD = 'Văn bản tải lên'
/** Laws that only other laws cite: the AI reads some, the rest would drown the document. */
const MOST_CITED = 8

const known = (value: string | undefined) => (!value || value === CLEARED ? '' : value)
/** Of its issue, as its number says; NaN where it has none. */
const yearOf = (number?: string) => Number(shortNumber(number).split('/')[1])
const inOneLine = (text: string) => text.toLowerCase().trim().replace(/\s+/g, ' ')

interface Wanted {
  upload: string
  references: readonly LegalReference[]
  /** With their full texts. */
  register: readonly Law[]
  internal: readonly InternalDocument[]
  today: string
}

export function selectDocuments({ upload, references, register, internal, today }: Wanted): Selection {
  const text = inOneLine(upload) // a PDF parts long titles into lines
  const byKey = new Map<string, Law>()
  for (const law of register) {
    const key = numberKey(law.number)
    // Of two records with one number the one with a text counts.
    if (key && !byKey.get(key)?.fullText) byKey.set(key, law)
  }
  const find = (number?: string) => byKey.get(numberKey(number))
  /** Some law is amended or replaced before it begins, but none by an older one. */
  const isOlder = (number: string | undefined, law: LegalDocument) => {
    const [issued, since] = [find(number), law].map((one) => normalizeExpDate(one?.issuedDate))
    return issued && since ? issued < since : yearOf(number) < yearOf(law.number)
  }
  /** The editor enters here what replaces and amends a law. Some enter the old law with the new one, which means nothing. */
  const relatedTo = (law: LegalDocument) => law.relatedDocs?.filter(({ number }) => !isOlder(number, law))
  const replacementOf = (law: LegalDocument) =>
    known(law.replacedBy || relatedTo(law)?.find(({ relation, number }) => relation === 'thaythet' && number)?.number)
  const amendingOf = (law: LegalDocument) =>
    allAmending({ amendedBy: known(law.amendedBy), relatedDocs: relatedTo(law) })
  /** As entered, else the day on which the one that replaces it begins. */
  const endOf = (law: LegalDocument) =>
    normalizeExpDate(law.expiredDate) || normalizeExpDate(find(findNumber(replacementOf(law), 'words'))?.effectiveDate)
  const hasEnded = (law: LegalDocument) => !!endOf(law) && endOf(law) <= today
  /** Also where it is marked so and nobody knows the day. */
  const isOver = (law: LegalDocument) => hasEnded(law) || (isOut(law) && !endOf(law))

  const allLegalDocs: SentLaw[] = []
  const used: UsedLaw[] = []
  const lacking = new Map<string, LawWithoutContent>()
  const added = new Set<string>()

  const lack = (number: string, title: string, id: string, by: string) => {
    const known = lacking.get(numberKey(number))
    if (!known) lacking.set(numberKey(number), { number, title, id, referencedBy: [by] })
    else if (!known.referencedBy.includes(by)) known.referencedBy.push(by)
  }
  const use = (law: Law, role: UsedLaw['role'], relatedTo = '') => {
    const { number = '', title = '', fullText } = law
    const replacedBy = replacementOf(law)
    const expired = isOver(law)
    used.push({ number, title: title || number, role, relatedTo, hasContent: !!fullText, expired, replacedBy })
  }
  const send = (law: Law, marks: Partial<SentLaw>) => {
    const { number = '', title = '', fullText = '' } = law
    const _from = beginsAhead(law, today)
    allLegalDocs.push({ title: title || number, number, fullText, ...marks, ...(_from && { _from }) })
  }

  // ---- what the document names, with what amends and replaces it
  /** An amendment may have been amended again. */
  const sendAmendments = (law: Law) => {
    for (const amending of numbersIn(amendingOf(law))) {
      const amendment = find(amending)
      if (added.has(numberKey(amending))) continue
      if (!amendment?.fullText) {
        const title = amendment?.title || `VB sửa đổi ${law.number} (chưa có ${amendment ? 'nội dung' : 'trong CSDL'})`
        lack(amending, title, amendment?.id ?? '', law.number!)
        continue
      }
      added.add(numberKey(amending))
      use(amendment, 'amendment', law.number)
      send(amendment, { priority: true, isAmendmentOf: law.number })
      sendAmendments(amendment)
    }
  }
  const replacing = (law: Law) => {
    const named = findNumber(replacementOf(law), 'words') || replacementOf(law)
    return { named, replacement: find(named) }
  }
  /** What holds in the place of a law: its replacement may have been replaced, too. */
  const successorOf = (law: Law) => {
    const passed = new Set([law])
    let found = replacing(law)
    while (found.replacement && isOver(found.replacement) && replacementOf(found.replacement)) {
      passed.add(found.replacement)
      const next = replacing(found.replacement)
      if (next.replacement && passed.has(next.replacement)) break // each is said to replace the other
      found = next
    }
    return found
  }

  const priorityNumbers = new Set<string>()
  for (const { number: cited } of namedLaws(text, references, register)) {
    const law = find(cited!)!
    const { number = '', title = '', fullText = '', id } = law
    const key = numberKey(number)
    priorityNumbers.add(key)
    if (added.has(key)) continue
    added.add(key)
    const replacedBy = replacementOf(law)
    const amendedBy = numbersIn(amendingOf(law))
      .filter((one) => !beginsAhead(find(one) ?? {}, today))
      .join(', ')
    use(law, 'match')
    if (hasEnded(law) && replacedBy) console.info(`[phan-tich] ${number} hết hiệu lực, dùng ${replacedBy}`)
    else if (fullText) send(law, { priority: true, amendedBy, replacedBy, ...(isOver(law) && { _expired: true }) })
    else lack(number, title || number, id, THE_UPLOAD)

    sendAmendments(law)
    if (!replacedBy || endOf(law) > today) continue // until its last day it holds itself
    const { named, replacement } = successorOf(law)
    if (replacement?.fullText) {
      if (added.has(numberKey(named))) {
        // The document names both: the AI has to know that one of them is out of date.
        const known = allLegalDocs.find((one) => numberKey(one.number) === numberKey(named))
        if (known && isOver(law)) known.isReplacementOf ??= number
        continue
      }
      added.add(numberKey(named))
      use(replacement, 'replacement', number)
      send(replacement, { priority: true, isReplacementOf: number })
      sendAmendments(replacement)
    } else if (replacement)
      lack(replacement.number!, replacement.title || named, replacement.id, `${number} (hết HL, cần VB thay thế)`)
    else {
      console.info(`[phan-tich] ${named} thay thế ${number}, chưa có trong CSDL`)
      lack(named, `VB thay thế ${number} (chưa có trong CSDL)`, '', `${number} (hết HL)`)
    }
  }

  // ---- what those amend or have replaced
  const relatedDocs: RelatedLaw[] = []
  for (const law of register) {
    const { number = '', title = '', fullText = '' } = law
    if (!numberKey(number) || !fullText || priorityNumbers.has(numberKey(number))) continue
    const amendedBy = known(law.amendedBy) || amendingOf(law)
    const amending = find(amendedBy)
    if (priorityNumbers.has(numberKey(amendedBy)) && !(amending && isOut(amending) && replacementOf(amending))) {
      relatedDocs.push({ title, number, fullText, relationType: 'amends', relatedTo: amendedBy })
      continue
    }
    for (const replacing of findNumbers(replacementOf(law)))
      if (priorityNumbers.has(numberKey(replacing)))
        relatedDocs.push({ title, number, fullText, relationType: 'replaced-by-priority', relatedTo: replacing })
  }
  for (const { number, relationType, relatedTo } of relatedDocs) {
    const key = numberKey(number)
    const law = find(number)!
    if (added.has(key)) continue
    added.add(key)
    use(law, relationType === 'amends' ? 'amended' : 'replaced', relatedTo)
    // The document is held against the law in force: what that has replaced is only named.
    if (relationType === 'amends' && !isOver(law)) send(law, { amendedBy: relatedTo })
  }

  // ---- what the chosen laws cite
  const [parent] = allLegalDocs
  const registered = new Set(byKey.keys())
  const cited: { law: Law; by: string }[] = []
  const beyond = new Map<string, { number: string; referencedBy: string[] }>()
  for (const { number: by, fullText } of allLegalDocs)
    for (const number of new Set(findNumbers(fullText))) {
      if (!isInSet(number, registered)) {
        const entry = beyond.get(numberKey(number)) ?? { number, referencedBy: [] }
        if (!entry.referencedBy.includes(by)) entry.referencedBy.push(by)
        beyond.set(numberKey(number), entry)
        continue
      }
      const law = find(number)
      if (!law || added.has(numberKey(number)) || hasEnded(law) || isOut(law)) continue
      if (!isRelatedDomain(parent!, law, text)) continue
      added.add(numberKey(number))
      cited.push({ law, by })
    }
  for (const { law, by } of cited.filter(({ law: { fullText } }) => fullText).slice(0, MOST_CITED)) {
    use(law, 'cited', by)
    send(law, { _deepRef: true, _referencedBy: by, amendedBy: amendingOf(law) })
  }
  for (const { law, by } of cited) if (!law.fullText) lack(law.number!, law.title || law.number!, law.id, by)

  // ---- what the register lacks
  for (const { text: said, matchedLegalDocId } of references) {
    const number = findNumber(said)
    if (number && !matchedLegalDocId && !isInSet(number, registered)) lack(number, said, '', THE_UPLOAD)
  }
  for (const { number, referencedBy } of beyond.values())
    for (const by of referencedBy) lack(number, `VB số ${number}`, '', by)

  const sent = new Set(allLegalDocs.map(({ number }) => numberKey(number)))
  const told = allLegalDocs.flatMap(({ isReplacementOf }) => (isReplacementOf ? [numberKey(isReplacementOf)] : []))
  const isWorthAdding = ({ number, referencedBy }: LawWithoutContent) => {
    if (sent.has(numberKey(number))) return false
    const law = find(number)
    if (!law) return true
    if (isOut(law) || replacementOf(law) || law.relatedDocs?.some(({ relation }) => relation === 'thaythet'))
      return false
    return (
      !hasEnded(law) && (referencedBy.includes(THE_UPLOAD) || !parent?.priority || isRelatedDomain(parent, law, text))
    )
  }

  const named = used.map((one) => find(one.number)!)
  const about = (law: Law): ExpiringLaw => ({
    number: law.number ?? '',
    title: law.title || law.number || '',
    expiredDate: endOf(law),
    replacedBy: replacementOf(law),
  })
  return {
    allLegalDocs,
    relatedDocs,
    noContent: [...lacking.values()].filter(isWorthAdding),
    used,
    expired: named.filter(isOver).map(about),
    expiring: named.filter((law) => endOf(law) > today).map(about),
    ...sortInternal(text, references, internal, today),
    sent: new Set([...sent, ...told]),
  }
}

/** The laws that citations were matched to, then those whose titles stand in the document. */
function namedLaws(text: string, references: readonly LegalReference[], register: readonly Law[]) {
  const byId = new Map(register.map((law) => [law.id, law]))
  const cited = references.flatMap(({ matchedLegalDocId }) => byId.get(matchedLegalDocId) ?? [])
  const titled = register.filter(({ title = '' }) => title.trim().length >= 10 && text.includes(inOneLine(title)))
  return [...new Set([...cited, ...titled])].filter(({ number }) => numberKey(number))
}

/** Rules of the company that the document refers to, and all others. */
function sortInternal(
  text: string,
  references: readonly LegalReference[],
  internal: readonly InternalDocument[],
  today: string,
) {
  const cited = references.map((reference) => reference.text.toLowerCase())
  const isDirect = ({ number = '', title = '', referencedLaws = [] }: InternalDocument) => {
    if (number.trim() && text.includes(number.trim().toLowerCase())) return true
    const words = title
      .toLowerCase()
      .split(/\s+/)
      .filter((word) => word.length > 3)
    const found = words.filter((word) => text.includes(word)).length
    if (found >= (words.length <= 3 ? 1 : 2)) return true
    return referencedLaws.some((law) => law.number && cited.some((one) => one.includes(law.number.toLowerCase())))
  }
  const intPriority: InternalText[] = []
  const intOther: InternalText[] = []
  for (const one of internal) {
    const { number = '', title = '', fullText } = one
    if (!fullText) continue
    const entry = { title, number, fullText, notInForce: notInForce(one, today) }
    ;(isDirect(one) ? intPriority : intOther).push(entry)
  }
  return { intPriority, intOther }
}
