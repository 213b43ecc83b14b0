// The selects team → reception point → worker or lot of the garden page's lists, within what the person may see.
import { unitSelects, type UnitConfig } from '#components/unit-selects'
import { tenDiemTN } from '#utils/reception-points'
import { DOIS, LOS, TOS, WORKERS } from './page'
import { _scopeDoiIds, _scopeToIds, scopeTest } from './rights'

/** Lots are offered by their code: `const filters = unitFilters()`, `${filters.select('team', { id: 'loFilterDoi' })}`. */
export const unitFilters = (changed?: UnitConfig['changed']) =>
  unitSelects({
    catalogs: {
      teams: () => DOIS,
      points: () => TOS,
      workers: () => WORKERS,
      lots: () => LOS.filter(scopeTest()).map((lot) => ({ ...lot, ten_lo: lot.idvc_danhmuc_lo })),
      pointName: ({ ten_to }) => tenDiemTN(ten_to),
    },
    scope: () => ({ teams: _scopeDoiIds(), points: _scopeToIds() }),
    changed,
  })
