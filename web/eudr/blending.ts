// Blending tanks and storage compartments: which trucks went into them. The same board stands on the traceability page
// and on the factory page (`tabs/blending`).
import { publish } from '#utils/modules'
import { isCompartment } from './core/tanks'
import { askBalances, boardFilters } from './blending/compartment-board'
import { bin, compartmentForm, openCompartmentForm } from './blending/compartment-form'
import { fillForm } from './blending/fill-form'
import { fillList } from './blending/fill-list'
import { containers, frame } from './blending/frame'
import { manualTrucks } from './blending/manual-truck'
import { notes } from './blending/notes'
import { reconciliation } from './blending/reconcile'
import { remove } from './blending/remove'
import { store } from './blending/store'
import { openTankForm, tankForm } from './blending/tank-form'

export const EudrBlending = {
  ...store,
  ...frame,
  ...tankForm,
  ...manualTrucks,
  ...boardFilters,
  ...compartmentForm,
  ...fillForm,
  ...fillList,
  ...notes,
  ...reconciliation,
  remove,

  /** The compartments' balances are written into what is drawn. */
  render() {
    store.render()
    askBalances()
  },

  /** The form of a tank or compartment; without an id that of a new one, as the factory has them. */
  async openModal(id?: string) {
    const tank = id ? EudrBlending.getById(id) : undefined
    if (id && !tank) return
    if (tank ? isCompartment(tank) : containers() === 'coagulum') await openCompartmentForm(tank)
    else await openTankForm(tank, frame.getWorkDate())
  },
  closeModal: () => (bin ? compartmentForm : tankForm).closeModal(),
  /** Saves the open form. */
  save: () => (bin ? compartmentForm : tankForm).save(),
}

publish({ EudrBlending })
declare module '#utils/modules' {
  interface Modules {
    EudrBlending: typeof EudrBlending
  }
}
