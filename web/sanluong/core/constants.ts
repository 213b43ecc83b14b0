// Values of harvest and yield that the company may want to change. Pages and the server's jobs read the same.

/** First day that counts, where no cycle start was ever stored. */
export const DEFAULT_CYCLE_START = '2026-01-01'

/** First days of changed rules. Earlier records keep the older rule, so that closed periods never move. */
export const ruleDates = {
  /** Points on a truck are weighted by what they handed to it; before: by their dry rubber of the whole day. */
  weightByKg: '2025-01-01',
  /**
   * A truck keeps the hand-overs of its own trip; a point takes part in a kind on the strength of any kind that it
   * weighed, and its kinds are pooled when one has no field weight; a truck without hand-overs is not allocated.
   */
  ownTrip: '2026-01-01',
  /** A truck with latex of a point that has not measured its TSC waits. */
  waitForTsc: '2026-01-01',
  /** Latex that the factory accepts after midnight belongs to the day on which it was handed over. */
  nightTrucks: '2026-12-01',
}

/** First day on which the centrifuged-latex factory takes in nothing any more; '' while it works. */
export const LT_DONG = ''
