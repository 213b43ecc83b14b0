// Where a lot was before it went to another team or reception point, and which of these places was its place on a day.
import type { FormerPlaces, Lot } from '#records/lots'
import { lotId } from '#sanluong/core/lot-key'
import { byText } from '#utils/text'

export type LotCodes = Pick<Lot, 'idvc_danhmuc_lo' | 'maCu'>
type Places = FormerPlaces['noi']

/** Documents that may tell of it: a corrected code left the earlier places under the old one. */
export const formerPlaceIds = ({ idvc_danhmuc_lo, maCu = [] }: LotCodes) => [idvc_danhmuc_lo, ...maCu].map(lotId)

/** `noted`: what the document of this id tells. */
export const formerPlaces = (lot: LotCodes, noted: (id: string) => Places | undefined): Places =>
  formerPlaceIds(lot).flatMap((id) => noted(id) ?? [])

/** Undefined: it had gone from all of them by then. */
export const placeOn = (places: Places, day: string) =>
  [...places].sort(byText(({ den }) => den)).find(({ den }) => den >= day)
