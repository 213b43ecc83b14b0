// Where the register's own dates and replacements contradict each other; no AI is asked.
import { formatDateVN } from '#kiemsoatvanban/core/format'
import type { LegalEntry } from '#kiemsoatvanban/page'
import { effectiveReplacement, isOut, type Law, replacementInSummary } from '#kiemsoatvanban/register/core/law'
import { numberKey } from '#kiemsoatvanban/core/document-number'

const DAY = 86_400_000
const SOON_DAYS = 90

/** In the order in which they are shown. */
export const ALERTS = [
  { type: 'expired_but_active', icon: '❌', title: 'Hết hiệu lực nhưng vẫn "active"', label: 'Hết HL' },
  { type: 'expiring_soon', icon: '⏳', title: 'Sắp hết hiệu lực (trong 90 ngày)', label: 'Sắp hết' },
  { type: 'missing_expired_date', icon: '❓', title: 'Có VB thay thế nhưng thiếu ngày hết HL', label: 'Thiếu TT' },
  { type: 'active_but_expired', icon: '↩', title: 'Đánh dấu expired nhưng chưa đến ngày', label: 'Đánh nhầm' },
] as const
export type AlertType = (typeof ALERTS)[number]['type']

export interface Alert {
  type: AlertType
  doc: LegalEntry
  message: string
  /** Its last day, the year first. */
  end: string
  /** Until its end; below 0 since then. */
  days: number
}

const dayFirst = (text: string) => text.replace(/^(\d{2})\/(\d{2})\/(\d{4})$/, '$3-$2-$1')

export function quickCheck(laws: readonly LegalEntry[], today: string): Alert[] {
  return laws.flatMap((doc): Alert[] => {
    if (!doc.number) return []
    const end = dayFirst(doc.expiredDate ?? '')
    const replacement = effectiveReplacement(doc)
    const days = Math.ceil((Date.parse(end) - Date.parse(today)) / DAY)
    const alert = (type: AlertType, message: string) => [{ type, doc, message, end, days }]
    const shown = formatDateVN(end)
    if (!isOut(doc)) {
      if (end && end <= today) return alert('expired_but_active', `Hết hiệu lực từ ${shown} nhưng status vẫn "active"`)
      if (end && days <= SOON_DAYS) {
        const by = doc.replacedBy ? ` → thay bởi ${doc.replacedBy}` : ''
        return alert('expiring_soon', `Sắp hết hiệu lực trong ${days} ngày (${shown})${by}`)
      }
      if (!end && replacement)
        return alert('missing_expired_date', `Có VB thay thế (${replacement}) nhưng chưa có ngày hết HL → cần kiểm tra`)
      return []
    }
    if (replacement || doc.amendedBy || (end && end <= today)) return []
    return alert(
      'active_but_expired',
      end
        ? `Ngày hết HL là ${shown} (chưa đến), không có VB thay thế`
        : 'Không có ngày hết HL, không có VB thay thế nhưng status đã "expired"',
    )
  })
}

/** A day of the calendar, the year first; '' for what is none. */
export const normalizeExpDate = (text = '') => /\d{4}-\d{2}-\d{2}/.exec(dayFirst(text.trim()))?.[0] ?? ''

/** The day on which a law begins, while that lies ahead: laws are entered when they are issued, months before. */
export function beginsAhead({ effectiveDate }: Law, today: string) {
  const from = normalizeExpDate(effectiveDate)
  return from > today ? from : ''
}

/** When a law ends: as entered, else when the one that replaces it begins. */
export function resolveExpDate(law: Law, laws: readonly Law[]) {
  const own = normalizeExpDate(law.expiredDate)
  if (own) return own
  const related = law.relatedDocs?.find(({ relation }) => relation === 'thaythet')?.number
  const key = numberKey(law.replacedBy || related || replacementInSummary(law.summary, 'bởi'))
  return key
    ? normalizeExpDate(laws.find((one) => one.effectiveDate && numberKey(one.number) === key)?.effectiveDate)
    : ''
}
