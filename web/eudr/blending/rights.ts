// May the person change tanks and compartments here? Each page has rights of its own.
import { type BlendingTank } from '#records/blending'
import type {} from '#sanxuat/perm'
import type {} from '#eudr/access'
import { isCompartment } from '#eudr/core/tanks'
import { modules } from '#utils/modules'
import { factoryNow } from './frame'

/** Says so when the answer is no. */
export function may(action: 'edit' | 'delete', tank: Pick<BlendingTank, 'materialType' | 'factory'>) {
  const { EudrAccess, SxPerm, __isEudrApp } = modules
  if (__isEudrApp) return !EudrAccess || EudrAccess.guard(`blending:${action}`, tank.factory || factoryNow())
  return !SxPerm || SxPerm.guard('mes', action, isCompartment(tank) ? 'ngantap' : 'xulymu')
}

/** Controls that write are left out for those who only watch, and for partners. */
export const mayWrite = () => !modules.__RO_ACTIVE__ && !modules.eudrIsPartner
