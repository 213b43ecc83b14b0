// The monthly sheets of the teams are the supervisors'; a locked one only administrators change or open again. No team
// accepts its own month.
import { TEAM_MONTHS } from '#records/team-months'
import { isOwnWork, NOT_OWN_WORK } from './authors'
import type { Rules } from './index'
import { isAdmin, mayWrite, staff } from './people'
import { insist } from './refusal'

export const rules: Rules = {
  [TEAM_MONTHS]: {
    read: (ask) => !!staff(ask),
    write(ask) {
      const { id, doc, next } = ask
      if (!mayWrite(ask) || !ask.may('open.giamsatmu') || !next) return false
      if (id !== `${next.thang}__${next.doiId}` || (doc?.chot && !isAdmin(ask))) return false
      return insist(!isOwnWork(ask, { idphongban: next.doiId }), NOT_OWN_WORK)
    },
  },
}
