// How what a team says of a task is stored: from its dialog, or later, also from the portal.
import { FARMING_PLANS, type FarmingPlan, type FarmingTask } from '#records/farming-calendar'
import { db, doc, runTransaction } from '#utils/db'
import { entryOf } from '#utils/outbox'

export type Stamp = Pick<FarmingPlan, 'updatedAt' | 'updatedBy' | 'updatedByName'>

/** Changes one task of a lot's plan by what is stored now, so that two people on one lot do not undo each other. */
export function storeTask(
  planId: string,
  { ma, lan, tu }: Pick<FarmingTask, 'ma' | 'lan'> & { tu?: string },
  change: (task: FarmingTask) => void,
  now: Stamp,
) {
  const place = doc(db, FARMING_PLANS, planId)
  return runTransaction(db, async (transaction) => {
    const found = await transaction.get(place)
    if (!found.exists()) throw new Error('Kế hoạch lô này không còn trên máy chủ — bấm ↻.')
    const tasks = ((found.data() as FarmingPlan).viec ?? []).map((task) => ({ ...task }))
    // Made anew meanwhile, the tasks may have other numbers: the months tell them apart.
    const same = tasks.filter((one) => one.ma === ma && (!tu || one.tu === tu))
    const task = same.find((one) => one.lan === lan) ?? (tu ? same[0] : undefined)
    if (!task) throw new Error('Không thấy việc này trong kế hoạch — có thể vừa sinh lại, bấm ↻.')
    change(task)
    transaction.update(place, { viec: tasks, ...now })
    return tasks
  })
}

/** Done, put off, or neither. */
export type Said = Pick<FarmingTask, 'baoXong' | 'hoan'>
export interface TaskReport extends Said {
  planId: string
  ma: string
  lan: number
  /** Begin of its months; what waits since before this build has none. */
  tu?: string
  /** What was said of the task when the person saw it. */
  seen: string
  now: Stamp
}

/** What is said of a task gets a new time with every change. */
export const saidAt = ({ baoXong, hoan }: Said) => [baoXong?.at, hoan?.at].join()

export function say(task: FarmingTask, { baoXong, hoan }: Said) {
  delete task.baoXong
  delete task.hoan
  Object.assign(task, baoXong && { baoXong }, hoan && { hoan })
}

export const taskEntry = entryOf<TaskReport>('nongvu', ({ planId, ma, lan, tu, seen, now, ...said }) =>
  storeTask(
    planId,
    { ma, lan, tu },
    (stored) => {
      if (saidAt(stored) === saidAt(said)) return // an earlier try has arrived
      const { byName = 'Người khác' } = stored.baoXong ?? stored.hoan ?? {}
      if (saidAt(stored) !== seen) throw new Error(`${byName} vừa báo việc này — bấm ↻ để xem.`)
      say(stored, said)
    },
    now,
  ),
)
