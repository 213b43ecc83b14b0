// What a record of the register says about its end, its replacement and the documents that amend it.
import { numberKey, numberPattern } from '#kiemsoatvanban/core/document-number'
import type { LegalDocument, LegalStatus, Relation } from '#records/legal-documents'

export const STATUS_NAMES: Record<LegalStatus, string> = {
  active: 'Còn hiệu lực',
  expired: 'Hết hiệu lực',
  replaced: 'Đã bị thay thế',
  amended: 'Đã bị sửa đổi',
}
/** A status that nobody has named reads as its value. */
export const statusName = (status = 'active') => STATUS_NAMES[status as LegalStatus] ?? status

export const RELATION_NAMES: Record<Relation, string> = {
  huongdan: 'Hướng dẫn',
  suadoi: 'Sửa đổi',
  bosung: 'Bổ sung',
  thaythet: 'Thay thế',
}
export const relationName = (relation?: string) => RELATION_NAMES[(relation || 'huongdan') as Relation] ?? relation

/** A record as the page keeps it: a wrong entry that a person took out is empty, and marked. */
export type Law = LegalDocument & { _replacedByCleared?: boolean }

/** Marked as no longer in force; an unknown status counts as in force. */
export const isOut = ({ status }: Law) => status === 'expired' || status === 'replaced'

export const hasDay = (text?: string) => /\d{4}-\d{2}-\d{2}/.test(text ?? '')

/** "… được thay thế bởi Nghị định 214/2025/NĐ-CP." */
export const replacementInSummary = (summary?: string, words = 'bởi|bằng') =>
  new RegExp(String.raw`thay\s+thế\s+(?:${words})\D*?(${numberPattern('summary')})`, 'i').exec(summary ?? '')?.[1] ?? ''

/** The document that replaces this one: as entered, else as its related documents or its summary tell. */
export function effectiveReplacement({ replacedBy, _replacedByCleared, relatedDocs, summary }: Law): string {
  if (replacedBy) return replacedBy
  if (_replacedByCleared) return ''
  const related = relatedDocs?.find(({ relation }) => relation === 'thaythet')
  return related?.number || related?.title || replacementInSummary(summary)
}

export const numbersIn = (list?: string) =>
  (list ?? '')
    .split(',')
    .map((number) => number.trim())
    .filter(Boolean)

/** The amending numbers of a record with new ones behind them, each once; the old ones stay as they are written. */
export function accumulateAmendedBy({ amendedBy }: Pick<Law, 'amendedBy'>, newNumbers: string | readonly unknown[]) {
  const numbers = numbersIn(amendedBy)
  const keys = new Set(numbers.map(numberKey))
  for (const entry of typeof newNumbers === 'string' ? newNumbers.split(',') : newNumbers) {
    const number = typeof entry === 'string' ? entry.trim() : ''
    if (!number || keys.has(numberKey(number))) continue
    keys.add(numberKey(number))
    numbers.push(number)
  }
  return numbers.join(', ')
}

/** As entered, and those that the related documents name. */
export function allAmending({ amendedBy = '', relatedDocs = [] }: Law) {
  let list = amendedBy
  for (const { relation, number } of relatedDocs)
    if ((relation === 'suadoi' || relation === 'bosung') && number && !numberKey(list).includes(numberKey(number)))
      list = list ? `${list}, ${number}` : number
  return list
}

const PARENT = new RegExp(
  String.raw`(?:sửa\s+đổi|thay\s+thế|bổ\s+sung)[^]*?(?:nghị\s+định|thông\s+tư|luật|quyết\s+định)\s*(?:số\s*)?${numberPattern()}`,
  'gi',
)
/** The documents that this one amends, supplements or replaces, as its title says. */
export const extractParentDocNumbers = (title?: string) =>
  (title?.match(PARENT) ?? []).map((stretch) => new RegExp(numberPattern()).exec(stretch)![0])
