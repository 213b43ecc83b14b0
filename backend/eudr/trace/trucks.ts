// The trucks of a day as the weighbridge and the reception points know them, and the garden lots that each brought.
import {
  hasGardens,
  recordsOfDay,
  tappedOn,
  type TeamCatalog,
  teamCatalog,
  type Truck,
  truckList,
} from '#eudr/trucks/core/truck-days'
import { lotsOfWeighings } from '#eudr/trucks/core/truck-lots'
import { COL } from '#records/garden'
import type { Unit } from '#records/units'
import { type Weighing, WEIGHINGS } from '#records/weighings'
import { readAll, type Documents } from './records'

export const teamsOf = (documents: Documents) => teamCatalog(readAll<Unit>(documents, COL.doi))

export function trucksOfDay(documents: Documents, day: string, teams: TeamCatalog) {
  const on = (name: string, field: string, date: string) => readAll(documents, name, { where: [[field, '==', date]] })
  const { rows } = truckList(recordsOfDay(day, on), teams)
  const weighed = new Map<string, Weighing[]>()
  /** What was weighed on the day of a truck's latex. */
  function weighedFor(truck: Partial<Truck>) {
    const date = tappedOn({ ...truck, ngay: day })
    if (!weighed.has(date)) weighed.set(date, on(WEIGHINGS, 'ngay', date) as unknown as Weighing[])
    return weighed.get(date)!
  }
  return {
    rows,
    weighedFor,
    gardensOf: (truck: Pick<Truck, '_doiCode' | '_points' | '_isThuMua' | '_delivery'>) => {
      const { _doiCode, _points = [] } = truck
      if (!_doiCode || !hasGardens(truck)) return []
      const weighings = weighedFor(truck)
      // Its points may be of several teams.
      const ofTeam = _points.length ? weighings : weighings.filter(({ idphongban }) => idphongban === _doiCode)
      return lotsOfWeighings(ofTeam, _points)
    },
  }
}
