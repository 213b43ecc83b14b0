// The lines of the assignment ledger: how they are found, opened and closed. Whoever writes some asks `assign` or `worker-moves`.
import { ASSIGNMENTS, type AssignmentLine } from '#records/assignments'
import { COL } from '#records/garden'
import type { Panel } from '#records/panels'
import { thisMoment } from '#utils/dates'
import { collection, db, deleteField, doc, getDocsFromServer, query, where, type WriteBatch } from '#utils/db'
import { readWhole } from '#utils/lists/whole-collection'
import { formerLine, isUsedOn } from './core/former-line'

export type LedgerLine = AssignmentLine & { id: string }

export const timestamp = () => thisMoment().toISOString()
export const lineRef = (id: string) => doc(db, ASSIGNMENTS, id)
export const panelRef = (id: string) => doc(db, COL.phancao, id)

// What lies on the device may lack lines, and a line that is not seen stays open for ever: always ask the server.
export async function findOnServer<Stored>(name: string, field: string, value: string | string[]) {
  const test = where(field, typeof value === 'string' ? '==' : 'in', value)
  const { docs } = await getDocsFromServer(query(collection(db, name), test))
  return docs.map((found) => ({ ...(found.data() as Stored), id: found.id }))
}
export const linesOf = (field: keyof AssignmentLine, value: string) =>
  findOnServer<AssignmentLine>(ASSIGNMENTS, field, value)
export async function wholeLedger(): Promise<LedgerLine[]> {
  const rows = await readWhole(collection(db, ASSIGNMENTS))
  return rows.map(({ id, data }) => ({ ...(data as unknown as AssignmentLine), id }))
}
/** A question names at most thirty panels or workers; for hundreds of them the whole ledger comes sooner. */
export async function linesOfMany(field: 'phanCaoId' | 'idnhanvien', codes: readonly string[]) {
  const all = [...new Set(codes)]
  if (all.length > 300) return wholeLedger()
  const parts = Array.from({ length: Math.ceil(all.length / 30) }, (_, at) => all.slice(at * 30, at * 30 + 30))
  return (await Promise.all(parts.map((part) => findOnServer<AssignmentLine>(ASSIGNMENTS, field, part)))).flat()
}

export function closeLines(to: WriteBatch, lines: LedgerLine[], denNgay: string, lyDo: string, source?: string) {
  for (const { id, closedSrc } of lines) {
    const by = source ? { closedSrc: source } : closedSrc && { closedSrc: deleteField() }
    to.update(lineRef(id), { trangThai: 'closed', denNgay, lyDo, updatedAt: timestamp(), ...by })
  }
}

type Opened = Omit<AssignmentLine, 'denNgay' | 'trangThai' | 'createdAt' | 'closedSrc'>
export function openLine(
  to: WriteBatch,
  id: string,
  line: Opened,
  { denNgay, closedSrc }: Partial<AssignmentLine> = {},
) {
  const end = denNgay ? { denNgay, trangThai: 'closed' } : { denNgay: null, trangThai: 'active' }
  const fresh = { ...end, createdAt: timestamp(), closedSrc: (denNgay && closedSrc) || deleteField() }
  to.set(lineRef(id), { ...line, ...fresh }, { merge: true })
}

export const panelsOfWorker = async (worker: string, day: string) =>
  (await findOnServer<Panel>(COL.phancao, 'idnhanvien', worker)).filter(isUsedOn(day))

/** Answers how many lines that makes. */
export function keepFormerLine(
  to: WriteBatch,
  panel: Panel,
  known: LedgerLine[],
  denNgay: string,
  lyDo: string,
): number {
  const [id, line] = formerLine(panel, known, denNgay, lyDo) ?? []
  if (id) to.set(lineRef(id), line)
  return Number(!!id)
}

export const ledgerHistory = async (field: 'idnhanvien' | 'phanCaoId', value: string) =>
  (await linesOf(field, value)).sort((one, other) => (one.tuNgay < other.tuNgay ? -1 : 1))
