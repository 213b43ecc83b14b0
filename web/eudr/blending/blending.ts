// Blending tanks and storage compartments: which trucks went into them. The same board stands on the traceability page
// and on the factory page (`tabs/blending`).
import { publish } from '#utils/modules'
import { isCompartment } from './core/tanks'
import { askBalances, boardFilters } from './compartment-board'
import { bin, compartmentForm, openCompartmentForm } from './compartment-form'
import { fillForm } from './fill-form'
import { fillList } from './fill-list'
import { containers, frame } from './blending-frame'
import { manualTrucks } from './manual-truck'
import { notes } from './tank-notes'
import { reconciliation } from './reconcile'
import { remove } from './tank-removal'
import { store } from './tank-store'
import { openTankForm, tankForm } from './tank-form'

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
