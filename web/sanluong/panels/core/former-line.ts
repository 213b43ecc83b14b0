// Who had a panel since before the ledger began, and loses it now: without a line of its own nothing would tell of it.
import type { AssignmentLine } from '#records/assignments'
import type { Panel } from '#records/panels'
import { dayOf, thisMoment } from '#utils/dates'
import { heldSince } from './hand-over-day'

export const joinedId = (...parts: unknown[]) => parts.map((part) => String(part ?? '').replace(/\W+/g, '_')).join('__')

/** A line whose first day was corrected keeps the id of its former day: whoever comes back on that day gets another one. */
export function lineId(
  known: readonly (Pick<AssignmentLine, 'tuNgay'> & { id: string })[],
  panel: string,
  session: string,
  worker: string,
  day: string,
) {
  let id = joinedId(panel, session, worker, day)
  while (known.some((line) => line.id === id && line.tuNgay !== day)) id = joinedId(id, 'lai')
  return id
}

/** The line with its id; nothing where the ledger knows of it, or the panel of nobody. */
export function formerLine(
  panel: Panel,
  known: readonly AssignmentLine[],
  denNgay: string,
  lyDo: string,
): [id: string, line: AssignmentLine] | undefined {
  const { idvc_phancao: phanCaoId, idnhanvien } = panel
  const phien = panel.idphiencao?.toUpperCase() ?? ''
  const since = heldSince(panel)
  if (!phanCaoId || !idnhanvien || !since || since > denNgay) return undefined
  // An earlier time on the same panel is another line, and so is the next year's.
  const isThis = (line: AssignmentLine) =>
    line.phanCaoId === phanCaoId &&
    line.idnhanvien === idnhanvien &&
    line.tuNgay <= denNgay &&
    (!line.denNgay || line.denNgay >= since)
  if (known.some(isThis)) return undefined
  const line: AssignmentLine = {
    phanCaoId,
    phien,
    idnhanvien,
    tenNhanVien: panel.ten_congnhan ?? '',
    loId: panel.idvc_danhmuc_lo ?? '',
    doiId: panel.idphongban ?? '',
    toId: panel.idbophan ?? '',
    tuNgay: since,
    denNgay,
    trangThai: 'closed',
    lyDo,
    source: 'seed',
    createdAt: thisMoment().toISOString(),
    createdBy: '',
  }
  return [joinedId(phanCaoId, phien, idnhanvien, since), line]
}

/**
 * Does the line hold one of these panels on that day? Where the next year's panels are known already, the running lines
 * have their last day beforehand.
 */
export const holdsOn =
  (day: string, panels: readonly Pick<Panel, 'idvc_phancao'>[]) =>
  ({ trangThai, phanCaoId, tuNgay, denNgay }: AssignmentLine) =>
    trangThai === 'active' ||
    (tuNgay <= day && (denNgay ?? '') >= day && panels.some(({ idvc_phancao }) => idvc_phancao === phanCaoId))

/** Is the panel still in use on that day? A period that ended before keeps its worker. */
export const isUsedOn =
  (day: string) =>
  ({ ngay_hethieuluc }: Panel) =>
    (dayOf(ngay_hethieuluc) || day) >= day
