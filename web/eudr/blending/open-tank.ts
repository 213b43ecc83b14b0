// Opens a tank or compartment, or the form of a new one, as the factory has them.
import { isCompartment } from '#eudr/blending/core/tanks'
import { modules } from '#utils/modules'
import { containerKind, boardFrame } from './blending-frame'
import { openCompartmentForm } from './compartment-form'
import { openTankForm } from './tank-form'
import { tankList } from './tank-list'
import { followWorkDate, workDate } from './work-day'

export async function openTank(id?: string) {
  const tank = tankList.byId(id)
  if (id && !tank) return
  if (tank ? isCompartment(tank) : containerKind() === 'coagulum') await openCompartmentForm(tank)
  else {
    if (!tank && workDate && followWorkDate()) {
      boardFrame.setWorkDate(workDate)
      void modules.TabMES?.syncMesDate(workDate)
    }
    await openTankForm(tank, workDate)
  }
}
