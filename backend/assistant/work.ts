// Work items: what the scans of the data have found, for the unit that has to correct it.
import type { Backend } from '#backend/services'
import { FunctionError } from '#backend/functions/registry'
import type { Operation } from '#backend/documents/admin'
import { ASSISTANT_WORK, type StoredWork, workOf } from './records'
import { isFactory } from '#records/factories'
import { workKindOf, type WorkItem, type WorkList } from '#utils/assistant/protocol'
import { daysBetween, timeNow, today } from '#utils/dates'
import type { AssistantUser } from './access'

/** What a scan says of one unit. */
export interface Finding {
  kind: string
  /** A team's code, or a factory. */
  unit: string
  unitName: string
  title: string
  lines: string[]
  /** The day of the oldest wrong record. */
  since?: string
  /** Of the newest one. */
  until?: string
  /** Where most of them lie. */
  mostly?: string
  /** How many days the scan looks back. */
  window?: number
}

/** Detail lines that an item carries. */
const MAX_LINES = 60

/** Leaders see the work of every unit, as far as they open its application; all others that of their own. */
const sees = (who: AssistantUser, unit: string) =>
  isOwn(who, unit) || (who.level === 'congty' && who.groups.includes(isFactory(unit) ? 'nhamay' : 'vuon'))

/** The unit's own people report an item as fixed; administrators for everybody. */
const isOwn = ({ admin, teams, person, backend }: AssistantUser, unit: string) => {
  const ofDepartment = backend.documents.get<{ factory?: string }>(`categoryDepartments/${person.department}`)
  return admin || teams.includes(unit) || (isFactory(unit) && unit === (person.factory || ofDepartment?.factory))
}

export function workFor(who: AssistantUser): WorkList {
  const now = today()
  const ds = who.backend.documents
    .list<StoredWork>(ASSISTANT_WORK)
    .map(({ id, data }) => ({ id, data: workOf(data) }))
    .filter(({ data }) => sees(who, data.maDonVi))
    .map(({ id, data: { maDonVi, ...item } }): WorkItem => ({
      ...item,
      id,
      suaDuoc: item.trangThai === 'mo' && who.writes && isOwn(who, maDonVi),
      soNgay: Math.max(0, daysBetween(item.moTu, now)),
    }))
    .sort((a, b) => b.soNgay - a.soNgay || b.so - a.so)
  return { ds, lanhDao: who.level === 'congty' }
}

export function reportFixed(who: AssistantUser, id: string) {
  const { documents } = who.backend
  const path = `${ASSISTANT_WORK}/${id}`
  const item = id && !id.includes('/') ? documents.get<StoredWork>(path) : null
  if (!item || !sees(who, item.maDonVi)) throw new FunctionError('NOT_FOUND', 'Việc này không còn trong danh sách.')
  if (!who.writes || !isOwn(who, item.maDonVi))
    throw new FunctionError('PERMISSION_DENIED', 'Chỉ đơn vị phụ trách được báo đã xử lý.')
  if (item.trangThai === 'mo')
    documents.update(path, { trangThai: 'bao', xuLy: { boi: who.ten, luc: `${today()} ${timeNow()}` } })
}

/**
 * Makes the stored items of these kinds equal to what a scan found: new ones open, one that was reported as fixed and is
 * still there opens again, and what is no longer found is done.
 */
export function storeFindings({ documents }: Backend, kinds: readonly string[], findings: readonly Finding[]) {
  const stored = new Map(documents.list<StoredWork>(ASSISTANT_WORK).map((one) => [one.id, one]))
  const operations: Operation[] = []
  const found = new Set<string>()
  for (const { kind, unit, unitName, title, lines, since, until, mostly, window } of findings) {
    const id = `${kind}|${unit}`
    found.add(id)
    const last = stored.get(id)?.data
    // All that stood in it was corrected: what went wrong on later days is new work, and not left lying.
    const before = since && last?.denNgay && since > last.denNgay ? undefined : last
    const again = before?.trangThai === 'bao'
    const moLai = (before?.moLai ?? 0) + (again ? 1 : 0)
    const item: StoredWork = {
      trangThai: 'mo',
      tieuDe: title,
      donVi: unitName,
      maDonVi: unit,
      so: lines.length,
      moTu: before?.moTu ?? today(),
      chiTiet: lines.slice(0, MAX_LINES),
      ...(since && { tuNgay: since }),
      ...(until && { denNgay: until }),
      ...(mostly && { noiBat: mostly }),
      ...(window && { khungNgay: window }),
      ...(moLai && { moLai }),
    }
    operations.push({ set: `${ASSISTANT_WORK}/${id}`, data: item })
  }
  for (const id of stored.keys())
    if (kinds.includes(workKindOf(id)) && !found.has(id)) operations.push({ delete: `${ASSISTANT_WORK}/${id}` })
  if (operations.length) documents.commit(operations)
  return { found: found.size }
}
