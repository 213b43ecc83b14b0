// Which records a list shows.
import { getDocStandards } from '#iso/names'
import type { IsoDocument } from '#records/iso-documents'
import type { IsoRecord } from '#records/iso-records'
import { dayOf } from '#utils/dates'
import { ofEach } from '#iso/of-each'
import { rightNow } from '#utils/server/server-clock'
import { unaccented, unaccentedTexts } from '#utils/text'
import { recordStatus } from './retention'
import { ownsRecord } from './rights'

/** '' for what is not chosen. */
export interface RecordChoice {
  search: string
  status: string
  /** `mine`, `dept`, else all. */
  scope: string
  documentId: string
  attachmentId: string
  /**
   * Compared with the result of `fillerOf`, so a record counts for whoever filled it in before
   * whoever created it.
   */
  creator: string
  standard: string
  /**
   * Both bounds are days written as `2026-10-01` and are themselves included.
   */
  from: string
  to: string
}

export const fillerOf = ({ filledBy, createdBy }: IsoRecord) => filledBy || createdBy || ''

/** What the search looks in. The rows of tables are left out. */
export const recordTexts = ofEach(
  ({ recordCode, title, remarks, fileName, attachmentCode, attachmentName, formData = {} }: IsoRecord) => {
    // Drops table rows, and null as well, since `typeof null` is also 'object'.
    const values = Object.values(formData).filter((value) => typeof value !== 'object')
    return unaccentedTexts([recordCode, title, remarks, fileName, attachmentCode, attachmentName, ...values])
  },
)

/**
 * A record must pass every condition that is set; an empty choice sets none. The input order is
 * kept.
 */
export function filterRecords(
  records: readonly IsoRecord[],
  docs: readonly IsoDocument[],
  choice: RecordChoice,
  who: { uid: string; seesAll: boolean; department?: string },
): IsoRecord[] {
  const byId = new Map(docs.map((doc) => [doc.id, doc]))
  const search = unaccented(choice.search)
  // Search text by document id, built on first use, so records of the same document share one
  // string.
  const parents = new Map<string, string>()
  const parentHay = ({ id, docCode, title }: IsoDocument) => {
    if (!parents.has(id)) parents.set(id, unaccented(`${docCode} ${title}`))
    return parents.get(id)!
  }
  const { from, to } = choice
  // Read once, so that the status of all records is judged at the same moment.
  const now = rightNow()
  return records.filter((record) => {
    // Depends on the viewer alone; no choice can bring back a confidential record that is refused
    // here.
    if (record.isConfidential && !who.seesAll && !ownsRecord(record, who.uid)) return false
    if (choice.scope === 'mine' && !ownsRecord(record, who.uid)) return false
    // A viewer without a department is not narrowed at all, rather than shown an empty list.
    if (choice.scope === 'dept' && who.department && record.department !== who.department) return false
    if (choice.documentId && record.documentId !== choice.documentId) return false
    if (choice.attachmentId && record.attachmentId !== choice.attachmentId) return false
    if (choice.creator && fillerOf(record) !== choice.creator) return false
    if (choice.status && recordStatus(record, now) !== choice.status) return false
    const parent = byId.get(record.documentId)
    if (choice.standard) {
      const own = getDocStandards(record)
      // A record's own standards replace those of its document, which count only when it has none.
      // A record with neither has an empty list and fails for any chosen standard.
      if (!(own.length || !parent ? own : getDocStandards(parent)).includes(choice.standard)) return false
    }
    if (from || to) {
      const day = dayOf(record.createdAt)
      // Days compare correctly as text because year, month and day stand in that order with fixed
      // widths. Without a creation day a record fails even if one bound alone is set.
      if (!day || (from && day < from) || (to && day > to)) return false
    }
    return !search || `${recordTexts.of(record)} ${parent ? parentHay(parent) : ''}`.includes(search)
  })
}
