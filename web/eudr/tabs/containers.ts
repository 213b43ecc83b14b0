// The container book, a tab of the traceability page.
import '#eudr/latex-storage'
import '#eudr/delivery'
import '#eudr/lots'
import '#eudr/orders'
import '#eudr/plots'
import { EudrContainers } from '#eudr/containers'
import { containersView } from '#eudr/containers/table'

export const view = containersView
export const open = () => EudrContainers.init()
