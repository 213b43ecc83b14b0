// Due-diligence statements, a tab of the traceability page.
// offered by name beside this tab
import '#eudr/containers/containers'
import '#eudr/delivery/delivery'
import '#eudr/lots/lots'
import '#eudr/orders/orders'
import './dds'
import { initStatements, statementsView } from './statement-table'

export const view = statementsView
export const open = initStatements
