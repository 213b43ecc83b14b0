// What the books of the first tab show: their days begin with today.
import type { BookFilter } from '#chatluong/samples/core/sample-book'
import { today } from '#utils/dates'

export const filter: BookFilter & { deleted: boolean } = {
  prepDate: '',
  sampleDate: '',
  status: '',
  search: '',
  deleted: false,
}
export const received = { factory: '', from: '', to: '' }

let day = ''
/** A page that stays open over night goes on with the new day, unless somebody has chosen another one. */
export function followDay() {
  const now = today()
  if (day && day !== now) {
    if (filter.prepDate === day) filter.prepDate = now
    if (received.from === day && received.to === day) Object.assign(received, { from: now, to: now })
  }
  day = now
}

/** An empty day becomes today. */
export function startToday() {
  followDay()
  filter.prepDate ||= today()
  received.from ||= today()
  received.to ||= today()
}
