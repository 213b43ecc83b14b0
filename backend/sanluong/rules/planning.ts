// Land-use planning names land before its owners and neighbours know: who may see the page's tabs reads it.
import { PLANNING_LINK_FIELDS, PLANNING_LINKS, PLANNING_PROJECTS } from '#records/planning'
import type { Ask, Rules } from '#backend/rules/index'

const rule = {
  read: (ask: Ask) => ask.may('planning.see'),
  write: (ask: Ask) => ask.may('planning'),
}

export const rules: Rules = { [PLANNING_PROJECTS]: rule, [PLANNING_LINKS]: { ...rule, holds: PLANNING_LINK_FIELDS } }
