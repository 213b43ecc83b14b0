// The rules of internal audits: who runs one, its answers from several devices, and how a plan stands.
import type { AuditItem, AuditPlan, Nonconformity, Result } from '#records/iso-audits'

export const RESULTS: Record<Exclude<Result, ''>, string> = {
  pass: '✅ Đạt',
  minor: '🟡 Không phù hợp nhỏ',
  major: '🟠 Không phù hợp lớn',
  na: 'Không áp dụng',
}
export const isFinding = ({ status }: AuditItem) => status === 'minor' || status === 'major'

export const mayRun = (plan: AuditPlan, uid: string, isOwner: boolean) =>
  plan.status !== 'completed' && (isOwner || (!!uid && plan.auditorUid === uid))

export const countsOf = (items: readonly AuditItem[]) => ({
  answered: items.filter(({ status }) => status).length,
  findings: items.filter(isFinding).length,
  passed: items.filter(({ status }) => status === 'pass').length,
})

export const raisedFor = (ncrs: readonly Nonconformity[], planId: string, at: number) =>
  ncrs.filter(({ sourcePlanId, sourceItemIdx }) => sourcePlanId === planId && sourceItemIdx === at)

// ---- answers

/** One answer of one device; `before` is what it showed when the answer was given. */
export interface Answer {
  at: number
  field: 'status' | 'evidence'
  value: string
  before: string
}

/** Where a device keeps answers that have not arrived yet. */
export const unsentKey = (uid: string, planId: string) => `iso_audit_${uid}_${planId}`

/** The items as this device shows them: what it has not stored yet lies over the store. */
export const shownItems = ({ checklist = [] }: AuditPlan, answers: readonly Answer[]): AuditItem[] =>
  checklist.map((item, at) => {
    const own = answers.filter((one) => one.at === at).map(({ field, value }) => [field, value])
    return own.length ? { ...item, ...Object.fromEntries(own) } : item
  })

/**
 * The stored items with these answers. A result that somebody else gave meanwhile stays, and is told; of two texts none
 * is lost.
 */
export function withAnswers(checklist: readonly AuditItem[], answers: readonly Answer[]) {
  const items = checklist.map((item) => ({
    clause: item.clause || '',
    question: item.question || '',
    status: item.status || '',
    evidence: item.evidence || '',
    note: item.note || '',
  }))
  const refused: Answer[] = []
  for (const answer of answers) {
    const item = items[answer.at]
    if (!item) continue
    const { field, value, before } = answer
    const stored = item[field]
    if (stored === value) continue
    if (stored === before) Object.assign(item, { [field]: value })
    else if (field === 'status') refused.push(answer)
    else item.evidence = [stored, value].filter(Boolean).join('\n')
  }
  return { items: items as AuditItem[], refused }
}

// ---- the programme

export interface PlanStyle {
  bg: string
  color: string
  label: string
}
const style = (look: string, label: string): PlanStyle => ({
  bg: `var(--k-${look}-soft)`,
  color: `var(--k-${look})`,
  label,
})
const styles = {
  done: style('ok', 'Đã hoàn tất'),
  late: style('bad', 'Quá hạn chưa xong'),
  running: style('warn', 'Đang đánh giá'),
  planned: style('info', 'Đã lên lịch'),
}
export function planStyle({ status, plannedDate = '' }: AuditPlan, day: string): PlanStyle {
  if (status === 'completed') return styles.done
  if (plannedDate && plannedDate.slice(0, 10) < day) return styles.late
  return status === 'in_progress' ? styles.running : styles.planned
}
