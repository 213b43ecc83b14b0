// The page's list of the company's own documents, read when it is first shown and after every change.
import { showToast } from '#components/toast'
import { lightList } from '#kiemsoatvanban/light-list'
import { type InternalEntry, page } from '#kiemsoatvanban/page'
import { INTERNAL_DOCUMENTS, type InternalDocument } from '#records/internal-documents'
import { today } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { me } from '#utils/me'
import { notInForce } from './core/in-force'

/**
 * `fullText` is left out on purpose: the list entries carry `hasFullText` in its place, and
 * storedInternal() fetches the text of a single document. A field that the table, the detail
 * dialog or stateOf() needs from the list has to be named here.
 */
const { load, loading, isLoading } = lightList<InternalDocument>({
  name: INTERNAL_DOCUMENTS,
  fields: [
    'type',
    'number',
    'title',
    'department',
    'scope',
    'issuedBy',
    'approvedBy',
    'issuedDate',
    'effectiveDate',
    'expiryDate',
    'version',
    'status',
    'summary',
    'keywords',
    'referencedLaws',
    'relatedInternalDocs',
    'createdAt',
    'createdBy',
    'updatedAt',
    'updatedBy',
  ],
  isReady: () => page.internalDocsCacheReady,
  use(documents, complete) {
    page.internalDocsCache = documents
    // Once a complete reading has been seen, a later incomplete one does not take the flag back.
    page.internalDocsCacheReady ||= complete
  },
})
export { isLoading, loading }

export async function loadInternalDocs(forceReload = false) {
  await load(forceReload)
  // The failure is read from the shared `loading` state, so callers need not catch anything to
  // have it reported.
  if (loading.failed) showToast('Lỗi tải VB nội bộ', 'error')
}

export const internalById = (id: string) => page.internalDocsCache.find((one) => one.id === id)

/** As it is stored now, with its full text; undefined when it has been deleted. */
export async function storedInternal(id: string): Promise<InternalEntry | undefined> {
  const found = await getDocFromServer(doc(db, INTERNAL_DOCUMENTS, id))
  const stored = found.data() as InternalDocument | undefined
  return stored && { ...stored, id, hasFullText: !!stored.fullText }
}

/**
 * Without the check of `createdBy`, a record that names no maker could match a user without an id.
 */
export const mayDelete = ({ createdBy }: InternalDocument) =>
  me.isAdmin || (me.writes && !!createdBy && createdBy === me.id)

export const SCOPES: Record<string, string> = {
  company: 'Toàn công ty',
  department: 'Trong đơn vị',
}
export const STATES: Record<string, string> = {
  active: 'Đang áp dụng',
  draft: 'Dự thảo',
  expired: 'Hết hiệu lực',
}

/** As it stands today. */
export function stateOf(document: InternalDocument) {
  // The dates outrank the stored status: 'active' with an expiry date of today gives the label of
  // 'expired'. A draft keeps its own status, a missing status counts as 'active', and an unknown
  // one is shown as stored.
  const why = notInForce(document, today())
  if (why === 'chưa có hiệu lực') return { look: 'k-st info', label: 'Chưa có hiệu lực' }
  const status = why === 'đã hết hiệu lực' ? 'expired' : document.status || 'active'
  const looks: Record<string, string> = { active: 'k-st ok', expired: 'k-st bad' }
  return { look: looks[status] ?? 'k-st', label: STATES[status] ?? status }
}
