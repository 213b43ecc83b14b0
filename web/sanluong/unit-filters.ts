// The selects team → reception point → worker or lot of the garden page's lists, within what the person may see.
import { unitSelects, type UnitConfig } from '#components/fields/unit-selects'
import { pointLabel } from '#utils/map/reception-points'
import type { Unit } from '#records/units'
import { receptionPointOf } from './core/names'
import { withFormerTeams } from './core/unit-team'
import { DOIS, ENDED_TEAMS, LOS, TOS, ENDED_POINTS, WORKERS } from './page'
import { teamsInScope, pointsInScope, scopeTest } from './rights'

/** Lots are offered by their code: `const filters = unitFilters()`, `${filters.select('team', { id: 'loFilterDoi' })}`. */
export const unitFilters = (
  changed?: UnitConfig['changed'],
  points: () => typeof TOS = () => TOS,
  teams: () => readonly Unit[] = () => DOIS,
) =>
  unitSelects({
    catalogs: {
      teams,
      points,
      workers: () => WORKERS,
      lots: () => LOS.filter(scopeTest()).map((lot) => ({ ...lot, ten_lo: lot.idvc_danhmuc_lo })),
      pointName: ({ ten_to }) => pointLabel(ten_to),
    },
    scope: () => {
      const own = pointsInScope()
      const closed = own && ENDED_POINTS.filter(scopeTest()).map(({ idbophan }) => idbophan)
      return { teams: teamsInScope(), points: own && [...own, ...closed!] }
    },
    changed,
  })

/** The production teams with those that were deleted: of these there still are pay, latex and attendance. */
export const pastTeams = (): Unit[] =>
  withFormerTeams<Unit>(
    DOIS,
    ENDED_TEAMS.map((unit) => ({ ...unit, ten_doi: `${unit.ten_doi || unit.idphongban} (đã xóa)` })),
  )

/** The same for what happened on past days: points that were closed since are offered, too. */
export const pastUnitFilters = (changed?: UnitConfig['changed']) => {
  const points = () => [
    ...TOS,
    ...ENDED_POINTS.filter(({ idbophan }) => !receptionPointOf(idbophan)).map((point) => ({
      ...point,
      ten_to: `${point.ten_to || point.idbophan} (đã đóng)`,
    })),
  ]
  return unitFilters(changed, points, pastTeams)
}
