// What the menu offers besides finding the way: trips, help, measuring, compass, looks, reports, assistant.
import { show } from '#components/screens'
import { openAssistant } from './functions/assistant'
import { openCompass } from './functions/compass'
import { helpButtons, openSos, shareLocation } from './functions/help'
import { applyNight, openMapStyles, showStyleInMenu, toggleNight } from './functions/look'
import { measureView, toggleMeasure } from './functions/measure'
import { openRoadReports } from './functions/road-reports'
import { tripEnds } from './guidance/guidance'
import { styleChanged } from './map/map'
import { menuActions } from './menu/menu'
import { searchButtons, searchRows } from './search/search-bar'
import { openHistory } from './trips/history'
import { noteTrip } from './trips/log'
import { openStatistics } from './trips/statistics'
import { stopButton, stopChips, tourGoesOn } from './trips/stops'
import { watchUnderway } from './trips/underway'

// The handlers are merged into the shared menuActions object instead of replacing it, so entries
// put there elsewhere stay in place. A key that already exists is overwritten.
Object.assign(menuActions, {
  history: openHistory,
  share: shareLocation,
  sos: openSos,
  mapStyle: openMapStyles,
  night: toggleNight,
  measure: toggleMeasure,
  statistics: openStatistics,
  report: openRoadReports,
  compass: openCompass,
  assistant: openAssistant,
})
tripEnds.push(noteTrip, tourGoesOn)
watchUnderway()
// The stop button goes ahead of the search buttons already in the list, while the stop chips on
// the next line go after the rows already there.
searchButtons.unshift(stopButton)
searchRows.push(stopChips)
show('help', helpButtons)
show('measuring', measureView)
applyNight()
showStyleInMenu()
// The direct call above fills the entry once at start; this hook repeats it whenever the style
// changes, so the menu does not keep an outdated name.
styleChanged.push(showStyleInMenu)
