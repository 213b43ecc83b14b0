// Times of rolling as they are typed: only the start of each trough. A line rolls one trough at a time, so it ends with
// the start of the next one. All minutes are absolute, for shifts that pass midnight.
import { DAY_MINUTES } from '#sanxuat/core/clock'

/** `HH:MM`, whole. */
export const isClock = (time: string | null | undefined): time is string => /^([01]\d|2[0-3]):[0-5]\d$/.test(time ?? '')

/** The end of each, as the clock shows it: the next later start; null for the last one, and where no time stands. */
export function rollingEnds(starts: readonly string[], minuteOf: (time: string) => number | null): (string | null)[] {
  const begun = starts.flatMap((time) => {
    const minute = isClock(time) ? minuteOf(time) : null
    return minute === null ? [] : [{ time, minute }]
  })
  begun.sort((a, b) => a.minute - b.minute)
  return starts.map((time) => {
    const start = isClock(time) ? minuteOf(time) : null
    return start === null ? null : (begun.find(({ minute }) => minute > start)?.time ?? null)
  })
}

export interface Rolling {
  /** The trough, with its sheet where that is another one. */
  label: string
  start: string
  end: string | null
  /** Absolute minute of the start. */
  from: number
  /** Place in the open form; none for other sheets. */
  row?: number
}

/** An end lies after its start. One that lies half a day later belongs to a sheet whose night was sorted by the clock. */
const endOf = ({ start, end, from }: Rolling) => {
  if (!end || !isClock(end)) return null
  const minutes = (time: string) => Number(time.slice(0, 2)) * 60 + Number(time.slice(3))
  const length = (minutes(end) - minutes(start) + DAY_MINUTES) % DAY_MINUTES
  return length > DAY_MINUTES / 2 ? null : from + length
}

/** The first two that were rolled at the same time, the earlier one first. Without an end a trough hinders nothing. */
export function firstOverlap(rollings: readonly Rolling[]): [Rolling, Rolling] | null {
  const sorted = [...rollings].sort((a, b) => a.from - b.from)
  for (const [at, later] of sorted.entries()) {
    const earlier = sorted[at - 1]
    const end = earlier && endOf(earlier)
    if (earlier && typeof end === 'number' && later.from < end) return [earlier, later]
  }
  return null
}
