// The monthly sheets of the teams are the supervisors'; a locked one only administrators change or open again.
import { TEAM_MONTHS } from '#records/team-months'
import type { Rules } from './index'
import { isAdmin, mayWrite, opens, staff } from './people'

export const rules: Rules = {
  [TEAM_MONTHS]: {
    read: (ask) => !!staff(ask),
    write(ask) {
      const { id, doc, next } = ask
      if (!mayWrite(ask) || !opens(ask, 'giamsatmu') || !next) return false
      return id === `${next.thang}__${next.doiId}` && (isAdmin(ask) || !doc?.chot)
    },
  },
}
