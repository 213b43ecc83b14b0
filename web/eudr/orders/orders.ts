// Buyers and contracts. Delivery instructions, containers, statements and the trace find a contract here.
import { redraw } from '#components/screens'
import type { Order } from '#records/orders'
import { publish } from '#utils/modules'
import { buyerCatalog } from './buyers'
import { orderForm } from './contract-form'
import { ddsOf } from './contract-lock'
import { orderBook } from './contract-store'
import { initOrders, removeOrder } from './contract-table'

export const EudrOrders = {
  load: orderBook.load,
  ensureLoaded: orderBook.ensureLoaded,
  getItems: (): readonly Order[] => orderBook.rows,
  getById: (id: string | undefined) => orderBook.byId(id),
  init: initOrders,
  render: redraw,
  ...orderForm,
  ...buyerCatalog,
  renderBuyers: redraw,
  remove: removeOrder,
  ddsOf,
  /** What its containers say of a contract, the server writes with them. */
  syncOrderContainers: orderBook.refresh,
}

publish({ EudrOrders })
