// Blending tanks and storage compartments: which trucks went into them. The same board stands on the traceability page
// and on the factory page (`blending-tab`).
import { publish } from '#utils/modules'
import { boardFilters } from './compartment-board'
import { askBalances } from './compartment-balances'
import { bin, compartmentForm } from './compartment-form'
import { fillForm } from './fill-form'
import { fillList } from './fill-list'
import { boardFrame } from './blending-frame'
import { manualTrucks } from './manual-truck'
import { tankNotes } from './tank-notes'
import { reconciliation } from './reconcile'
import { removeTank } from './tank-removal'
import { tankStore } from './tank-store'
import { openTank } from './open-tank'
import { tankForm } from './tank-form'

export const EudrBlending = {
  ...tankStore,
  ...boardFrame,
  ...tankForm,
  ...manualTrucks,
  ...boardFilters,
  ...compartmentForm,
  ...fillForm,
  ...fillList,
  ...tankNotes,
  ...reconciliation,
  remove: removeTank,

  /** The compartments' balances are written into what is drawn. */
  render() {
    tankStore.render()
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
