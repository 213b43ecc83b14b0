// Rules of the form of a law: what its number tells, and how two persons' related documents come together.
import type { RelatedDocument } from '#records/legal-documents'

/** The kind of document that a number stands for. */
export function typeByNumber(number: string) {
  const text = number.toLowerCase()
  if (/tt-|thông\s*tư/.test(text)) return 'thongtu'
  if (/nđ-|nd-|nghị.*định/.test(text)) return 'nghidinh'
  if (/qh|luật/.test(text)) return 'luat'
  if (/qđ-|qd-/.test(text)) return 'quyetdinh'
  return 'luat'
}

const same = (one: RelatedDocument) =>
  JSON.stringify([one.relation, one.number, one.title, one.note].map((x) => x ?? ''))

/** What one person added to `first`, the list as it was shown, or took out of it, in the list as it is stored now. */
export function mergeRelated<Related extends RelatedDocument>(
  stored: readonly Related[] = [],
  first: readonly Related[],
  edited: readonly Related[],
) {
  const before = new Set(first.map(same))
  const after = new Set(edited.map(same))
  const kept = stored.filter((one) => after.has(same(one)) || !before.has(same(one)))
  const known = new Set(kept.map(same))
  return [...kept, ...edited.filter((one) => !before.has(same(one)) && !known.has(same(one)))]
}
