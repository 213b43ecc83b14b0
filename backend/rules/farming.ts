// The farming calendar: the page's administrators keep templates and plans; teams only say of their lots' tasks that they
// are done or put off.
import { FARMING_PLANS, FARMING_TEMPLATES, type FarmingTask } from '#records/farming-calendar'
import { isGardenAdmin, mayEditCatalogs } from '#sanluong/core/rights'
import { inCharge } from './garden'
import type { Ask, Rules } from './index'
import { mayWrite, staff } from './people'

const read = (ask: Ask) => !!staff(ask)
const admin = (ask: Ask) => mayWrite(ask) && isGardenAdmin(staff(ask))

const SAID = ['baoXong', 'hoan']
const STAMPS = ['viec', 'updatedAt', 'updatedBy', 'updatedByName']
const text = (record: object, without: readonly string[]) =>
  JSON.stringify(
    Object.entries(record)
      .filter(([name]) => !without.includes(name))
      .sort(([a], [b]) => (a < b ? -1 : 1)),
  )

/** The plan stays as it was, but for what is said of its tasks. */
function onlyReports({ doc, next }: Ask) {
  if (!doc || !next || text(doc, STAMPS) !== text(next, STAMPS)) return false
  const tasks = (record: object) =>
    ((record as { viec?: FarmingTask[] }).viec ?? []).map((task) => text(task, SAID)).join()
  return tasks(doc) === tasks(next)
}

export const rules: Rules = {
  [FARMING_TEMPLATES]: { read, write: admin },
  [FARMING_PLANS]: {
    read,
    write: (ask) =>
      admin(ask) || (mayWrite(ask) && onlyReports(ask) && (mayEditCatalogs(staff(ask)) || inCharge(ask, ask.doc))),
  },
}
