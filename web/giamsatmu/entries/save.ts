// Findings are added to what supervisors have recorded, also without a network: then the device sends them later.
import { FINDINGS, type NewEntry, SUPERVISION_ENTRIES, type SupervisionEntry } from '#records/supervision-entries'
import { cnName, doiName, toName } from '#giamsatmu/page'
import { newCode } from '#utils/codes'
import { complete } from '#utils/complete'
import { showDay, today } from '#utils/dates'
import { answered, collection, db, getDocs, limit, orderBy, query } from '#utils/db'
import { modules } from '#utils/modules'
import { rightNow } from '#utils/server-clock'
import { findingEntry } from './finding-entry'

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

/** True once the server has it, false while it waits on the device. */
export const addEntry = (entry: NewEntry) =>
  findingEntry.save(
    { ...entry, id: newCode(), createdAtMs: rightNow() },
    {
      title: `Giám sát ${entry.congNhan || entry.toTen || entry.doiTen} · ${showDay(entry.ngay)}`,
      says: [entry.lo && `Lô ${entry.lo}`, ...('viPham' in entry ? entry.viPham : []), entry.ghiChu],
    },
  )

/** Violations and inspections together, the newest first; those that wait here as well. */
export async function newestEntries(most: number) {
  const waiting = await findingEntry.waiting()
  const found = getDocs(query(collection(db, SUPERVISION_ENTRIES), orderBy('createdAtMs', 'desc'), limit(most)))
  const stored = await found.then(
    (all) => answered(all).docs,
    (error: unknown) => {
      if (waiting.length) return []
      throw error
    },
  )
  const known = new Set(stored.map(({ id }) => id))
  const own = waiting.filter(({ id }) => !known.has(id)) as object[]
  return ([...own, ...stored.map((one) => complete(FINDINGS, one.data()))] as SupervisionEntry[]).sort(
    (one, other) => other.createdAtMs - one.createdAtMs,
  )
}
