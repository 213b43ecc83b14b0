// Land-use planning names land before its owners and neighbours know: who may see the page's tabs reads it.
import { COL, type ViewGrant } from '#records/garden'
import { PLANNING_LINKS, PLANNING_PROJECTS } from '#records/planning'
import { isGardenAdmin, maySeePlanning } from '#sanluong/core/rights'
import type { Ask, Rules } from './index'
import { staff } from './people'

const rule = {
  read: (ask: Ask) => {
    const person = staff(ask)
    const grant = ask.get(`${COL.rights}/quyen_quyhoach`) as ViewGrant | null
    return !!person && (person.role === 'auditor' || maySeePlanning(person, ask.caller!.uid, grant ?? undefined))
  },
  write: (ask: Ask) => isGardenAdmin(staff(ask)),
}

export const rules: Rules = { [PLANNING_PROJECTS]: rule, [PLANNING_LINKS]: rule }
