// How findings and laws are worded, on the screen and in the workbook.
import { daysBetween } from '#utils/dates'

export const STATUSES: Record<string, { icon: string; word: string; look: string }> = {
  pass: { icon: '✅', word: 'Đạt', look: 'text-success' },
  fail: { icon: '❌', word: 'Vi phạm', look: 'text-danger' },
  warning: { icon: '⚠️', word: 'Cảnh báo', look: 'text-warning-emphasis' },
  missing: { icon: '❓', word: 'Thiếu', look: 'text-info-emphasis' },
}
/**
 * An unknown status is shown as it stands, and a missing one as empty text.
 */
export const statusWord = (status = '') => STATUSES[status]?.word ?? status

const SOURCES: Record<string, string> = { internal: 'Nội bộ', general: 'Kiến thức chung' }
/**
 * Anything but the two listed sources, a missing one included, counts as the legal database.
 */
export const sourceWord = (source = '') => SOURCES[source] ?? 'CSDL Pháp luật'

const SEVERITIES: Record<string, string> = { high: 'Cao', medium: 'Trung bình', low: 'Thấp' }
export const severityWord = (severity = '') => SEVERITIES[severity] ?? severity

/** " (còn 12 ngày)" */
export function timeLeft(expiredDate: string, today: string) {
  const days = daysBetween(today, expiredDate)
  if (days <= 30) return ` (còn ${days} ngày)`
  // From 31 to 90 days the time is rounded to months of 30 days: 45 days give 2, 90 give 3, and 91
  // give no text.
  return days <= 90 ? ` (còn ~${Math.round(days / 30)} tháng)` : ''
}

/**
 * The dots come on top of `most`, so a shortened text is three characters longer than the limit;
 * one of exactly `most` stays whole.
 */
export const cut = (text: string, most: number) => (text.length > most ? `${text.slice(0, most)}...` : text)
