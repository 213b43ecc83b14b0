// Who had a lot on a day, where it has gone to another team or reception point since.
import { FORMER_PLACES, type FormerPlaces, type Lot } from '#records/lots'
import { lotId } from '#sanluong/core/lot-key'
import { collection, db, doc } from '#utils/db'
import { lineIsAway } from '#utils/line'
import { readDocuments, readMany } from '#utils/whole-collection'
import { placeOn } from './core/place-on'

type Coded = Pick<Lot, 'idvc_danhmuc_lo' | 'maCu'>
const idsOf = ({ idvc_danhmuc_lo, maCu = [] }: Coded) => [idvc_danhmuc_lo, ...maCu].map(lotId)

/** The same for any number of lots. Fails where it cannot be read. */
export async function placesThen() {
  const found = await readMany<FormerPlaces>(collection(db, FORMER_PLACES))
  const places = new Map(found.map(({ id, data }) => [id, data.noi]))
  return (lot: Coded, day: string) =>
    placeOn(
      idsOf(lot).flatMap((id) => places.get(id) ?? []),
      day,
    )
}

/** Undefined: whoever has it now; or nobody can tell without a line. */
export async function placeThen(lot: Coded, day: string) {
  if (lineIsAway()) return undefined
  const found = await readDocuments<FormerPlaces>(idsOf(lot).map((id) => doc(db, FORMER_PLACES, id))).catch(() => [])
  return placeOn(
    found.flatMap((one) => one?.noi ?? []),
    day,
  )
}
