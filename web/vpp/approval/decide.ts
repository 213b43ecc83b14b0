// Every decision of the older approval: the order must still wait at the level, and its history tells the decision.
import { showToast } from '#components/toast'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import type { OrderStatus, Stage, StageEntry, SupplyOrder } from '#records/supplies'
import { arrayUnion, serverTimestamp } from '#utils/db'
import { sendOrderStatusNotification } from '#vpp/notices/queue'
import { historyEntry } from '#vpp/orders/history'
import { leftOut, type Step, takeSteps, type Taken } from '#vpp/orders/steps'
import { myRecord } from '#vpp/page'
import type { Level } from '#vpp/core/approval-levels'
import type { Decision } from '#vpp/core/decision-notice'
import { hasSameLines } from '#vpp/core/lines'

export interface DecisionWrite {
  level: Level
  to: OrderStatus
  /** What is written beside the status: stage entries, reasons. */
  fields: Record<string, unknown>
  /** Left out: the history does not tell it. */
  history?: { action: string; notes?: string }
  /** Left out: the requester is not told. */
  notice?: { action: Decision; notes?: string }
}

const now = serverTimestamp as unknown as () => Date

export const approval = (notes?: string): StageEntry => {
  const { id: approvedBy, name: approvedByName } = myRecord()
  return { approvedAt: now(), approvedBy, approvedByName, ...(notes !== undefined && { notes }) }
}
export const refusal = (reason: string): StageEntry => {
  const { id: rejectedBy, name: rejectedByName } = myRecord()
  return { rejectedAt: now(), rejectedBy, rejectedByName, reason }
}
export const entry = (stage: Stage, value: StageEntry | null) => ({ [`approvals.${stage}`]: value })

/** The orders of each level as the approver has them before him. */
export const shownAt = new Map<Level, () => readonly SupplyOrder[] | undefined>()
const CHANGED = 'vừa được sửa, xem lại rồi quyết định'
/** Its requester, or a colleague, may have changed the lines since the list was read. */
function isAsShown(level: Level, order: SupplyOrder) {
  const shown = shownAt
    .get(level)?.()
    ?.find(({ id }) => id === order.id)
  return !shown || hasSameLines(shown, order)
}

/** Nobody decides on his own order but an administrator of the suite. */
const OWN = 'là đơn của chính bạn, người khác quyết định'
const isOwn = ({ requesterId }: SupplyOrder) => requesterId === me.id && !me.isAdmin

/** Of a department's orders those of others, where there are any: his own would stop them all. */
export function ofOthers(orders: readonly SupplyOrder[]) {
  const others = orders.filter((one) => !isOwn(one))
  return (others.length ? others : orders).map(({ id }) => id)
}

/** All together or none: an order that a colleague has decided meanwhile stops it, with these words. */
export const decideTogether = (ids: readonly string[], write: DecisionWrite) => run(ids, write, true)

/** One after the other; those that a colleague has decided meanwhile are left out. */
export async function decideEach(ids: readonly string[], write: DecisionWrite) {
  const all: Taken = { done: [], left: [] }
  for (const id of ids) {
    const { done, left } = await run([id], write, false)
    all.done.push(...done)
    all.left.push(...left)
  }
  return all
}

async function run(ids: readonly string[], { level, to, fields, history, notice }: DecisionWrite, whole: boolean) {
  const step: Step = (order) => {
    const { status } = order
    if (isOwn(order)) return OWN
    if (status !== level.waits) return `không còn ở trạng thái "${level.waits}"`
    if (!isAsShown(level, order)) return CHANGED
    if (!history) return { status: to, ...fields }
    const { action, notes } = history
    const told = historyEntry(action, { level: level.label, notes, oldStatus: status, newStatus: to })
    return { status: to, ...fields, history: arrayUnion(told) }
  }
  const taken = await takeSteps(ids, step, whole, { to, fields })
  if (notice)
    for (const order of taken.done)
      void sendOrderStatusNotification(order, notice.action, level.label, notice.notes, me.name)
  return taken
}

interface Said {
  /** With the number of orders. */
  done: (count: number) => string
  failed: string
  reload?: () => unknown
  type?: 'success' | 'info' | 'warning'
}

/** Tells how it went, and reads the list again, which a colleague may have changed. False: it failed, and the form stays. */
export async function tell(work: Promise<Taken>, { done, failed, reload = () => {}, type = 'success' }: Said) {
  try {
    const taken = await work
    if (taken.left.length) showToast(`Bỏ qua: ${leftOut(taken.left)}`, 'warning')
    if (taken.done.length || !taken.left.length) showToast(done(taken.done.length), type)
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`${failed}: ${reasonOf(error)}`, 'error')
    void reload()
    return false
  }
  await reload()
  return true
}
