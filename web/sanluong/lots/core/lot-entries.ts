// The lots of the catalog and those of the garden map as one list, an entry for each lot key.
import type { Lot } from '#records/lots'
import type { Plot } from '#records/plots'
import type { WithId } from '#sanluong/page'
import { readNumber } from '#utils/numbers'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { unitIdByName, pointIdByMapName } from '#sanluong/core/names'

export interface LotEntry {
  code: string
  ten_lo: string
  doiId: string
  toId: string
  dienTich: number | null
  giong: string
  namTrong: string
  chung_chi: string
  qhbc: string
  qhbcChiTiet: string
  /** Document of the catalog; null for a lot that only the map has. */
  editId: string | null
  /**
   * True once a piece with an outline was met; a piece without one does not count.
   */
  onMap: boolean
}

/**
 * `??` passes over null and undefined only, so an empty `namTrong` hides `nam_trong`.
 */
export const plantingYear = ({ namTrong, nam_trong }: Pick<Lot, 'namTrong' | 'nam_trong'>) =>
  String(namTrong ?? nam_trong ?? '')

/**
 * The catalog goes in first and the map only fills its gaps. Of two records with the same key the
 * later one wins, in the place of the earlier. Lots that only the map has follow after the
 * catalog's.
 */
export function mergeLotEntries(lots: readonly WithId<Lot>[], plots: readonly Plot[]): LotEntry[] {
  const entries = new Map<string, LotEntry>()
  for (const lot of lots)
    entries.set(lotKeyOf(lot.idvc_danhmuc_lo || lot.id), {
      code: lot.idvc_danhmuc_lo || lot.id,
      ten_lo: lot.ten_lo ?? '',
      doiId: lot.idphongban ?? '',
      toId: lot.idbophan ?? '',
      dienTich: readNumber(lot.dienTich),
      giong: lot.giong ?? '',
      namTrong: plantingYear(lot),
      chung_chi: lot.chung_chi ?? '',
      qhbc: lot.qhbc ?? '',
      qhbcChiTiet: lot.qhbcChiTiet ?? '',
      editId: lot.id,
      onMap: false,
    })

  for (const plot of plots) {
    const key = lotKeyOf(plot.loCode || plot.code)
    if (!plot.geometry || !key) continue
    const known = entries.get(key)
    const year = plot.year ? String(plot.year) : ''
    if (known) {
      known.onMap = true
      // `??=` fills only a missing area, so a 0 in the catalog stays; `||=` below also fills empty
      // texts.
      known.dienTich ??= plot.area
      known.giong ||= plot.giong ?? ''
      known.namTrong ||= year
      known.chung_chi ||= plot.certificate ?? ''
      known.doiId ||= plot.idphongban
      known.toId ||= plot.idbophan
      continue
    }
    // Found first because the point's name is looked up together with its team.
    const doiId = plot.idphongban || unitIdByName(plot.team)
    // The first piece makes the entry; further pieces of the lot take the branch above, so their
    // areas are not added: two pieces of 2 ha stay 2. Without `loCode` the code loses its dashes,
    // `VA-3` becoming `VA3`.
    entries.set(key, {
      code: plot.loCode || plot.code.replace(/-/g, ''),
      ten_lo: plot.name,
      doiId,
      toId: plot.idbophan || pointIdByMapName(plot.to, doiId),
      dienTich: plot.area,
      giong: plot.giong ?? '',
      namTrong: year,
      chung_chi: plot.certificate ?? '',
      qhbc: '',
      qhbcChiTiet: '',
      editId: null,
      onMap: true,
    })
  }
  return [...entries.values()]
}
