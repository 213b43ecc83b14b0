// Kinds and steps of garden alerts, and who may take a step: pages and access rules ask the same.
import type { AlertStatus, Assignee, GardenAlert } from '#records/alerts'
import type { Personnel } from '#records/personnel'
import { isGardenAdmin } from '#sanluong/core/rights'

export interface AlertKind {
  k: string
  n: string
  i: string
  /** Six digits: screens add two for the opacity. */
  c: string
}

/** Kinds that people report. */
export const ALERT_KINDS: readonly AlertKind[] = [
  { k: 'benh', n: 'Bệnh cây', i: '🍂', c: '#b45309' },
  { k: 'gaydo', n: 'Gãy đổ do gió', i: '🌪️', c: '#0369a1' },
  { k: 'chay', n: 'Cháy, nguy cơ cháy', i: '🔥', c: '#dc2626' },
  { k: 'matcap', n: 'Mất cắp mủ, phá hoại', i: '🚨', c: '#9f1239' },
  { k: 'miengcao', n: 'Khô, loét miệng cạo', i: '🩹', c: '#7c3aed' },
  { k: 'ngap', n: 'Ngập úng', i: '🌊', c: '#0e7490' },
  { k: 'lanchiem', n: 'Lấn chiếm đất', i: '🚧', c: '#a16207' },
  { k: 'khac', n: 'Khác', i: '📌', c: '#475569' },
]
/** Kinds that other processes raise. */
export const AUTOMATIC_ALERT_KINDS: readonly AlertKind[] = [
  { k: 'tu_nangsuat', n: 'Năng suất giảm bất thường', i: '📉', c: '#c2410c' },
  { k: 'tu_vetinh', n: 'Tán lá suy giảm (vệ tinh)', i: '🛰️', c: '#4d7c0f' },
]
export const alertKind = (key: string | undefined): AlertKind =>
  [...ALERT_KINDS, ...AUTOMATIC_ALERT_KINDS].find(({ k }) => k === key) ?? {
    k: key ?? '',
    n: key || 'Khác',
    i: '⚠',
    c: '#eab308',
  }

export const ALERT_STATUSES: Record<AlertStatus, { n: string; i: string; c: string; step: number }> = {
  active: { n: 'Mới báo', i: '🆕', c: '#dc2626', step: 0 },
  assigned: { n: 'Đã giao', i: '📌', c: '#b45309', step: 1 },
  inprogress: { n: 'Đang xử lý lại', i: '🔧', c: '#1d4ed8', step: 2 },
  pending: { n: 'Chờ duyệt', i: '⏳', c: '#7c3aed', step: 3 },
  resolved: { n: 'Hoàn thành', i: '✅', c: '#15803d', step: 4 },
}
export const ALERT_STEPS = ['Mới', 'Giao', 'Xử lý', 'Duyệt', 'Xong'] as const

/** The due day itself still counts. */
export const isAlertLate = ({ status, dueDate }: Pick<GardenAlert, 'status' | 'dueDate'>, today: string) =>
  status !== 'resolved' && !!dueDate && dueDate < today

/** Who has the alert: the primary head, else who was named. The id is empty for a name without an account. */
export const alertHolder = ({ primaryAssignment, assignedToId = '', assignedToName = '' }: GardenAlert): Assignee =>
  primaryAssignment ?? { assignedToId, assignedToName }

export const isAssignee = (alert: GardenAlert, id: string) =>
  !!id &&
  [alertHolder(alert), alert.executor, ...(alert.cooperations ?? [])].some((person) => person?.assignedToId === id)

export type AlertStep = 'assign' | 'assign_exec' | 'submit' | 'approve' | 'reject'

/** What a step writes beside `updatedAt`: the status that follows, and in whose name. */
const WRITES: Record<AlertStep, { status?: AlertStatus; by?: keyof GardenAlert; fields: string }> = {
  assign: {
    status: 'assigned',
    by: 'assignedBy',
    fields:
      'assignedTeam dueDate assignNote assignedAt assignedByName assignedToId assignedToName primaryAssignment cooperations executor',
  },
  assign_exec: { fields: 'executor dueDate execNote' },
  submit: { status: 'pending', by: 'handledBy', fields: 'handleNote handleImageUrl handledByName handledAt' },
  approve: {
    status: 'resolved',
    by: 'approvedBy',
    fields: 'approvedByName approvedAt resolvedBy resolvedByName resolvedAt',
  },
  reject: { status: 'inprogress', by: 'rejectedBy', fields: 'rejectReason rejectedByName rejectedAt' },
}

/** The steps that a change of these fields may be, when this person makes it. */
export const possibleSteps = (names: readonly string[], next: Partial<GardenAlert>, id: string) =>
  (Object.keys(WRITES) as AlertStep[]).filter((step) => {
    const { status, by, fields } = WRITES[step]
    const own = new Set([...fields.split(' '), 'updatedAt', ...(status ? ['status'] : []), by])
    return names.every((name) => own.has(name)) && (!status || next.status === status) && (!by || next[by] === id)
  })

type Who = { id: string; person: Personnel | null | undefined; inCharge: boolean }

/** Level 1 is up to the person it went to, and to whoever has the lot in charge; level 2 to the primary head. */
export function mayTakeStep(step: AlertStep, alert: GardenAlert, { id, person, inCharge }: Who): boolean {
  const { status, primaryAssignment, assignedBy, executor } = alert
  if (!id || status === 'resolved') return false
  const first = isGardenAdmin(person) || inCharge
  const has = alertHolder(alert).assignedToId === id
  const isHead = has && !!primaryAssignment
  if (step === 'assign') return first || has || assignedBy === id
  if (step === 'assign_exec') return isHead || (!!primaryAssignment && isGardenAdmin(person))
  if (step === 'submit') return status !== 'pending' && (first || has || executor?.assignedToId === id)
  // Nobody approves the own work but an administrator.
  const mayJudge = inCharge || assignedBy === id || isHead
  return status === 'pending' && (isGardenAdmin(person) || (mayJudge && alert.handledBy !== id))
}
