// Each transaction of a page leaves a mark, by which the page finds out that it was stored although the answer got lost.
export const SAVED_MARKS = 'savedMarks'
/** So long they stay: a phone may be without a network over some holidays. */
export const MARKED_DAYS = 7

export interface SavedMark {
  /** The account. */
  by: string
  at: Date
  /** The save did not arrive in time, and is refused from now on. */
  givenUp?: boolean
}
