// The farming calendar: the page's administrators keep templates and plans; teams only say of their lots' tasks that they
// are done or put off.
import { isDeepStrictEqual } from 'node:util'
import {
  FARMING_PLANS,
  FARMING_TEMPLATE_FIELDS,
  FARMING_TEMPLATES,
  type FarmingTask,
  type FarmingTemplate,
} from '#records/farming-calendar'
import { reportFault, isByArea } from '#sanluong/farming/core/tasks'
import { addDays, dayOf, today } from '#utils/dates'
import { signs, signsLastChange } from '#backend/rules/authors'
import { inCharge } from './garden'
import type { Ask, Rules } from '#backend/rules/index'
import { hadLotThen, lotOf } from './lot-records'
import { colleagues } from '#backend/rules/people'
import { noFault } from '#backend/rules/refusal'

const admin = (ask: Ask) => ask.may('garden.manage')

const SAID = ['baoXong', 'hoan'] as const
const STAMPS = ['viec', 'updatedAt', 'updatedBy', 'updatedByName']
const text = (record: object, without: readonly string[]) =>
  JSON.stringify(
    Object.entries(record)
      .filter(([name]) => !without.includes(name))
      .sort(([a], [b]) => (a < b ? -1 : 1)),
  )

const tasksOf = (record: object) => (record as { viec?: FarmingTask[] }).viec ?? []

/** Of the lot, where the work is counted in hectares. */
const areaFor = (ask: Ask, { ma }: FarmingTask) =>
  isByArea(ask.get(`${FARMING_TEMPLATES}/${ma}`) as FarmingTemplate | null) && lotOf(ask, ask.doc!.loCode)?.dienTich

/** Are they his own, of days before the lot went to another team? What its people of now have said stays. */
function isOfThen(ask: Ask) {
  const before = tasksOf(ask.doc!)
  const said = tasksOf(ask.next!).flatMap(({ baoXong, hoan }, at) => [
    { was: before[at]!.baoXong, is: baoXong, day: baoXong?.ngay },
    { was: before[at]!.hoan, is: hoan, day: hoan && dayOf(hoan.at) },
  ])
  const changed = said.filter(({ was, is }) => !isDeepStrictEqual(was, is))
  return (
    changed.some(({ day }) => day) &&
    changed.every(
      ({ was, day }) => (!was || was.by === ask.caller!.uid) && (!day || hadLotThen(ask, ask.doc!.loCode, day)),
    )
  )
}

/** The plan stays as it was, but for what the caller himself says of its tasks. */
function onlyReports(ask: Ask) {
  const { doc, next } = ask
  if (!doc || !next || text(doc, STAMPS) !== text(next, STAMPS)) return false
  const [before, now] = [tasksOf(doc), tasksOf(next)]
  const all = (tasks: FarmingTask[]) => tasks.map((task) => text(task, SAID)).join()
  if (all(before) !== all(now)) return false
  // A device whose clock runs ahead at midnight writes tomorrow.
  const latest = addDays(today(), 1)
  return now.every((task, at) =>
    SAID.every((name) => {
      const said = task[name]
      if (!said || isDeepStrictEqual(said, before[at]![name])) return true
      const fault = name === 'baoXong' ? reportFault(task.baoXong!, latest, areaFor(ask, task)) : ''
      return signs(ask, said.by, said.byName) && noFault(fault)
    }),
  )
}

export const rules: Rules = {
  [FARMING_TEMPLATES]: { holds: FARMING_TEMPLATE_FIELDS, read: colleagues, write: admin },
  [FARMING_PLANS]: {
    read: colleagues,
    write: (ask) =>
      signsLastChange(ask) &&
      (admin(ask) || (onlyReports(ask) && (ask.may('garden.edit') || inCharge(ask, ask.doc) || isOfThen(ask)))),
  },
}
