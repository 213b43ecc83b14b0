// The rules of the register of nonconformities: numbers, deadlines, steps, and who takes them.
import type { Nonconformity } from '#records/iso-audits'
import { type SharedStatus, SHARED_STATUSES } from '#records/shared-register'
import { instantOf } from '#utils/dates'
import { matchesQuery } from '#utils/text'

export const statusOf = ({ status }: Pick<Nonconformity, 'status'>): SharedStatus => status || 'open'
export const isLaboratory = ({ domain }: Pick<Nonconformity, 'domain'>) => domain === 'lab17025'
export const openNcrs = (all: readonly Nonconformity[]) => all.filter((ncr) => statusOf(ncr) !== 'closed')
/** 0 to 3 */
export const ncrStageIndex = (status: SharedStatus) => Object.keys(SHARED_STATUSES).indexOf(status)

/** "NCR-2026-007": the seventh of "NCR-2026-". The laboratory's numbers begin otherwise. */
export function placeOfNcr(code = ''): [series: string, number: number] | undefined {
  const [, series, number] = /^(NCR-\d{4}-)(\d+)/.exec(code) ?? []
  return series ? [series, Number(number)] : undefined
}

/** "NCR-2026-007": the largest number of the year, and one. */
export function nextNcrCode(codes: Iterable<string | undefined>, year: string) {
  const prefix = `NCR-${year}-`
  let largest = 0
  for (const code of codes) {
    const [series, number = 0] = placeOfNcr(code) ?? []
    if (series === prefix) largest = Math.max(largest, number)
  }
  return `${prefix}${String(largest + 1).padStart(3, '0')}`
}

/** The day that counts now: of the check while that is waited for, else of the corrective action. */
export const deadlineOf = (ncr: Nonconformity) =>
  (statusOf(ncr) === 'verifying' ? ncr.verifyDueDate : ncr.dueDate) || ''
export function isNcrOverdue(ncr: Nonconformity, day: string) {
  const deadline = deadlineOf(ncr)
  return statusOf(ncr) !== 'closed' && !!deadline && deadline < day
}

/** Whose turn it is: whether a correction has worked is looked at by who recorded the fault. */
export const turnOfNcr = (ncr: Nonconformity) =>
  (statusOf(ncr) === 'verifying' && !isLaboratory(ncr) && ncr.createdBy) || ncr.assigneeUid

// ---- steps

export interface Step {
  /** Its key in the history. */
  action: 'start' | 'done' | 'effective' | 'not_effective'
  from: SharedStatus
  to: SharedStatus
  label: string
  /** What has to be known by then. */
  needs: (keyof typeof FIELD_LABELS)[]
}
export const FIELD_LABELS = {
  description: 'Mô tả sự không phù hợp',
  severity: 'Mức độ',
  clause: 'Điều khoản',
  evidence: 'Bằng chứng khách quan',
  immediateAction: 'Xử lý ngay',
  assigneeUid: 'Người phụ trách',
  dueDate: 'Hạn khắc phục',
  rootCause: 'Nguyên nhân gốc',
  similarCheck: 'Có xảy ra tương tự ở nơi khác không',
  correctiveAction: 'Hành động khắc phục',
  verifyDueDate: 'Ngày kiểm lại hiệu lực',
  verifyNote: 'Nhận xét khi kiểm lại',
}
export const STEPS: readonly Step[] = [
  {
    action: 'start',
    from: 'open',
    to: 'corrective_action',
    label: '🛠️ Bắt đầu khắc phục',
    needs: ['assigneeUid', 'dueDate'],
  },
  {
    action: 'done',
    from: 'corrective_action',
    to: 'verifying',
    label: '🔍 Đã khắc phục, chờ xác minh',
    needs: ['rootCause', 'correctiveAction', 'verifyDueDate'],
  },
  { action: 'effective', from: 'verifying', to: 'closed', label: '✅ Có hiệu lực, đóng phiếu', needs: [] },
  {
    action: 'not_effective',
    from: 'verifying',
    to: 'corrective_action',
    label: '❌ Chưa hiệu lực, khắc phục lại',
    needs: ['verifyNote'],
  },
]

/** What had to be known to come here is not emptied afterwards: without a deadline nobody is late. */
export const keptIn = (status: SharedStatus) => STEPS.find(({ to }) => to === status)?.needs ?? []

/** Who recorded it or is responsible for it, and the secretary; the administrators as well. */
export const mayChange = (ncr: Nonconformity, uid: string, isOwner: boolean) =>
  !isLaboratory(ncr) && statusOf(ncr) !== 'closed' && (isOwner || ncr.createdBy === uid || ncr.assigneeUid === uid)

const FOUND = ['description', 'severity', 'clause', 'evidence']
/** What was found is the word of who recorded it: the one who has to correct it leaves it as it is. */
export const mayChangeField = (
  { createdBy }: Pick<Nonconformity, 'createdBy'>,
  name: string,
  uid: string,
  isOwner: boolean,
) => isOwner || !createdBy || createdBy === uid || !FOUND.includes(name)

// ---- the list

export interface NcrFilter {
  q: string
  /** `open_all`, '' for all, a status, or `overdue`. */
  st: string
  mine: boolean
}

/** Overdue ones first, then the newest. */
export function chosenNcrs(
  all: readonly Nonconformity[],
  { q, st, mine }: NcrFilter,
  { day, uid, nameOf }: { day: string; uid: string; nameOf: (id?: string) => string },
) {
  const time = ({ createdAt }: Nonconformity) => instantOf(createdAt)?.getTime() ?? -Infinity
  return all
    .filter((ncr) => {
      const status = statusOf(ncr)
      if (st === 'overdue' ? !isNcrOverdue(ncr, day) : st === 'open_all' ? status === 'closed' : st && status !== st)
        return false
      if (mine && (!uid || ncr.assigneeUid !== uid)) return false
      return matchesQuery(q, ncr.ncrCode, ncr.description, ncr.clause, ncr.evidence, nameOf(ncr.assigneeUid))
    })
    .map((ncr) => ({ ncr, late: isNcrOverdue(ncr, day), at: time(ncr) }))
    .sort((a, b) => Number(b.late) - Number(a.late) || (a.at === b.at ? 0 : b.at - a.at))
    .map(({ ncr }) => ncr)
}
