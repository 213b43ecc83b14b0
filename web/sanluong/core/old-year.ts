// In January people still write last year's number.
import { addDays, showDay, today } from '#utils/dates'

/** Work is accepted, and panels change hands, within weeks; days. */
const USUAL_WAIT = 92
export const doubtOfDay = (day: string) =>
  day < addDays(today(), -USUAL_WAIT) ? `Ngày ${showDay(day)} đã qua hơn 3 tháng: có đúng năm không?` : ''
