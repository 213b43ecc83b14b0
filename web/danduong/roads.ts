// Recorded and learned roads: kept on the device, shared with everybody, offered as ways and entrances.
import { show } from '#components/screens'
import { menuActions } from './menu/menu'
import { learnedRoadsView, showLearningInMenu, toggleLearnedRoads, toggleLearning } from './roads/overlay'
import { entranceButton } from './roads/recorded'
import './roads/smart'

Object.assign(menuActions, { learn: toggleLearning, learnedRoads: toggleLearnedRoads })
show('entrance', entranceButton)
show('learnedRoads', learnedRoadsView)
showLearningInMenu()
