// May the person change tanks and compartments here? Each page has rights of its own.
import { factoryNow } from '#eudr/factories'
import type { BlendingTank } from '#records/blending'
import type {} from '#sanxuat/perm'
import { EudrAccess } from '#eudr/access'
import { isCompartment } from '#eudr/blending/core/tanks'
import { modules } from '#utils/modules'

type Action = 'edit' | 'delete'
type Where = Pick<BlendingTank, 'materialType' | 'factory'>
const stageOf = (tank: Where) => (isCompartment(tank) ? 'ngantap' : 'xulymu')

/** Says so when the answer is no. */
export function mayOnTank(action: Action, tank: Where) {
  const { SxPerm, __isEudrApp } = modules
  if (__isEudrApp) return EudrAccess.guard(`blending:${action}`, tank.factory || factoryNow())
  return !SxPerm || SxPerm.guard('mes', action, stageOf(tank))
}

/** Controls that write are left out for those who may not use them, and for partners. */
export function mayWrite(tank: Where, action: Action = 'edit') {
  const { SxPerm, __isEudrApp, __RO_ACTIVE__, eudrIsPartner } = modules
  if (__RO_ACTIVE__ || eudrIsPartner) return false
  if (__isEudrApp)
    return (
      EudrAccess.keeps(`blending:${action}`, 'mes', stageOf(tank)) &&
      EudrAccess.canAt(`blending:${action}`, tank.factory || factoryNow())
    )
  if (!SxPerm) return true
  return action === 'delete' ? SxPerm.offersDeletion('mes', stageOf(tank)) : SxPerm.can('mes', action, stageOf(tank))
}
