// Who had a panel since before the ledger began, and loses it now: without a line of its own nothing would tell of it.
import type { AssignmentLine } from '#records/assignments'
import type { Panel } from '#records/panels'
import { dayOf, thisMoment } from '#utils/dates'

export const joinedId = (...parts: unknown[]) => parts.map((part) => String(part ?? '').replace(/\W+/g, '_')).join('__')

/** The line with its id; nothing where the ledger knows of it, or the panel of nobody. */
export function formerLine(
  panel: Panel,
  known: readonly AssignmentLine[],
  denNgay: string,
  lyDo: string,
): [id: string, line: AssignmentLine] | undefined {
  const { idvc_phancao: phanCaoId, idnhanvien, ngay_hieuluc } = panel
  const phien = panel.idphiencao?.toUpperCase() ?? ''
  const since = dayOf(ngay_hieuluc)
  if (!phanCaoId || !idnhanvien || !since || since > denNgay) return undefined
  if (known.some((line) => line.phanCaoId === phanCaoId && line.idnhanvien === idnhanvien)) return undefined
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

/** Is the panel still in use on that day? A period that ended before keeps its worker. */
export const isUsedOn =
  (day: string) =>
  ({ ngay_hethieuluc }: Panel) =>
    (dayOf(ngay_hethieuluc) || day) >= day
