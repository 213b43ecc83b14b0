// What the books of the first tab show: their days begin with today.
import type { BookFilter } from '#chatluong/samples/core/sample-book'
import { today } from '#utils/dates'
import { onNewDay } from '#utils/page/present'

export const sampleFilter: BookFilter & { deleted: boolean } = {
  prepDate: '',
  sampleDate: '',
  status: '',
  search: '',
  deleted: false,
}
export const receiveFilter = { factory: '', from: '', to: '' }

let day = ''
/** A page that stays open over night goes on with the new day, unless somebody has chosen another one. */
export function followToday() {
  const now = today()
  if (day && day !== now) {
    if (sampleFilter.prepDate === day) sampleFilter.prepDate = now
    if (receiveFilter.from === day && receiveFilter.to === day) Object.assign(receiveFilter, { from: now, to: now })
  }
  day = now
}
onNewDay(followToday)

/** An empty day becomes today. */
export function startToday() {
  followToday()
  sampleFilter.prepDate ||= today()
  receiveFilter.from ||= today()
  receiveFilter.to ||= today()
}
