// Delivery instructions: what is delivered against a contract, and in how many containers.
import { redraw } from '#components/screens'
import type { Instruction } from '#records/orders'
import { publish } from '#utils/modules'
import { deliveryForm } from './instruction-form'
import { availableByProduct, book, channelOf, factoryOf } from './instruction-store'
import { initDelivery, removeDelivery } from './instruction-table'

export const EudrDelivery = {
  load: book.load,
  ensureLoaded: book.ensureLoaded,
  getItems: (): readonly Instruction[] => book.rows,
  getById: (id: string | undefined) => book.byId(id),
  init: initDelivery,
  render: redraw,
  ...deliveryForm,
  remove: removeDelivery,
  channelOf,
  factoryOf,
  _availableByProduct: availableByProduct,
}

publish({ EudrDelivery })
