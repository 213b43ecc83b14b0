// Who had a lot on a day, where it has gone to another team or reception point since.
import { FORMER_PLACES, type FormerPlaces, type Lot } from '#records/lots'
import { lotId } from '#sanluong/core/lot-key'
import { db, doc } from '#utils/db'
import { lineIsAway } from '#utils/line'
import { readDocuments } from '#utils/whole-collection'
import { placeOn } from './core/place-on'

/** Undefined: whoever has it now; or nobody can tell without a line. */
export async function placeThen(lot: Pick<Lot, 'idvc_danhmuc_lo' | 'maCu'>, day: string) {
  if (lineIsAway()) return undefined
  const places = [lot.idvc_danhmuc_lo, ...(lot.maCu ?? [])].map((code) => doc(db, FORMER_PLACES, lotId(code)))
  const found = await readDocuments<FormerPlaces>(places).catch(() => [])
  return placeOn(
    found.flatMap((one) => one?.noi ?? []),
    day,
  )
}
