// Who had a lot on a day, where it has gone to another team or reception point since.
import { FORMER_PLACES, type FormerPlaces } from '#records/lots'
import { collection, db, doc } from '#utils/db'
import { lotId } from '#sanluong/core/lot-key'
import { lineIsAway } from '#utils/line'
import { readDocuments, readMany } from '#utils/lists/whole-collection'
import { type Coded, formerIds, formerPlaces, placeOn } from './core/place-on'

/** The same for any number of lots. Fails where it cannot be read. */
export async function placesThen() {
  const found = await readMany<FormerPlaces>(collection(db, FORMER_PLACES))
  const places = new Map(found.map(({ id, data }) => [id, data.noi]))
  return (lot: Coded, day: string) =>
    placeOn(
      formerPlaces(lot, (id) => places.get(id)),
      day,
    )
}

/** Undefined: whoever has it now; or nobody can tell without a line. */
export async function placeThen(lot: Coded, day: string) {
  if (lineIsAway()) return undefined
  const found = await readDocuments<FormerPlaces>(formerIds(lot).map((id) => doc(db, FORMER_PLACES, id))).catch(
    () => [],
  )
  return placeOn(
    found.flatMap((one) => one?.noi ?? []),
    day,
  )
}

/** What a lot was that has left the catalog; undefined for all others, and without a line. */
export const goneLot = async (code: string) =>
  (await readDocuments<FormerPlaces>([doc(db, FORMER_PLACES, lotId(code))]).catch(() => []))[0]?.lo
