// The container book, a tab of the traceability page.
// offered by name beside this tab
import '#eudr/latex-storage/latex-storage'
import '#eudr/delivery/delivery'
import '#eudr/lots/lots'
import '#eudr/orders/orders'
import '#eudr/plots/plots'
import { EudrContainers } from './containers'
import { containersView } from './container-table'

export const view = containersView
export const open = () => EudrContainers.init()
