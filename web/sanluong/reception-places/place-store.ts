// Where the reception points lie, as this page knows it.
import { type Place, RECEPTION_PLACES, type ReceptionPlace } from '#records/reception-places'
import { placesOf } from '#sanluong/reception-places/core/place-rules'
import { answered, collection, db, getDocs, getDocsFromServer } from '#utils/db'
import { notify } from '#utils/notify'

export type KnownPoint = Pick<ReceptionPlace, 'idbophan' | 'idphongban' | 'ten' | 'diem'>

/** By reception point. */
export const knownPoints = new Map<string, KnownPoint>()
let loaded = false

export const knownPoint = (id: string, stored: Partial<ReceptionPlace>, diem: Place[]): KnownPoint => ({
  idbophan: id,
  idphongban: stored.idphongban ?? '',
  ten: stored.ten ?? '',
  diem,
})

/** Reads them anew; fails without the server when `fresh`: what is saved over them must rest on what is stored. */
export async function readPoints(fresh: boolean) {
  const found = answered(await (fresh ? getDocsFromServer : getDocs)(collection(db, RECEPTION_PLACES)))
  knownPoints.clear()
  for (const one of found.docs) {
    const stored = one.data() as Partial<ReceptionPlace>
    const places = placesOf(stored)
    if (places.length) knownPoints.set(one.id, knownPoint(one.id, stored, places))
  }
  loaded = true
}

export async function napDs(force = false) {
  if (loaded && !force) return knownPoints
  try {
    await readPoints(false)
  } catch (error) {
    console.warn('[DiemTN]', error)
    if (isRefused(error))
      notify(`Chưa mở quyền đọc điểm tiếp nhận — cần deploy firestore.rules (match /${RECEPTION_PLACES})`, 'error')
  }
  return knownPoints
}

export const isRefused = (error: unknown) => !!(error as { code?: string }).code?.endsWith('permission-denied')
