// Delivery instructions: what is delivered against a contract, and in how many containers.
import { redraw } from '#components/screens'
import type { Instruction } from '#records/orders'
import { publish } from '#utils/modules'
import { deliveryForm } from './instruction-form'
import { availableByProduct, instructionBook, channelOf, factoryOf } from './instruction-store'
import { initDelivery, removeDelivery } from './instruction-table'

/**
 * The spread puts the form's methods beside those of the list; one named like an entry above it
 * would replace that entry.
 */
export const EudrDelivery = {
  load: instructionBook.load,
  ensureLoaded: instructionBook.ensureLoaded,
  // Reads the rows at each call, so a caller gets those of the moment and not those at import.
  getItems: (): readonly Instruction[] => instructionBook.rows,
  getById: (id: string | undefined) => instructionBook.byId(id),
  init: initDelivery,
  render: redraw,
  ...deliveryForm,
  remove: removeDelivery,
  channelOf,
  factoryOf,
  _availableByProduct: availableByProduct,
}

publish({ EudrDelivery })
