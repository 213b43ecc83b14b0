// The lots of the catalog and those that only the garden map has, as one list with the areas of both.
import type { Lot } from '#records/lots'
import type { Plot } from '#records/plots'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { readNumber } from '#utils/numbers'
import { SLArea } from './lot-area'

/** The fields of the catalog, where it has the lot. */
export interface MergedLot extends Partial<Lot> {
  _code: string
  /** Hectares of its pieces on the map; 0 without any. */
  _mapArea: number
  _onMap: boolean
}

/** By lot key. What the catalog says of a lot goes before the map. */
export function mergedLots(
  lots: readonly (Lot & { id?: string })[],
  plots: readonly Plot[],
  keyOf: (code: unknown) => string = lotKeyOf,
): Map<string, MergedLot> {
  const merged = new Map<string, MergedLot>()
  for (const lot of lots) {
    const _code = lot.idvc_danhmuc_lo || lot.id
    if (_code)
      merged.set(keyOf(_code), { ...lot, namTrong: lot.namTrong ?? lot.nam_trong, _code, _mapArea: 0, _onMap: false })
  }
  const areas = SLArea.byLot(plots, keyOf)
  for (const { geometry, loCode, code, name, idphongban, year, giong, certificate } of plots) {
    const key = geometry && keyOf(loCode || code)
    if (!key) continue
    const known = merged.get(key)
    const place = { _mapArea: areas[key] ?? 0, _onMap: true }
    if (known) Object.assign(known, place)
    else {
      const chung_chi = certificate as Lot['chung_chi']
      merged.set(key, { _code: loCode || code, ten_lo: name, idphongban, namTrong: year, giong, chung_chi, ...place })
    }
  }
  return merged
}

/** Hectares as all totals count them: those of the inventory, else of the map. */
export const countedArea = ({ dienTich, _mapArea }: Pick<MergedLot, 'dienTich' | '_mapArea'>) =>
  readNumber(dienTich) || _mapArea
