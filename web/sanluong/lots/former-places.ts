// Who had a lot on a day, where it has gone to another team or reception point since.
import { FORMER_PLACES, type FormerPlaces, LATE_DAYS } from '#records/lots'
import { collection, db, doc } from '#utils/db'
import { lotId } from '#sanluong/core/lot-key'
import { addDays, today } from '#utils/dates'
import { networkIsAway } from '#utils/network'
import { readDocuments, readMany } from '#utils/lists/whole-collection'
import { type LotCodes, formerPlaceIds, formerPlaces, placeOn } from './core/place-on'

/** The same for any number of lots. Fails where it cannot be read. */
export async function readLotPlaces() {
  const found = await readMany<FormerPlaces>(collection(db, FORMER_PLACES))
  const places = new Map(found.map(({ id, data }) => [id, data.noi]))
  return (lot: LotCodes, day: string) =>
    placeOn(
      formerPlaces(lot, (id) => places.get(id)),
      day,
    )
}

/** None without a network: nobody can tell then. */
async function placesOf(lot: LotCodes) {
  if (networkIsAway()) return []
  const found = await readDocuments<FormerPlaces>(formerPlaceIds(lot).map((id) => doc(db, FORMER_PLACES, id))).catch(
    () => [],
  )
  return found.flatMap((one) => one?.noi ?? [])
}

/** Undefined: whoever has it now, or nobody can tell. */
export const readLotPlace = async (lot: LotCodes, day: string) => placeOn(await placesOf(lot), day)

/** The last day on which one of these places had the lot; '' where that is so long ago that nothing of it is entered any more. */
export async function hadLotUntil(lot: LotCodes, isOwn: (place: FormerPlaces['noi'][number]) => boolean) {
  const days = (await placesOf(lot)).filter(isOwn).map(({ den }) => den)
  return (
    days
      .filter((day) => day >= addDays(today(), -LATE_DAYS))
      .sort()
      .at(-1) ?? ''
  )
}

/** What a lot was that has left the catalog; undefined for all others, and without a network. */
export const readGoneLot = async (code: string) =>
  (await readDocuments<FormerPlaces>([doc(db, FORMER_PLACES, lotId(code))]).catch(() => []))[0]?.lo
