// The GPS tab: its cards in their order, and what each opening loads. Brought by the first one.
import { redrawn } from '#components/page/drawing'
import { drawNow } from '#components/screens'
import { boardView, renderGuardControl } from '#diemdanh/board/board'
import { addCard } from '#diemdanh/page'
import { eventsCard } from '#diemdanh/shifts/events-card'
import { openLinkedReport, reportCard } from '#diemdanh/shifts/report-card'
import { publish } from '#utils/modules'
import { breathe } from '#utils/page/slices'
import { initGpsMap } from './map'
import { mapCard } from './map-card'
import { updateMyLocationMarker } from './locate-me'
import { updateMapMarkers } from './markers'
import { alertsCard, dashboardCard, settingsCard } from './dashboard'
import { historyCard } from './detail'
import { updateMyGpsLocation } from './own-position'
import { loadEmployeeLocations } from './people'
import { loadWorkZones, zonesCard } from './zones'
import { peopleCard, statsView } from './people-card'
import './watch.css'

export { subscribeRealtimeGps, unsubscribeRealtimeGps } from './live'

// These four are registered as soon as the module loads; the others wait for addOthers.
addCard('gpsTracking', 1, 'guardControl', boardView)
addCard('gpsTracking', 10, 'gpsStats', statsView)
addCard('gpsTracking', 20, 'gpsMapCard', mapCard)
addCard('gpsTracking', 30, 'gpsDashboard', dashboardCard)

/** What lies below the map follows the first screen: a weak phone draws no more at once. */
let isWhole = false
function addOthers() {
  // Each opening of the tab comes through here again, and the flag keeps the cards from being
  // registered twice.
  if (isWhole) return
  isWhole = true
  addCard('gpsTracking', 40, 'gpsPeople', peopleCard)
  addCard('gpsTracking', 41, 'gpsAlerts', alertsCard)
  addCard('gpsTracking', 50, 'gpsZones', zonesCard)
  addCard('gpsTracking', 51, 'gpsHistory', historyCard)
  addCard('gpsTracking', 60, 'baoCaoCaCard', reportCard)
  addCard('gpsTracking', 70, 'gpsEventsCard', eventsCard)
  addCard('gpsTracking', 80, 'gpsSettings', settingsCard)
}

/**
 * Runs at each opening, and its order matters: box, map, zones, people, markers. Whatever is
 * started with `void` is not waited for, so a slow linked report does not hold up the map.
 */
export async function initGpsTracking() {
  drawNow() // the map needs its box
  await breathe()
  addOthers()
  await redrawn()
  await breathe()
  void openLinkedReport()
  await initGpsMap()
  // Zones come before people because judgePlace reads workZones. A failed read of the added zones
  // is caught inside, so the people are loaded all the same.
  await loadWorkZones()
  await loadEmployeeLocations()
  // Markers need both the map and the list of people, so they are drawn after these two awaits.
  updateMapMarkers()
  updateMyLocationMarker()
  renderGuardControl()
  void updateMyGpsLocation()
}

publish({ initGpsTracking })
