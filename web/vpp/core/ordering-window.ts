// When a session takes orders: from its first day to the end of its last, by Vietnam's calendar.
import type { SupplySession } from '#records/supplies'
import { dayOf, showDay, thisMoment, today } from '#utils/dates'

/** Why no order can be sent now; '' when it can. */
export function closedNow({ startDate, endDate }: Pick<SupplySession, 'startDate' | 'endDate'>, now = thisMoment()) {
  const day = today(now)
  const days = `${showDay(startDate)} - ${showDay(endDate)}`
  if (dayOf(startDate) && day < dayOf(startDate)) return `Đợt đăng ký chưa mở. Thời gian: ${days}`
  return dayOf(endDate) && day > dayOf(endDate) ? `Đợt đăng ký đã đóng. Thời gian: ${days}` : ''
}
