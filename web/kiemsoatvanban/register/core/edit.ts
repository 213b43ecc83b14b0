// Rules of the form of a law: what its number tells, and how two persons' related documents come together.
import type { RelatedDocument } from '#records/legal-documents'
import { merge, type Versions } from '#utils/merge'

/** The kind of document that a number stands for. */
export function typeByNumber(number: string) {
  const text = number.toLowerCase()
  if (/tt-|thông\s*tư/.test(text)) return 'thongtu'
  if (/nđ-|nd-|nghị.*định/.test(text)) return 'nghidinh'
  if (/qh|luật/.test(text)) return 'luat'
  if (/qđ-|qd-/.test(text)) return 'quyetdinh'
  return 'luat'
}

/** What one person added to `shown`, or took out of it, in the list as it is stored now. */
export const mergeRelated = <Related extends RelatedDocument>({
  shown,
  mine,
  stored = [],
}: Partial<Versions<readonly Related[]>>) => [...merge({ shown: shown ?? [], mine: mine ?? [], stored })]
