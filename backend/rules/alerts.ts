// Garden alerts: everybody reports and comments; a step is taken by those whom it concerns.
import { ALERTS, ALERTS_HELD, type GardenAlert } from '#records/alerts'
import { mayTake, stepsOf } from '#sanluong/alerts/core/alert-rules'
import { inCharge } from './garden'
import type { Rules } from './index'
import { changed, mayWrite, staff } from './people'

const read = (ask: Parameters<typeof staff>[0]) => !!staff(ask)

export const rules: Rules = {
  [ALERTS]: {
    holds: ALERTS_HELD,
    read,
    write(ask) {
      const { doc, next, caller } = ask
      if (!next || !mayWrite(ask)) return false
      if (!doc) return next.createdBy === caller!.uid && ['active', 'assigned'].includes(String(next.status))
      const names = changed(ask)
      if (names.every((name) => name === 'updatedAt')) return true // somebody commented
      const alert = doc as unknown as GardenAlert
      const lot = { idphongban: alert.doiId, idbophan: alert.toId }
      const who = { id: caller!.uid, person: staff(ask), inCharge: inCharge(ask, lot) }
      return stepsOf(names, next, who.id).some((step) => mayTake(step, alert, who))
    },
  },
  [`${ALERTS}/{alert}/comments`]: {
    read,
    write: (ask) => !ask.doc && !!ask.next && ask.next.by === ask.caller?.uid && mayWrite(ask),
  },
}
