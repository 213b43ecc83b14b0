// Blending tanks and storage compartments: which trucks went into them. The same board stands on the traceability page
// and on the factory page (`tabs/blending`).
import { publish } from '#utils/modules'
import { boardFilters } from './compartment-board'
import { askBalances } from './compartment-balances'
import { bin, compartmentForm } from './compartment-form'
import { fillForm } from './fill-form'
import { fillList } from './fill-list'
import { frame } from './blending-frame'
import { manualTrucks } from './manual-truck'
import { notes } from './tank-notes'
import { reconciliation } from './reconcile'
import { remove } from './tank-removal'
import { store } from './tank-store'
import { openTank } from './open-tank'
import { tankForm } from './tank-form'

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

  openModal: openTank,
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
