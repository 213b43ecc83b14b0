// Years of office work behind the sample company: its records again and again, each time further back, the old
// ones finished.
import type { Operation } from '#backend/documents/admin'
import type { Backend } from '#backend/services'
import { ASSESSMENT_CASES, DOCUMENT_ANALYSES } from '#records/assessments'
import { CHECKINS } from '#records/checkins'
import { DOCUMENT_REVISIONS } from '#records/document-revisions'
import { ENV_ALERTS, READINGS } from '#records/environment'
import { INTERNAL_DOCUMENTS } from '#records/internal-documents'
import { ISO_AUDIT_PLANS } from '#records/iso-audits'
import { ISO_DOCUMENTS, ISO_READ_ACKS, ISO_STEPS, ISO_VERSIONS } from '#records/iso-documents'
import { ISO_RECORDS } from '#records/iso-records'
import { IT_DEVICES, IT_INVENTORY } from '#records/it-assets'
import { LEGAL_DOCUMENTS } from '#records/legal-documents'
import { PERSONNEL } from '#records/personnel'
import { C_BK, C_GOI } from '#records/procurement'
import { ISO_NCRS } from '#records/shared-register'
import { SUPERVISION_ENTRIES } from '#records/supervision-entries'
import { SUPERVISION_MINUTES } from '#records/supervision-minutes'
import { SUPPLY_ORDERS } from '#records/supplies'
import { earlier, earlierText } from './factory-year'

const YEAR = 365
/** Documents in one commit. */
const TOGETHER = 500

type Fields = Record<string, any>
/** What else is different in the copy with this number. */
type Change = (data: Fields, number: number) => Fields

/** As long as a law is: lists must not carry it. */
const longText = ({ fullText = '' }: Fields) => ({ fullText: String(fullText).repeat(300) })
/**
 * Gives just the one changed field, to be laid over a copy: copy 2 of "Audit" becomes "Audit (2)".
 */
const numbered = (name: string) => (data: Fields, n: number) => ({ [name]: `${data[name]} (${n})` })
/**
 * Documents with one of these states keep it in their copies; any other state becomes active
 * there, with nobody left to wait for.
 */
const inForce = ['active', 'expired']

/** How many there are after three years. */
const grown: readonly (readonly [collection: string, count: number, change?: Change])[] = [
  [
    ISO_DOCUMENTS,
    1500,
    ({ docCode, title, status }, n) => ({
      docCode: docCode.replace(/\d+$/, (own: string) => n * 100 + Number(own)),
      title: `${title} (${n})`,
      reviewCycleMonths: 60,
      ...(!inForce.includes(status) && { status: 'active', pendingFor: null }),
    }),
  ],
  [ISO_VERSIONS, 3000, (_, n) => ({ parentDocId: `iso-tt-tl-${n % 136 || 1}` })],
  [ISO_READ_ACKS, 5000, (_, n) => ({ documentId: `iso-stcl-${n % 136 || 1}`, userId: `nv${n % 50}` })],
  [ISO_STEPS, 4000],
  [ISO_RECORDS, 6000, numbered('title')],
  [ISO_NCRS, 500, () => ({ status: 'closed' })],
  [ISO_AUDIT_PLANS, 40, () => ({ status: 'completed' })],
  [C_GOI, 3000, (data, n) => ({ ...numbered('ten_goi')(data, n), thanh_toan: { xong: true, ngay: data.ngay_tao } })],
  [C_BK, 400],
  [
    PERSONNEL,
    600,
    ({ employeeCode = '' }, n) => ({ employeeCode: `${employeeCode}-${n}`, isAdmin: false, role: 'user' }),
  ],
  [LEGAL_DOCUMENTS, 400, longText],
  [INTERNAL_DOCUMENTS, 400, longText],
  [DOCUMENT_ANALYSES, 1500, ({ extractedText }) => ({ extractedText: extractedText.repeat(100) })],
  [ASSESSMENT_CASES, 500, numbered('caseName')],
  [DOCUMENT_REVISIONS, 500],
  [IT_DEVICES, 300],
  [IT_INVENTORY, 300],
  [READINGS, 2190],
  [ENV_ALERTS, 1600, () => ({ status: 'resolved' })],
  [SUPERVISION_MINUTES, 3000, () => ({ trangThai: 'hoanThanh' })],
  [SUPERVISION_ENTRIES, 9000],
  [CHECKINS, 20_000],
  [SUPPLY_ORDERS, 3000, () => ({ status: 'Đã Xuất Kho' })],
]

/**
 * Fills each collection in proportion to `years`: one year brings it to about a third of its count
 * in `grown`, so that the records lie about as densely in time however many years are asked for.
 * The result is the number of documents in each collection afterwards.
 */
export function addOfficeYears({ documents }: Backend, years = 3) {
  const counts: Record<string, number> = {}
  for (const [collection, count, change] of grown) {
    // Read once, before any copy is stored, so copies are made from the first documents and not
    // from other copies.
    const first = documents.list<Fields>(collection)
    // The first documents count as one set, hence the 1 taken off: 200 documents that should
    // become 3000 need 15 sets, so 14 copies. Rounding up may pass the count by less than one set.
    // A collection that is large enough already gets none. It must hold at least one document, as
    // its length divides.
    const copies = Math.ceil((count * years) / 3 / first.length) - 1
    let waiting: Operation[] = []
    // Starts a new array after a commit instead of emptying the one handed over. With nothing
    // waiting it commits nothing.
    const store = () => {
      if (waiting.length) documents.commit(waiting)
      waiting = []
    }
    for (let n = 1; n <= copies; n++) {
      // Spreads the copies evenly over the whole time: of 14 copies in three years the first lies
      // 79 days back and the last 1095.
      const back = Math.ceil((n * years * YEAR) / copies)
      for (const { id, data } of first) {
        // An id with a day in it moves with that day. Any other would come out unchanged and
        // overwrite its source, so it gets the copy's number: a1 becomes a1-3.
        const there = earlierText(id, back)
        // `change` sees the source document, not the shifted copy, and its fields come last, so
        // they win: a code that ends in 07 ends in 307 in copy 3.
        const copy = { ...(earlier(data, back) as Fields), ...change?.(data, n) }
        waiting.push({ set: `${collection}/${there === id ? `${id}-${n}` : there}`, data: copy })
      }
      // Looked at after a whole set, so a commit can be larger than `TOGETHER`: sets of 200 are
      // stored 600 at a time.
      if (waiting.length >= TOGETHER) store()
    }
    // Stores the last, smaller group, which has to be in before the count below.
    store()
    counts[collection] = documents.count(collection)
  }
  return counts
}
