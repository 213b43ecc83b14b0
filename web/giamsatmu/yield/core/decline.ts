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
  td: number
  nd: number
  /** Dry kg per such day. */
  truoc: number
  nay: number
  /** Percent. */
  delta: number
}

/** First day of the fourteen, and of the last seven. */
export const windowOf = (today: string) => ({ from: addDays(today, -13), recent: addDays(today, -6) })

interface Sums {
  doiId: string
  toId: string
  truoc: Map<string, number>
  nay: Map<string, number>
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
    const sums = workers.get(id) ?? { doiId, toId, truoc: new Map(), nay: new Map() }
    workers.set(id, sums)
    sums.doiId ||= doiId
    sums.toId ||= toId
    if (!(qk > 0)) continue
    const days = ngay >= recent ? sums.nay : sums.truoc
    days.set(ngay, (days.get(ngay) ?? 0) + qk)
  }
  return [...workers]
    .map(([id, { doiId, toId, ...days }]) => {
      const [before, now] = [average(days.truoc), average(days.nay)]
      const delta = before > 0 ? round(((now - before) / before) * 100, 9) : now > 0 ? 100 : 0
      return { id, doiId, toId, td: days.truoc.size, nd: days.nay.size, truoc: before, nay: now, delta }
    })
    .filter(({ td, truoc }) => td >= 2 && truoc >= 5)
}

/** Declines are the steepest first; who delivers nothing any more is no decline but a stop. */
export const judgeTrends = (workers: readonly Trend[]) => ({
  declines: workers.filter(({ delta, nd }) => delta <= -25 && nd > 0).sort((a, b) => a.delta - b.delta),
  stops: workers.filter(({ nd }) => !nd),
  rises: workers.filter(({ delta }) => delta >= 10).length,
})
