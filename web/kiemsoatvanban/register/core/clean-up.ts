// Which records of the register are there twice, and which lack what they are known by.
import { numberKey } from '#kiemsoatvanban/core/document-number'
import { hasDay, isOut, type Law } from './law'
import { isUnknown, lacksTitle } from './filter'

type Entry = Law & { hasFullText: boolean }

const isDay = (text = '') => /^\d{4}-\d{2}-\d{2}$/.test(text)

/** How much a record tells. */
export const worth = (law: Entry) =>
  3 * Number((law.title ?? '').length > 5) +
  5 * Number(law.hasFullText) +
  2 * Number(isDay(law.effectiveDate)) +
  Number(!!law.issuedBy) +
  Number(isDay(law.issuedDate)) +
  Number(!!law.summary) +
  Number(law.status === 'active')

const knowsEnd = (law: Entry) => isOut(law) || !!law.expiredDate || !!law.replacedBy

/** Of the records with one number the one that tells most stays; of equal ones the newest, which comes first. */
export function findDuplicates<Row extends Entry & { id: string }>(laws: readonly Row[]) {
  const byNumber = new Map<string, Row[]>()
  for (const law of laws) {
    const key = numberKey(law.number)
    if (key) byNumber.set(key, [...(byNumber.get(key) ?? []), law])
  }
  const groups = [...byNumber.values()].filter(({ length }) => length > 1)
  for (const same of groups) same.sort((a, b) => worth(b) - worth(a))
  // The fullest text may have been added by somebody who did not know that the law has ended.
  const ends = groups.flatMap(([kept, ...others]) => {
    const ended = !knowsEnd(kept!) && !kept!._replacedByCleared && others.find(knowsEnd)
    if (!ended) return []
    const { status, expiredDate, replacedBy } = ended
    return [{ id: kept!.id, end: { expiredDate, replacedBy, ...(isOut(ended) && { status }) } }]
  })
  return { groups: groups.length, spare: groups.flatMap((same) => same.slice(1)), ends }
}

export const LACKS = ['thiếu tên', 'thiếu cơ quan', 'thiếu ngày', 'thiếu thông tin'] as const

/** In the order of `LACKS`; the last one holds whatever is in one of the others. */
export function findIncomplete<Row extends Law>(laws: readonly Row[]): Row[][] {
  const lacking = [
    lacksTitle,
    ({ issuedBy }: Law) => !issuedBy || isUnknown(issuedBy),
    ({ effectiveDate }: Law) => !hasDay(effectiveDate),
  ]
  return [...lacking, (law: Law) => lacking.some((lacks) => lacks(law))].map((lacks) => laws.filter(lacks))
}

/** "- 12/2019/NĐ-CP | Nghị định …  [thiếu: CQ, ngày]" */
export function incompleteLine(law: Law) {
  const { number, title, issuedBy, issuedDate, effectiveDate } = law
  const tags = [lacksTitle(law) && 'tên', !issuedBy && 'CQ', !issuedDate && !effectiveDate && 'ngày'].filter(Boolean)
  const name = title && title !== number ? ` | ${title.slice(0, 50)}` : ''
  return `- ${number || '(không số)'}${name}  [thiếu: ${tags.join(', ')}]`
}
