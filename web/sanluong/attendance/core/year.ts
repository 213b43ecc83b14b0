// The attendance of a year, added up from the server's months.
import type { AttendanceMonth } from '#records/attendance-months'
import type { Place } from './placement'

export interface YearWorker {
  id: string
  ten: string
  doi: string
  to: string
  /** Days at work and on leave by month, 1 to 12. */
  cong: number[]
  nghi: number[]
}

/**
 * Scope is judged for each monthly record by its own place, so a worker's sheet holds just the
 * months in which he stood in a place that passes.
 */
export function yearSheet(months: readonly Partial<AttendanceMonth>[], inScope: (place: Place) => boolean) {
  const workers = new Map<string, YearWorker>()
  for (const { thang = '', idnhanvien: id, ten, doiId: doi = '', toId: to = '', cong = 0, nghi = 0 } of months) {
    if (!id || !inScope({ doi, to })) continue
    // Thirteen slots let the month number be the index: '2024-03' gives 3, and slot 0 belongs to
    // no month.
    const none = () => Array<number>(13).fill(0)
    const worker = workers.get(id) ?? { id, ten: ten || id, doi, to, cong: none(), nghi: none() }
    workers.set(id, worker)
    if (worker.ten === id && ten) worker.ten = ten
    const month = Number(thang.slice(5, 7))
    // Set, not added: of two records for the same worker and month the later one in the list
    // counts.
    worker.cong[month] = cong
    worker.nghi[month] = nghi
  }
  return [...workers.values()]
}
export const yearSum = (months: readonly number[]) => months.reduce((sum, days) => sum + days, 0)
