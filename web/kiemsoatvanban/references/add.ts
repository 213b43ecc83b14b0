// Laws that the open document cites and the register lacks: they are added with what the citation says, to be completed.
import { showToast } from '#components/toast'
import { findNumber, isInSet, numberKey } from '#kiemsoatvanban/core/document-number'
import { DEFAULT_EXT_TYPES } from '#kiemsoatvanban/core/document-types'
import { type LegalReference, page } from '#kiemsoatvanban/page'
import { loadLegalDocs } from '#kiemsoatvanban/register/documents'
import { LAW_FIELDS, LEGAL_DOCUMENTS, type LegalDocument } from '#records/legal-documents'
import { collection, db, doc, getDocsFromServer, limit, query, runTransaction, serverTimestamp, where } from '#utils/db'
import { faultsOf } from '#utils/documents/declared'
import { me } from '#utils/me'
import { documentId } from '#utils/text'
import { typeByNumber } from '#kiemsoatvanban/register/core/edit'
import { citedNumber, matchLaw } from './core/citations'

/** One of each law: citations that give a number which the register does not have. */
export function missingFromRegister(references: readonly LegalReference[]) {
  const registered = new Set(page.legalDocsCache.map(({ number }) => numberKey(number)).filter(Boolean))
  const missing = new Map<string, LegalReference>()
  for (const one of references) {
    const number = findNumber(one.text)
    if (!one.matchedLegalDocId && number && !isInSet(number, registered)) {
      const key = numberKey(number)
      if (!missing.has(key)) missing.set(key, one)
    }
  }
  return [...missing.values()]
}

/**
 * Adds a law unless the register has its number; answers the id of a new record. The id is made of the number: two people
 * who add the same law at the same time make one record.
 */
export async function addLaw(law: LegalDocument): Promise<string | undefined> {
  const laws = collection(db, LEGAL_DOCUMENTS)
  const { number = '', title } = law
  const key = numberKey(number)
  if (!key && !title) return undefined
  if (key) {
    if (page.legalDocsCache.some((known) => numberKey(known.number) === key)) return undefined
    if (!(await getDocsFromServer(query(laws, where('number', '==', number), limit(1)))).empty) return undefined
  }
  const ref = key ? doc(laws, documentId(key)) : doc(laws)
  // What the AI found may be a day that no calendar has: it is left open.
  const impossible = Object.fromEntries(faultsOf(LAW_FIELDS, law).map(({ field }) => [field, '']))
  return runTransaction(db, async (transaction) => {
    if ((await transaction.get(ref)).exists()) return undefined
    const empty = { issuedBy: '', issuedDate: '', effectiveDate: '', expiredDate: '', replacedBy: '', amendedBy: '' }
    transaction.set(ref, {
      ...empty,
      type: 'luat',
      status: 'active',
      summary: '',
      keywords: '',
      title: '',
      needsReview: true,
      hasFullText: false,
      ...law,
      ...impossible,
      number,
      fullTextUrl: '',
      fullText: '',
      relatedDocs: [],
      createdAt: serverTimestamp(),
      updatedAt: serverTimestamp(),
      createdBy: me.id,
    })
    return ref.id
  })
}

export async function addCited(references: readonly LegalReference[]) {
  if (!me.writes) return
  if (!page.legalDocsCacheReady) return showToast('CSDL đang tải, hãy thử lại sau giây lát', 'warning')
  let added = 0
  for (const one of references) {
    const number = citedNumber(one.text)
    const type = Object.hasOwn(DEFAULT_EXT_TYPES, one.type) ? one.type : typeByNumber(number)
    if (await addLaw({ type, number, title: one.text.replace(/\s+/g, ' ') })) added++
  }
  if (!added) showToast('Văn bản đã có trong CSDL', 'info')
  else showToast(`Đã thêm ${added} văn bản vào CSDL. Cần bổ sung thông tin và nội dung ở tab CSDL.`, 'success')
  await loadLegalDocs(true)
  for (const one of page.detectedReferences) one.matchedLegalDocId ||= matchLaw(one.text, page.legalDocsCache)?.id ?? ''
}

export const addAllMissingToCSDL = () => addCited(missingFromRegister(page.detectedReferences))
