// Garden alerts: everybody reports and comments; a step is taken by those whom it concerns.
import { Pace } from '#backend/pace'
import { ALERTS, ALERTS_FIELDS, BY_ROUTE, type GardenAlert } from '#records/alerts'
import { mayTakeStep, possibleSteps } from '#sanluong/alerts/core/alert-rules'
import { signs } from '#backend/rules/authors'
import { inCharge } from './garden'
import type { Ask, Rules } from '#backend/rules/index'
import { changed, colleagues, isAdmin, isJustNow, staff } from '#backend/rules/people'

/** A storm brings dozens in a day; everybody's map of the garden has all that are open. */
const BURST = 200
/** Nobody has done so when it is reported. */
const HANDLED = 'handledBy approvedBy resolvedBy rejectedBy primaryAssignment cooperations executor'.split(' ')
/** Whoever assigned it judges the work: at first, that is nobody. */
const isRouted = (ask: Ask) =>
  (ask.next?.assignedBy ?? BY_ROUTE) === BY_ROUTE && signs(ask, ask.caller?.uid, ask.next?.assignedByName)
/** Lists go by these times, which the server gives: an alert of a time to come would stand before all others for ever. */
const isOfNow = (ask: Ask) =>
  changed(ask).every((name) => !['createdAt', 'updatedAt', 'resolvedAt'].includes(name) || isJustNow(ask.next![name]))

export const rules: Rules = {
  [ALERTS]: {
    pace: new Pace(BURST, 60_000),
    holds: ALERTS_FIELDS,
    read: colleagues,
    write(ask) {
      const { doc, next, caller } = ask
      if (!next) return isAdmin(ask)
      if (!isOfNow(ask)) return false
      if (!doc)
        return (
          signs(ask, next.createdBy, next.createdByName) &&
          ['active', 'assigned'].includes(String(next.status)) &&
          !HANDLED.some((step) => next[step]) &&
          isRouted(ask)
        )
      const names = changed(ask)
      if (names.every((name) => name === 'updatedAt')) return true // somebody commented
      const alert = doc as unknown as GardenAlert
      const lot = { idphongban: alert.doiId, idbophan: alert.toId }
      const who = { id: caller!.uid, person: staff(ask), inCharge: inCharge(ask, lot) }
      return possibleSteps(names, next, who.id).some((step) => mayTakeStep(step, alert, who))
    },
  },
  [`${ALERTS}/{alert}/comments`]: {
    read: colleagues,
    write: (ask) => !ask.doc && !!ask.next && signs(ask, ask.next.by, ask.next.byName),
  },
}
