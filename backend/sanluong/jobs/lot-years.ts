// What is planned and written down for a lot in this year and those to come; former years stay as they were.
import type { Backend } from '#backend/services'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { thisYear } from '#utils/dates'

export const keyOfLot = (id: string, lot: Lot) => lotKeyOf(lot.idvc_danhmuc_lo || id)
export const lotCatalog = ({ documents }: Backend) => documents.list(COL.lo).map(({ id, data }) => ({ ...data, id }))

export const isLately = ({ nam }: { nam?: unknown }) => Number(nam) >= thisYear()
/** `since`: the first of these years. */
export const yearsOf = (documents: Backend['documents'], name: string, lotKey: string, since = thisYear()) =>
  documents.list(name, { where: [['loKey', '==', lotKey]] }).filter(({ data: { nam } }) => Number(nam) >= since)
