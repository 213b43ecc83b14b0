// Contracts and buyers, a tab of the traceability page.
// offered by name beside this tab
import '#eudr/containers/containers'
import '#eudr/dds/dds'
import '#eudr/lots/lots'
import '#eudr/plots/plots'
import { EudrOrders } from './orders'
import { ordersView } from './contract-table'

export const view = ordersView
export const open = () => EudrOrders.init()
