// Which records of the register the list shows.
import { numberKey } from '#kiemsoatvanban/core/document-number'
import { hasDay, isOut, type Law, replacementInSummary } from './law'

/**
 * An empty string in a field sets no limit.
 */
export interface Filter {
  search: string
  status: string
  type: string
  content: string
}

/**
 * "active" and "replaced" are compared with the stored status; the other three are worked out from
 * the record and from the laws around it.
 */
export const STATUS_CHOICES = [
  { value: 'active', label: 'Còn hiệu lực' },
  { value: 'amended', label: 'Có sửa đổi, bổ sung' },
  { value: 'expiring', label: 'Sắp hết hiệu lực' },
  { value: 'expired', label: 'Hết hiệu lực' },
  { value: 'replaced', label: 'Đã bị thay thế' },
]
export const CONTENT_CHOICES = [
  { value: 'has', label: 'Có nội dung' },
  { value: 'empty', label: 'Chưa có nội dung' },
  { value: 'incomplete', label: 'Thiếu thông tin' },
]

/**
 * "Luật" has four letters and does not count as a title, nor does a title that only repeats the
 * number.
 */
export const lacksTitle = ({ title = '', number }: Law) => title.length <= 5 || title === number
export const isUnknown = (text = '') => text.toLowerCase() === 'không rõ'

type Entry = Law & { hasFullText: boolean }

const contentTests: Record<string, (law: Entry) => boolean> = {
  has: ({ hasFullText }) => hasFullText,
  empty: ({ hasFullText }) => !hasFullText,
  incomplete: (law) => lacksTitle(law) || !law.issuedBy || !hasDay(law.effectiveDate),
}

export function filterLaws<Row extends Entry>(laws: readonly Row[], filter: Filter, today: string): Row[] {
  const { search, status, type, content } = filter
  const words = search.toLowerCase()
  // Start days by number, built at the first question and then kept for this call. Most choices of
  // status never need them.
  let starts: Map<string, string> | undefined
  function startOf(wanted: string) {
    if (!starts) {
      starts = new Map()
      // Of several records with one number, the first that has a valid start day counts.
      for (const { number, effectiveDate } of laws)
        if (number && hasDay(effectiveDate) && !starts.has(numberKey(number)))
          starts.set(numberKey(number), effectiveDate!)
    }
    return starts.get(numberKey(wanted))
  }

  /** Its own last day, or the first one of the document that replaces it. */
  const ending = (law: Law) => {
    const replacement = law.replacedBy || replacementInSummary(law.summary)
    // A last day of its own goes before the replacement's start. With neither, the end is empty,
    // which sorts before any date, so it is never ahead.
    const end = hasDay(law.expiredDate) ? law.expiredDate! : (replacement && startOf(replacement)) || ''
    return { replacement, ahead: end > today }
  }
  const hasStatus = (law: Law) => {
    if (!status) return true
    if (status === 'amended')
      return (
        !!law.amendedBy || !!law.relatedDocs?.some(({ relation }) => relation === 'suadoi' || relation === 'bosung')
      )
    if (status !== 'expiring' && status !== 'expired') return law.status === status
    const { replacement, ahead } = ending(law)
    // If the replacement begins on 2025-07-01, the law is expiring on 2025-06-30. From 2025-07-01
    // on it is no longer ahead, and it counts as expired only if isOut says so.
    return status === 'expiring' ? ahead && (isOut(law) || !!replacement) : isOut(law) && !ahead
  }
  // The conditions hold together. An unknown or empty content choice lets every law pass, and
  // missing fields join as empty text in the search.
  return laws.filter(
    (law) =>
      (!type || law.type === type) &&
      hasStatus(law) &&
      (contentTests[content]?.(law) ?? true) &&
      [law.title, law.number, law.summary, law.keywords].join(' ').toLowerCase().includes(words),
  )
}
