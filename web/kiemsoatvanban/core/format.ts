// How the document-control page writes sizes, dates and addresses, and markup that is built as text.
import { today } from '#utils/dates'
import { escapeHtml as escapeHtmlSimple } from '#utils/html'
import { settings } from '#utils/settings'

export { escapeHtml as escapeAttr, escapeHtml as escapeHtmlSimple, safeUrl } from '#utils/html'

/** For the body of an element: line feeds show as line breaks. In attributes use `escapeAttr`. */
export const escapeHtml = (text: unknown) => escapeHtmlSimple(text).replaceAll('&#39;', "'").replaceAll('\n', '<br>')

/** "1.5 KB" */
export function formatFileSize(bytes: number) {
  if (bytes < 1024) return `${bytes} B`
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} KB`
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`
}

/** Other texts than `YYYY-MM-DD`, such as "không rõ", as they stand. */
export function formatDateVN(date: string | null | undefined) {
  if (!date) return '—'
  const parts = date.split('-')
  return parts.length === 3 ? parts.reverse().join('/') : date
}

/** Every `YYYY-MM-DD` inside a text, the day first. */
export const convertDatesInText = (text: string) => text && text.replace(/(\d{4})-(\d{2})-(\d{2})/g, '$3/$2/$1')

/** The calendar day in Vietnam. */
export const vietnamDay = (instant: Date | number | string) => today(new Date(instant))

/** The outside library's search for a document. */
export const buildSearchUrl = (text: string) =>
  `${settings.legalLibrary}/page/tim-van-ban.aspx?keyword=${encodeURIComponent(text)}`
