// The overview, the first tab of the traceability page.
import '#eudr/toll'
import { dashboardView, EudrDashboard } from '#eudr/dashboard'

export const view = dashboardView
export const open = () => EudrDashboard.init()
