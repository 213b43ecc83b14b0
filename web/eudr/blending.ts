// Blending tanks and storage compartments: which trucks went into them. The same board stands on the traceability page
// and on the factory page (`tabs/blending`).
import { publish } from '#utils/modules'
import { isCompartment } from './core/tanks'
import { frame } from './blending/frame'
import { manualTrucks } from './blending/manual-truck'
import { store } from './blending/store'
import { openTankForm, tankForm } from './blending/tank-form'

export const EudrBlending = {
  ...store,
  ...frame,
  ...tankForm,
  ...manualTrucks,

  /** The form of a tank; without an id that of a new one. */
  async openModal(id?: string) {
    const tank = id ? EudrBlending.getById(id) : undefined
    if ((id && !tank) || (tank && isCompartment(tank))) return
    await openTankForm(tank, frame.getWorkDate())
  },
}

publish({ EudrBlending })
declare module '#utils/modules' {
  interface Modules {
    EudrBlending: typeof EudrBlending
  }
}
