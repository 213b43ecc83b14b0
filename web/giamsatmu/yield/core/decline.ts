// Workers whose latex has dropped: the last seven days against the seven before. Averages count the days on which a
// worker delivered, so that leave, rain and the rhythm of tapping are no decline.
import type { WorkerDay } from '#records/yield-tables'
import { addDays } from '#utils/dates'
import { round } from '#utils/numbers'

export interface Trend {
  id: string
  doiId: string
  toId: string
  /** Days with dry rubber, before and now. */
  daysBefore: number
  daysNow: number
  /** Dry kg per such day. */
  before: number
  now: number
  /** The change in percent. */
  delta: number
}

/** First day of the fourteen, and of the last seven. */
export const windowOf = (today: string) => ({ from: addDays(today, -13), recent: addDays(today, -6) })

interface Sums {
  doiId: string
  toId: string
  before: Map<string, number>
  now: Map<string, number>
}
const average = (days: Map<string, number>) =>
  days.size ? [...days.values()].reduce((sum, kg) => sum + kg, 0) / days.size : 0

/** Those that can be compared, in the order in which they were read. */
export function trends(
  rows: Iterable<Partial<WorkerDay>>,
  today: string,
  leftOut: (worker: string) => boolean = () => false,
): Trend[] {
  const { recent } = windowOf(today)
  const workers = new Map<string, Sums>()
  for (const { ngay = '', idnhanvien: id, doiId = '', toId = '', qk = 0 } of rows) {
    if (!id || leftOut(id)) continue
    const sums = workers.get(id) ?? { doiId, toId, before: new Map(), now: new Map() }
    workers.set(id, sums)
    sums.doiId ||= doiId
    sums.toId ||= toId
    if (!(qk > 0)) continue
    const days = ngay >= recent ? sums.now : sums.before
    days.set(ngay, (days.get(ngay) ?? 0) + qk)
  }
  return [...workers]
    .map(([id, { doiId, toId, ...days }]) => {
      const [before, now] = [average(days.before), average(days.now)]
      const delta = before > 0 ? round(((now - before) / before) * 100, 9) : now > 0 ? 100 : 0
      return { id, doiId, toId, daysBefore: days.before.size, daysNow: days.now.size, before, now, delta }
    })
    .filter(({ daysBefore, before }) => daysBefore >= 2 && before >= 5)
}

/** Declines are the steepest first; who delivers nothing any more is no decline but a stop. */
export const judgeTrends = (workers: readonly Trend[]) => ({
  declines: workers.filter(({ delta, daysNow }) => delta <= -25 && daysNow > 0).sort((a, b) => a.delta - b.delta),
  stops: workers.filter(({ daysNow }) => !daysNow),
  rises: workers.filter(({ delta }) => delta >= 10).length,
})
