// Delivery instructions, a tab of the traceability page.
// offered by name beside this tab
import '#eudr/latex-storage/latex-storage'
import '#eudr/containers/containers'
import '#eudr/lots/lots'
import '#eudr/orders/orders'
import { EudrDelivery } from './delivery'
import { deliveryView } from './instruction-table'

export const view = deliveryView
export const open = () => EudrDelivery.init()
