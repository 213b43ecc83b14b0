// Garden alerts: everybody reports and comments; a step is taken by those whom it concerns.
import { ALERTS, type GardenAlert } from '#records/alerts'
import { isAssignee } from '#sanluong/alerts/core/alert-rules'
import { isGardenAdmin } from '#sanluong/core/rights'
import { inCharge } from './garden'
import type { Rules } from './index'
import { changed, mayWrite, staff } from './people'

const read = (ask: Parameters<typeof staff>[0]) => !!staff(ask)

export const rules: Rules = {
  [ALERTS]: {
    read,
    write(ask) {
      const { doc, next, caller } = ask
      if (!next || !mayWrite(ask)) return false
      if (!doc) return next.createdBy === caller!.uid && ['active', 'assigned'].includes(String(next.status))
      if (changed(ask).every((name) => name === 'updatedAt')) return true // somebody commented
      const alert = doc as unknown as GardenAlert
      const lot = { idphongban: alert.doiId, idbophan: alert.toId }
      const concerned = isAssignee(alert, caller!.uid) || alert.assignedBy === caller!.uid || inCharge(ask, lot)
      return alert.status !== 'resolved' && (isGardenAdmin(staff(ask)) || concerned)
    },
  },
  [`${ALERTS}/{alert}/comments`]: {
    read,
    write: (ask) => !ask.doc && !!ask.next && ask.next.by === ask.caller?.uid && mayWrite(ask),
  },
}
