// How findings and laws are worded, on the screen and in the workbook.
import { daysBetween } from '#utils/dates'

export const STATUSES: Record<string, { icon: string; word: string; look: string; edge: string }> = {
  pass: { icon: '✅', word: 'Đạt', look: 'k-st ok', edge: 'success' },
  fail: { icon: '❌', word: 'Vi phạm', look: 'k-st bad', edge: 'danger' },
  warning: { icon: '⚠️', word: 'Cảnh báo', look: 'k-st warn', edge: 'warning' },
  missing: { icon: '❓', word: 'Thiếu', look: 'k-st info', edge: 'primary' },
}
export const statusWord = (status = '') => STATUSES[status]?.word ?? status

const SOURCES: Record<string, string> = { internal: 'Nội bộ', general: 'Kiến thức chung' }
export const sourceWord = (source = '') => SOURCES[source] ?? 'CSDL Pháp luật'

const SEVERITIES: Record<string, string> = { high: 'Cao', medium: 'Trung bình', low: 'Thấp' }
export const severityWord = (severity = '') => SEVERITIES[severity] ?? severity

/** " (còn 12 ngày)" */
export function timeLeft(expiredDate: string, today: string) {
  const days = daysBetween(today, expiredDate)
  if (days <= 30) return ` (còn ${days} ngày)`
  return days <= 90 ? ` (còn ~${Math.round(days / 30)} tháng)` : ''
}

export const cut = (text: string, most: number) => (text.length > most ? `${text.slice(0, most)}...` : text)
