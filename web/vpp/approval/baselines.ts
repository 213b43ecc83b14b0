// Order lines above the usual quantity, for who approves. All orders are read for it, once, when a list needs them.
import { redraw } from '#components/screens'
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { collection, db } from '#utils/db'
import { publish } from '#utils/modules'
import { anomaliesOf, type Baselines, baselinesOf } from '#vpp/core/baselines'
import { readOrders } from '#vpp/orders/steps'

let productBaselines: Baselines = { user: {}, dept: {} }
let read: Promise<void> | undefined

export function calculateProductBaselines() {
  return (read ??= readOrders(collection(db, SUPPLY_ORDERS)).then(
    (orders) => {
      productBaselines = baselinesOf(orders)
      redraw()
    },
    (error: unknown) => {
      console.error('[VPP]', error)
      read = undefined
    },
  ))
}

export const detectAnomalies = (order: SupplyOrder) => anomaliesOf(order, productBaselines)

publish({ calculateProductBaselines, detectAnomalies })
