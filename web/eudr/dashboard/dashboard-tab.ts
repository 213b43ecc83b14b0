// The overview, the first tab of the traceability page.
import '#eudr/toll/toll'
import { dashboardView, EudrDashboard } from './dashboard'

export const view = dashboardView
export const open = () => EudrDashboard.init()
