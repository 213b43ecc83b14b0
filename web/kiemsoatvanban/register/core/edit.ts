// Rules of the form of a law: what its number tells, and how two persons' related documents come together.
import { numberKey } from '#kiemsoatvanban/core/document-number'
import type { LegalDocument, RelatedDocument } from '#records/legal-documents'
import { merge, type Versions } from '#utils/together/merge'
import { numbersIn } from './law'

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

/** What changes in a law that names another one by a number that was corrected; undefined where it does not. */
export function withNumber({ relatedDocs, replacedBy, amendedBy }: LegalDocument, from: string, to: string) {
  const isIt = (number?: string) => numberKey(number) === numberKey(from)
  const amending = numbersIn(amendedBy)
  const fields: LegalDocument = {
    ...(relatedDocs?.some(({ number }) => isIt(number)) && {
      relatedDocs: relatedDocs.map((one) => (isIt(one.number) ? { ...one, number: to } : one)),
    }),
    ...(isIt(replacedBy) && { replacedBy: to }),
    ...(amending.some(isIt) && { amendedBy: amending.map((one) => (isIt(one) ? to : one)).join(', ') }),
  }
  return Object.keys(fields).length ? fields : undefined
}
