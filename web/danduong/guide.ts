// The ways to a destination and the guidance along one of them.
import { startGuidanceViews } from './guidance/guidance'
import { startOptionsPanel } from './options/options'

startOptionsPanel()
startGuidanceViews()

export { closeRouteOptions, startNavigation } from './options/options'
