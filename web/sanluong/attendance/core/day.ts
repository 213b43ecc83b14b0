// Who of a day's tapping plan came to work, by team, reception point and worker.
import type { TappingPlan } from '#records/tapping-plans'
import { byText } from '#utils/text'
import { isOnLeave, type PanelPeriods, type Place, placeOf } from './placement'

/**
 * The same three figures at worker-group, team and company level; total is nghi plus dilam at each
 * of them.
 */
export interface Counters {
  total: number
  /** On leave, and at work. */
  nghi: number
  dilam: number
}
export interface DayWorker {
  id: string
  ten: string
  /**
   * 1 as soon as one of the day's plans of this worker at this point is marked as on leave.
   */
  nghi: 0 | 1
}
export interface DayPoint extends Counters {
  tk: string
  ten: string
  workers: DayWorker[]
}
export interface DayTeam extends Counters {
  dk: string
  ten: string
  tos: DayPoint[]
}
export interface DaySummary extends Counters {
  doiList: DayTeam[]
}

/**
 * What the summaries need to know besides the plans. It is handed in, so that the functions here
 * read nothing themselves.
 */
export interface Attending {
  periods: PanelPeriods
  resigned: (worker: string | undefined, day: string) => boolean
  inScope: (place: Place) => boolean
  doiName: (code: string) => string
  toName: (code: string) => string
}

/**
 * Adds up the level below; an empty list gives three zeros.
 */
const added = (parts: readonly Counters[]): Counters => {
  const sum = (name: keyof Counters) => parts.reduce((total, part) => total + part[name], 0)
  return { total: sum('total'), nghi: sum('nghi'), dilam: sum('dilam') }
}

/**
 * Groups the plans by team, point and worker first, so that somebody with several panels at a
 * point counts once there, then sums from the points up to the company.
 */
export function daySummary(
  plans: readonly TappingPlan[],
  { periods, resigned, inScope, doiName, toName }: Attending,
): DaySummary {
  const teams = new Map<string, Map<string, Map<string, DayWorker>>>()
  for (const plan of plans) {
    const { ngay, idnhanvien, ten_nhanvien } = plan
    const place = placeOf(periods, plan)
    // Skipped before the maps are touched: a team or point where nobody is left does not appear at
    // all.
    if (resigned(idnhanvien, ngay) || !inScope(place)) continue
    const points = teams.get(place.doi) ?? new Map<string, Map<string, DayWorker>>()
    const workers = points.get(place.to) ?? new Map<string, DayWorker>()
    teams.set(place.doi, points.set(place.to, workers))
    // Without a code the name serves as the key; plans with neither share the one worker '?' of
    // their point.
    const id = idnhanvien || ten_nhanvien || '?'
    const worker = workers.get(id) ?? { id, ten: id, nghi: 0 }
    // A name equal to the key means that none was found yet, so a later plan may still supply it.
    if (worker.ten === id) worker.ten = ten_nhanvien || id
    // One marked panel is enough.
    if (isOnLeave(plan)) worker.nghi = 1
    workers.set(id, worker)
  }

  const byName = byText(({ ten }: { ten: string }) => ten)
  const teamList = [...teams].map(([teamKey, points]): DayTeam => {
    const tos = [...points].map(([tk, found]): DayPoint => {
      const workers = [...found.values()].sort(byName)
      const nghi = workers.filter((worker) => worker.nghi).length
      // Of 12 workers with 3 on leave, dilam is 9.
      return { tk, ten: toName(tk) || tk, workers, total: workers.length, nghi, dilam: workers.length - nghi }
    })
    return { dk: teamKey, ten: doiName(teamKey) || teamKey, tos: tos.sort(byName), ...added(tos) }
  })
  return { doiList: teamList.sort(byName), ...added(teamList) }
}

/** Whole percent at work. */
export const percentAtWork = ({ total, dilam }: Counters) => (total ? Math.round((dilam / total) * 100) : 0)
