// What the books of the first tab show: their days begin with today.
import type { BookFilter } from '#src/chatluong/samples/core/sample-book'
import { today } from '#utils/dates'

export const filter: BookFilter & { deleted: boolean } = {
  prepDate: '',
  sampleDate: '',
  status: '',
  search: '',
  deleted: false,
}
export const received = { factory: '', from: '', to: '' }

/** An empty day becomes today. */
export function startToday() {
  filter.prepDate ||= today()
  received.from ||= today()
  received.to ||= today()
}
