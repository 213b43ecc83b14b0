// Opens a tank or compartment, or the form of a new one, as the factory has them.
import { isCompartment } from '#eudr/blending/core/tanks'
import { containers } from './blending-frame'
import { openCompartmentForm } from './compartment-form'
import { openTankForm } from './tank-form'
import { list } from './tank-list'
import { workDate } from './work-day'

export async function openTank(id?: string) {
  const tank = list.byId(id)
  if (id && !tank) return
  if (tank ? isCompartment(tank) : containers() === 'coagulum') await openCompartmentForm(tank)
  else await openTankForm(tank, workDate)
}
