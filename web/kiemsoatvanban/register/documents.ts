// The page's list of laws: filled at the start, and read again after every change.
import { numberKey } from '#kiemsoatvanban/core/document-number'
import { lightList, type Light } from '#kiemsoatvanban/light-list'
import { type LegalEntry, page } from '#kiemsoatvanban/page'
import { CLEARED, LEGAL_DOCUMENTS, type LegalDocument } from '#records/legal-documents'
import { db, doc, getDocFromServer } from '#utils/db'

/** All but the full text. */
const fields: (keyof LegalDocument)[] = [
  'type',
  'number',
  'title',
  'issuedBy',
  'issuedDate',
  'effectiveDate',
  'expiredDate',
  'status',
  'summary',
  'keywords',
  'fullTextUrl',
  'relatedDocs',
  'replacedBy',
  'amendedBy',
  'amendmentNotes',
  'needsReview',
  'createdAt',
  'createdBy',
  'updatedAt',
  'updatedBy',
]

const uncleared = (law: Light<LegalDocument>): LegalEntry => ({
  ...law,
  ...(law.replacedBy === CLEARED && { replacedBy: '', _replacedByCleared: true }),
  ...(law.amendedBy === CLEARED && { amendedBy: '', _amendedByCleared: true }),
})

/** `loadLegalDocs(again)` fills the register's list; one that is ready is only shown again, unless `again`. */
export const {
  load: loadLegalDocs,
  loading,
  isLoading,
} = lightList<LegalDocument>({
  name: LEGAL_DOCUMENTS,
  fields,
  isReady: () => page.legalDocsCacheReady,
  use(laws, complete) {
    page.legalDocsCache = laws.map(uncleared)
    page.legalDocsCacheReady ||= complete
  },
})

export const lawById = (id: string) => page.legalDocsCache.find((law) => law.id === id)

/** Also numbers in another spelling. */
export function lawByNumber(number?: string) {
  const key = numberKey(number)
  return key ? page.legalDocsCache.find((law) => numberKey(law.number) === key) : undefined
}

/** As it is stored now, with its full text; undefined when it has been deleted. */
export async function storedLaw(id: string): Promise<LegalEntry | undefined> {
  const found = await getDocFromServer(doc(db, LEGAL_DOCUMENTS, id))
  const law = found.data() as LegalDocument | undefined
  return law && uncleared({ ...law, id, hasFullText: !!law.fullText })
}
