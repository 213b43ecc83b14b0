// Contracts and buyers, a tab of the traceability page.
import '#eudr/containers'
import '#eudr/dds'
import '#eudr/lots'
import '#eudr/plots'
import { EudrOrders } from '#eudr/orders'
import { ordersView } from '#eudr/orders/table'

export const view = ordersView
export const open = () => EudrOrders.init()
