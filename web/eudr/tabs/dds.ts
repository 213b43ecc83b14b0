// Due-diligence statements, a tab of the traceability page.
import '#eudr/containers'
import '#eudr/delivery'
import '#eudr/lots'
import '#eudr/orders'
import '#eudr/dds'
import { initStatements, statementsView } from '#eudr/dds/table'

export const view = statementsView
export const open = initStatements
