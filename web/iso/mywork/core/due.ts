// How long a task still has.
import { dayOf, daysBetween, type StoredDate } from '#utils/dates'

/** Negative when the day has passed; undefined for no date. */
export function daysTo(date: StoredDate, day: string) {
  const end = dayOf(date)
  return end ? daysBetween(day, end) : undefined
}

export interface DueTag {
  text: string
  look: string
}
const SOON_DAYS = 7
export function dueTag(days: number | undefined, prefix = 'Hạn'): DueTag | undefined {
  if (days === undefined) return undefined
  if (days < 0) return { text: `Quá hạn ${-days} ngày`, look: 'k-st bad' }
  if (!days) return { text: `${prefix} hôm nay`, look: 'k-st warn' }
  return { text: `${prefix}: còn ${days} ngày`, look: days <= SOON_DAYS ? 'k-st warn' : 'k-st' }
}
