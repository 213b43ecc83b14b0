// Delivery instructions, a tab of the traceability page.
import '#eudr/latex-storage'
import '#eudr/containers'
import '#eudr/lots'
import '#eudr/orders'
import { EudrDelivery } from '#eudr/delivery'
import { deliveryView } from '#eudr/delivery/table'

export const view = deliveryView
export const open = () => EudrDelivery.init()
