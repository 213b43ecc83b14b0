// How far each team is with the weighings of a day.
import type { ReceptionPoint, Unit } from '#records/units'
import type { Weighing } from '#records/weighings'
import { timeOf } from '#utils/dates'
import { readNumber } from '#utils/numbers'
import { byText } from '#utils/text'

export interface TeamProgress {
  name: string
  /** Reception points that have weighed, of all that the team has. */
  points: number
  allPoints: number
  workers: number
  /** Fresh kg: field latex, and all other kinds. */
  nuoc: number
  tap: number
  /** Time of the last weighing. */
  last: string
}

/** What each team has brought in on the day of these weighings; teams without any stand there too. */
export function teamProgress(weighings: Weighing[], teams: Unit[], points: ReceptionPoint[]): TeamProgress[] {
  const kg = (value: unknown) => readNumber(value) ?? 0
  return [...teams].sort(byText((team) => team.ten_doi)).map(({ idphongban, ten_doi }) => {
    const own = weighings.filter((one) => one.idphongban === idphongban && !one.deleted)
    const count = (key: 'idbophan' | 'idnhanvien') => new Set(own.map((one) => one[key]).filter(Boolean)).size
    return {
      name: ten_doi || idphongban,
      points: count('idbophan'),
      allPoints: points.filter((point) => point.idphongban === idphongban).length,
      workers: count('idnhanvien'),
      nuoc: own.reduce((sum, one) => sum + kg(one.nuoc), 0),
      tap: own.reduce((sum, one) => sum + kg(one.chen) + kg(one.dong) + kg(one.day), 0),
      last:
        own
          .map((one) => timeOf(one.createdAt))
          .sort()
          .at(-1) ?? '',
    }
  })
}
