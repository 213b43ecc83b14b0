// The garden's lots as the satellite sees them: outlines of the map, with what the newest inventory says. Lots of records.
import type { WatchedLot } from '#backend/outside/satellite'
import { onThread } from '#backend/threads/index'
import { gardenPlots } from '#eudr/plots/plot-records'
import { COL } from '#records/garden'
import { APP_SETTINGS, GARDEN_MAP, type GardenMap, type GardenMapDocument } from '#records/garden-map'
import { type LotCondition, LOT_CONDITIONS } from '#records/lot-conditions'
import type { Lot } from '#records/lots'
import type { Unit } from '#records/units'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'

/**
 * Joins three sources by lot key: outlines from the stored map, garden types from the catalog, and
 * inventory records that override those types. A lot without an outline is left out.
 */
export const watchedLots = onThread(
  import.meta.url,
  'watchedLots',
  (documents): (WatchedLot & { soHienTrang: string })[] => {
    const list = <Stored>(name: string) => documents.list<Stored>(name).map(({ id, data }) => ({ ...data, id }))
    const map = documents.get<GardenMapDocument>(`${APP_SETTINGS}/${GARDEN_MAP}`)
    // With an empty result the morning job stops before it moves its `denNgay`, so those days are
    // asked for again.
    if (!map?.data) return []
    const lots = list<Lot>(COL.lo)
    const plots = gardenPlots({
      map: JSON.parse(map.data) as GardenMap,
      lots,
      units: list<Unit>(COL.doi),
      points: [],
      overrides: {},
    })
    // What the newest inventory says, else the catalog.
    const byKey = lotsByKey(lots)
    const book = new Map([...byKey].map(([key, lot]) => [key, lot.loaiVuon ?? '']))
    // A newer record with no type must not blank out an older one that has it.
    const conditions = list<LotCondition>(LOT_CONDITIONS).filter(({ loaiVuon }) => loaiVuon)
    // Oldest first, so that the newest is written last and wins.
    for (const { loKey, loaiVuon } of conditions.sort((a, b) => (a.asOf < b.asOf ? -1 : 1))) {
      const lot = byKey.get(loKey)
      // A record may bear a lot's former code; its type goes under the present one.
      book.set(lot ? lotKeyOf(lot.idvc_danhmuc_lo || lot.id) : loKey, loaiVuon!)
    }
    const watched = new Map<string, WatchedLot & { soHienTrang: string }>()
    for (const { loCode, code, geometry } of plots) {
      const key = lotKeyOf(loCode || code)
      // The first outline of a key stays; later duplicates are passed over.
      if (key && geometry && !watched.has(key))
        watched.set(key, { code: loCode || code, geometry, soHienTrang: book.get(key) ?? '' })
    }
    return [...watched.values()]
  },
)
