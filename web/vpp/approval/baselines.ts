// Order lines above the usual quantity, for who approves. All orders are read for it, once, when a list needs them.
import { redraw } from '#components/screens'
import type { SupplyOrder } from '#records/supplies'
import { publish } from '#utils/modules'
import { anomaliesOf, type Baselines, baselinesOf } from '#vpp/core/baselines'
import { allOrders } from '#vpp/orders/steps'

let productBaselines: Baselines = { user: {}, dept: {} }
let read: Promise<void> | undefined

export function calculateProductBaselines() {
  return (read ??= allOrders().then(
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
