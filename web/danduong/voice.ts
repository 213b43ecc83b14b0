// Voice and the way without a network: what is said and heard, and what the device keeps.
import { show } from '#components/screens'
import { menuActions } from './menu/menu'
import { prepareArea } from './offline/prepare'
import { searchButtons } from './search/search-bar'
import { openVoiceLog } from './voice/heard'
import { listeningView, voiceButton } from './voice/listen'
import { showReadNamesInMenu, roadsideView, toggleReadNames } from './voice/roadside'
import { openVoiceSettings } from './voice/settings'

Object.assign(menuActions, {
  prepare: prepareArea,
  readNames: toggleReadNames,
  voice: openVoiceSettings,
  voiceLog: openVoiceLog,
})
searchButtons.push(voiceButton)
show('listening', listeningView)
show('roadside', roadsideView)
showReadNamesInMenu()
