// Findings are added to what supervisors have recorded, also without a network: then the device sends them later.
import {
  SUPERVISION_ENTRY_FIELDS,
  type NewEntry,
  SUPERVISION_ENTRIES,
  type SupervisionEntry,
} from '#records/supervision-entries'
import { askOnce } from '#components/dialog'
import { showToast } from '#components/toast'
import { cnName, doiName, toName } from '#giamsatmu/page'
import { newCode } from '#utils/codes'
import { completeRecord } from '#utils/documents/complete'
import { showDay, today } from '#utils/dates'
import { faultOf } from '#utils/documents/declared'
import { collection, db } from '#utils/db'
import { lastRead, type ScreenReading } from '#utils/lists/last-read'
import { me } from '#utils/me'
import { rightNow } from '#utils/server/server-clock'
import { readWhole } from '#utils/lists/whole-collection'
import { findingEntry } from './finding-entry'

export interface Place {
  day: string
  team: string
  point: string
  worker: string
}

/** What all findings say: where, about whom and by whom, with the names of today. */
export const findingBase = ({ day, team, point, worker }: Place) => ({
  ngay: day || today(),
  doiId: team,
  doiTen: doiName[team] || team,
  toId: point,
  toTen: point ? toName(point) : '',
  congNhanId: worker,
  congNhan: worker ? cnName(worker) : '',
  nguoiNhap: me.name,
  uid: me.id,
})

const askedDays = new Set<string>()
/**
 * Nobody can take a finding back: in January last year's number is soon typed. Each day is asked about once, together with
 * `others`.
 */
export async function isDayMeant(day: string, others: readonly string[] = []): Promise<boolean> {
  const fault = faultOf(SUPERVISION_ENTRY_FIELDS, 'ngay', day)
  if (fault && !fault.unlikely) {
    showToast(fault.text, 'error')
    return false
  }
  const sure = await askOnce(fault && !askedDays.has(day) ? [fault.text, ...others] : others, {})
  if (sure) askedDays.add(day)
  return sure
}

/** True once the server has it, false while it waits on the device. */
export const addEntry = (entry: NewEntry) =>
  findingEntry.save(
    { ...entry, id: newCode(), createdAtMs: rightNow() },
    {
      title: `Giám sát ${entry.congNhan || entry.toTen || entry.doiTen} · ${showDay(entry.ngay)}`,
      says: [entry.lo && `Lô ${entry.lo}`, ...('viPham' in entry ? entry.viPham : []), entry.ghiChu],
    },
  )

/** `waits`: on this device alone, until it can be sent. */
export type ShownEntry = SupervisionEntry & { waits?: true }

interface Found extends ScreenReading {
  rows: { id: string; data: object }[]
}

/**
 * Violations and inspections together, the newest first; those that wait here as well. Past the SDK, which would store
 * hundreds of sheets with all their trees on the device in one go. Shown again when a late server has answered.
 */
export async function newestEntries(most: number, show: (entries: ShownEntry[]) => unknown) {
  const waiting = await findingEntry.waiting()
  const order = { orderBy: [{ field: { fieldPath: 'createdAtMs' }, direction: 'DESCENDING' }], limit: most }
  const read = async (): Promise<Found> => ({
    rows: await readWhole(collection(db, SUPERVISION_ENTRIES), [], order),
    problem: '',
  })
  const take = ({ rows }: Pick<Found, 'rows'>) => {
    const known = new Set(rows.map(({ id }) => id))
    const own = waiting.flatMap((one): object[] => (known.has(one.id) ? [] : [{ ...one, waits: true }]))
    const all = [...own, ...rows.map(({ data }) => completeRecord(SUPERVISION_ENTRY_FIELDS, data))] as ShownEntry[]
    show(all.sort((one, other) => other.createdAtMs - one.createdAtMs))
  }
  await lastRead(`ghinhan/${most}`, read, take).catch((error: unknown) => {
    if (!waiting.length) throw error
    take({ rows: [] })
  })
}
