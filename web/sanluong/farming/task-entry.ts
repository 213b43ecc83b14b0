// How what a team says of a task is stored: from its dialog, or later, also from the portal.
import { FARMING_PLANS, type FarmingPlan, type FarmingTask } from '#records/farming-calendar'
import { db, doc, runTransaction } from '#utils/db'
import { entryOf } from '#utils/offline/outbox'

export type Stamp = Pick<FarmingPlan, 'updatedAt' | 'updatedBy' | 'updatedByName'>

/**
 * The task that a person saw. Made anew meanwhile, the tasks may have other numbers: the months tell them apart. Where these
 * were changed too, it is the one in whose time the work was done, or was to begin.
 */
function seenTask(tasks: readonly FarmingTask[], { ma, lan, tu, ngay }: SeenTask) {
  const own = tasks.filter((one) => one.ma === ma)
  const during = (day: string) => own.filter((one) => one.tu <= day && day <= one.den)
  const ways = tu ? [own.filter((one) => one.tu === tu), during(ngay ?? tu), during(tu)] : [own]
  const same = ways.find(({ length }) => length) ?? []
  return same.find((one) => one.lan === lan) ?? (tu ? same[0] : undefined)
}
/** `ngay`: of the work that is reported. */
type SeenTask = Pick<FarmingTask, 'ma' | 'lan'> & { tu?: string; ngay?: string }

/** Done, put off, or neither. */
export type TeamAnswer = Pick<FarmingTask, 'baoXong' | 'hoan'>
export interface TaskReport extends TeamAnswer {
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
export const answeredAt = ({ baoXong, hoan }: TeamAnswer) => [baoXong?.at, hoan?.at].join()

export function putAnswer(task: FarmingTask, { baoXong, hoan }: TeamAnswer) {
  delete task.baoXong
  delete task.hoan
  Object.assign(task, baoXong && { baoXong }, hoan && { hoan })
}

/** Changes the one task by what is stored now, so that two people on one lot do not undo each other. */
export const taskEntry = entryOf<TaskReport>('nongvu', ({ planId, ma, lan, tu, seen, now, ...said }) =>
  runTransaction(db, async (transaction) => {
    const place = doc(db, FARMING_PLANS, planId)
    const found = await transaction.get(place)
    if (!found.exists()) throw new Error('Kế hoạch lô này không còn trên máy chủ — bấm ↻.')
    const viec = ((found.data() as FarmingPlan).viec ?? []).map((task) => ({ ...task }))
    const task = seenTask(viec, { ma, lan, tu, ngay: said.baoXong?.ngay })
    if (!task) throw new Error('Không thấy việc này trong kế hoạch — có thể vừa sinh lại, bấm ↻.')
    if (answeredAt(task) === answeredAt(said)) return // an earlier try has arrived
    const { byName = 'Người khác' } = task.baoXong ?? task.hoan ?? {}
    if (answeredAt(task) !== seen) throw new Error(`${byName} vừa báo việc này — bấm ↻ để xem.`)
    putAnswer(task, said)
    transaction.update(place, { viec, ...now })
  }),
)
