// Findings are added to what supervisors have recorded, also without a network: then the device sends them later.
import { type NewEntry, SUPERVISION_ENTRIES, type SupervisionEntry } from '#records/supervision-entries'
import { cnName, doiName, toName } from '#giamsatmu/page'
import { today } from '#utils/dates'
import { collection, db, doc, getDocs, limit, orderBy, query, answered, serverTimestamp, setDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { whenSaved } from '#utils/when-saved'

export interface Place {
  day: string
  team: string
  point: string
  worker: string
}

/** What all findings say: where, about whom and by whom, with the names of today. */
export const common = ({ day, team, point, worker }: Place) => ({
  ngay: day || today(),
  doiId: team,
  doiTen: doiName[team] || team,
  toId: point,
  toTen: point ? toName(point) : '',
  congNhanId: worker,
  congNhan: worker ? cnName(worker) : '',
  nguoiNhap: modules.currentUser?.name ?? '',
  uid: modules.currentUser?.uid ?? '',
})

/** True once the server has it, false while the device still holds it. */
export const addEntry = (entry: NewEntry) =>
  whenSaved(
    setDoc(doc(collection(db, SUPERVISION_ENTRIES)), {
      ...entry,
      createdAt: serverTimestamp(),
      createdAtMs: Date.now(),
    }),
  )

/** Violations and inspections together, the newest first. */
export async function newestEntries(most: number) {
  const found = await getDocs(query(collection(db, SUPERVISION_ENTRIES), orderBy('createdAtMs', 'desc'), limit(most)))
  return answered(found).docs.map((one) => one.data() as SupervisionEntry)
}
