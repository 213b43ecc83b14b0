// The trucks of a day as the weighbridge and the reception points know them, and the garden lots that each brought.
import { hasGardens, type TeamCatalog, teamCatalog, type Truck, truckList } from '#eudr/trucks/core/truck-days'
import { lotsOfWeighings } from '#eudr/trucks/core/truck-lots'
import { COL } from '#records/garden'
import { type Handover, HANDOVERS } from '#records/handovers'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import type { Unit } from '#records/units'
import { type Weighing, WEIGHINGS } from '#records/weighings'
import { all, type Documents } from './records'

export const teamsOf = (documents: Documents) => teamCatalog(all<Unit>(documents, COL.doi))

export function trucksOfDay(documents: Documents, day: string, teams: TeamCatalog) {
  const of = <Data extends object>(name: string, field = 'ngay') =>
    all<Data>(documents, name, { where: [[field, '==', day]] })
  const harvest = of<HarvestRecord>(HARVEST, 'importDate')
  const weighings = of<Weighing>(WEIGHINGS)
  const { rows } = truckList({ harvest, handovers: of<Handover>(HANDOVERS), weighings }, teams)
  return {
    rows,
    gardensOf: ({ _doiCode, _points = [], _isThuMua }: Pick<Truck, '_doiCode' | '_points' | '_isThuMua'>) =>
      _doiCode && hasGardens({ _isThuMua })
        ? lotsOfWeighings(
            // Its points may be of several teams.
            _points.length ? weighings : weighings.filter(({ idphongban }) => idphongban === _doiCode),
            _points,
          )
        : [],
  }
}
