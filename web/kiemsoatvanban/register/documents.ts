// The page's list of laws: filled at the start, and read again after every change.
import { redraw } from '#components/screens'
import { numberKey } from '#kiemsoatvanban/core/document-number'
import { type Light, readLightList } from '#kiemsoatvanban/light-list'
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

/** Of the last attempt; the list keeps what it held. */
export const loading = { failed: false }
let running: Promise<void> | undefined

const uncleared = (law: Light<LegalDocument>): LegalEntry => ({
  ...law,
  ...(law.replacedBy === CLEARED && { replacedBy: '', _replacedByCleared: true }),
  ...(law.amendedBy === CLEARED && { amendedBy: '', _amendedByCleared: true }),
})

/** Done when the list is complete or the read has failed; `again` after a change, also while another read runs. */
export function loadLegalDocs(again = false): Promise<void> {
  if (!again && page.legalDocsCacheReady) redraw()
  else if (again || !running) running = read()
  return running ?? Promise.resolve()
}

async function read() {
  loading.failed = false
  redraw()
  await Promise.resolve() // `running` is this read from here on
  const mine = running
  const use = (laws: Light<LegalDocument>[], complete: boolean) => {
    if (running !== mine) return // a later read knows more
    page.legalDocsCache = laws.map(uncleared)
    page.legalDocsCacheReady ||= complete
    redraw()
  }
  try {
    // A complete list stays on screen until the new one is complete, too.
    const early = page.legalDocsCacheReady ? undefined : (laws: Light<LegalDocument>[]) => use(laws, false)
    use(await readLightList(LEGAL_DOCUMENTS, fields, early), true)
  } catch (error) {
    console.error('[register]', error)
    loading.failed ||= running === mine
  }
  if (running !== mine) return running
  running = undefined
  redraw()
}

export const isLoading = () => !!running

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
