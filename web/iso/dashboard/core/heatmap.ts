// How many records were made on each of the last 84 days, in blocks of seven that end today.
import type { IsoRecord } from '#records/iso-records'
import { addDays, dayOf, today, weekdayNumber } from '#utils/dates'

const WEEKS = 12
/** None, then from few to many. */
export const SHADES = ['var(--bs-tertiary-bg)', '#dcfce7', '#86efac', '#22c55e', '#15803d'] as const

/**
 * The shade goes by the share of the busiest day: with a maximum of 2, one record is 0.5 and gets
 * the second darkest. max must be above 0, which heatmap sees to.
 */
export function shadeOf(count: number, max: number) {
  const share = count / max
  return !count ? SHADES[0] : share > 0.66 ? SHADES[4] : share > 0.33 ? SHADES[3] : share > 0.1 ? SHADES[2] : SHADES[1]
}

export function heatmap(records: readonly Pick<IsoRecord, 'createdAt'>[], last = today()) {
  const counts = new Map<string, number>()
  for (const { createdAt } of records) {
    const day = dayOf(createdAt)
    // Records without a usable day are passed over.
    if (day) counts.set(day, (counts.get(day) ?? 0) + 1)
  }
  const blocks = Array.from({ length: WEEKS }, (_, at) => {
    // The last block starts 6 days before the last day and ends on it; the first starts 83 days
    // before.
    const first = addDays(last, (at + 1 - WEEKS) * 7 - 6)
    // Seven days in a row hold each weekday once, so after sorting a place in the block always
    // means the same weekday.
    const days = Array.from({ length: 7 }, (_day, place) => addDays(first, place))
    return {
      head: !at || +first.slice(8) <= 7 ? `T${+first.slice(5, 7)}` : '',
      /** Monday first. */
      days: days
        .sort((a, b) => ((weekdayNumber(a) + 6) % 7) - ((weekdayNumber(b) + 6) % 7))
        .map((day) => ({ day, count: counts.get(day) ?? 0 })),
    }
  })
  const max = Math.max(1, ...blocks.flatMap(({ days }) => days.map(({ count }) => count)))
  return { blocks, max, known: counts.size > 0 }
}
