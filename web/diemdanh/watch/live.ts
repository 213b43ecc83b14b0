// Keeps the guards on the GPS tab current while somebody watches: the real-time tree first, the documents behind it.
import { redraw } from '#components/screens'
import { renderGuardControl } from '#diemdanh/board/board'
import { GPS_SETTINGS } from '#diemdanh/constants'
import { isManager, seesAllUnits } from '#diemdanh/page'
import { GUARD_STATUS, LIVE_GUARDS, type LiveGuard } from '#records/guards'
import { collection, db, documentId, onSnapshot, query, where } from '#utils/db'
import {
  type DataSnapshot,
  followServerClock,
  liveDatabase,
  onChildAdded,
  onChildChanged,
  onValue,
  ref,
} from '#utils/server/live'
import { publish } from '#utils/modules'
import { mapInSlices } from '#utils/page/slices'
import { DRAW_MS, REFRESH_MS } from './constants'
import { fixOf, msOf, newsOf } from './core/entries'
import { moveMarker, updateMapMarkers } from './markers'
import { asLive, inParts, refreshPositions, watchedPeople } from './people'
import { scheduleHistoryReload, updateSecurityPolyline } from './routes'
import {
  applyGuardSignal,
  employeeLocations,
  judgePlace,
  judgeSignal,
  rtdbGuardCache,
  takeReport,
  trackedBy,
} from './state'

let stops: (() => void)[] = []
/** Of the guards themselves. */
let ends: (() => void)[] = []

/** Sixty telephones report at their own moments: what they said is drawn together. */
const waiting = new Set<string>()
function drawSoon(id: string) {
  if (!waiting.size) setTimeout(drawWaiting, DRAW_MS)
  waiting.add(id)
}
function drawWaiting() {
  for (const id of waiting) moveMarker(id)
  waiting.clear()
  redraw()
}

/** When each guard's telephone last sent points that it had kept without a network. */
const lastOfflineSyncAt: Record<string, number | undefined> = {}

function reported(snapshot: DataSnapshot, changed: boolean) {
  const id = snapshot.key!
  const record = snapshot.val() as LiveGuard | null
  if (!record?.isSecurity) return
  applyGuardSignal(id, record)
  drawSoon(id)
  const { offlineSyncAt } = record
  if (changed && offlineSyncAt && offlineSyncAt !== lastOfflineSyncAt[id]) {
    lastOfflineSyncAt[id] = offlineSyncAt
    scheduleHistoryReload(id) // the way has new points in its middle
  } else updateSecurityPolyline(id, record)
}

/** A document may know more than the tree: a telephone without the tree's connection writes only there. */
function documentChanged(id: string, document: LiveGuard) {
  const news = newsOf(document, rtdbGuardCache[id])
  const entry = trackedBy(id)
  const fix = fixOf(document)
  if (news) applyGuardSignal(id, news)
  else if (!entry) return
  else if (document.source !== 'native') {
    const isNews = msOf(document.updatedAt) > msOf(entry.gpsStatusData?.updatedAt)
    takeReport(entry, isNews ? document : { gpsStatus: document.gpsStatus })
  } else if (fix && msOf(fix.timestamp) > msOf(entry.location?.timestamp)) {
    judgePlace(Object.assign(entry, { location: fix }))
  } else return
  drawSoon(id)
  updateSecurityPolyline(id, document)
}

/** Judges every guard anew by the clock. */
function refreshGuardSignals() {
  for (const entry of employeeLocations) judgeSignal(entry)
  updateMapMarkers()
  renderGuardControl()
  redraw()
}

let pace: ReturnType<typeof setInterval> | undefined
/** Asks for the positions of people in the field at the pace that the settings name. */
export function startGpsTracking() {
  clearInterval(pace)
  pace = setInterval(async () => {
    await refreshPositions()
    refreshGuardSignals()
  }, GPS_SETTINGS.updateInterval * 1000)
}

const failed = (error: Error) => console.error('[gps]', error)

/**
 * Heads of units follow each of their own guards; who sees all units follows the whole tree. Each guard is a message to the
 * server: a hundred of them are begun and ended in slices, the new before the old, so that who stays needs none.
 */
async function followGuards() {
  const before = ends
  const mine: typeof ends = (ends = [])
  const { ids } = watchedPeople
  const all = collection(db, GUARD_STATUS)
  const asked = ids
    ? inParts(ids).map((part) => query(all, where(documentId(), 'in', part)))
    : [query(all, where('isSecurity', '==', true))]
  const tree = ref(liveDatabase, LIVE_GUARDS)
  const heard = new Set<string>()
  const one = (child: DataSnapshot) => {
    reported(child, heard.has(child.key!))
    heard.add(child.key!)
  }
  const begins = [
    ...(ids
      ? ids.map((id) => () => onValue(ref(liveDatabase, `${LIVE_GUARDS}/${id}`), one, failed))
      : [
          () => onChildChanged(tree, (child) => reported(child, true), failed),
          () => onChildAdded(tree, (child) => reported(child, false), failed),
        ]),
    ...asked.map(
      (some) => () =>
        onSnapshot(
          some,
          (found) => {
            for (const { type, doc } of found.docChanges())
              if (type !== 'removed') documentChanged(doc.id, asLive(doc.data()))
          },
          failed,
        ),
    ),
  ]
  await mapInSlices(begins, (begin) => ends === mine && mine.push(begin()))
  await endAll(before)
}
const endAll = (old: typeof ends) => mapInSlices(old, (end) => end())

/** Only who watches over others gets changes; everybody else sees what the last load gave. */
export function subscribeRealtimeGps() {
  unsubscribeRealtimeGps()
  if (!isManager()) return
  followServerClock()
  const timer = setInterval(refreshGuardSignals, REFRESH_MS)
  startGpsTracking()
  stops = [() => clearInterval(timer)]
  if (seesAllUnits()) watchedPeople.ids = undefined // need not wait for the list
  watchedPeople.changed = () => void followGuards()
  watchedPeople.changed()
}

export function unsubscribeRealtimeGps() {
  for (const stop of stops) stop()
  stops = []
  void endAll(ends)
  ends = []
  watchedPeople.changed = () => {}
  clearInterval(pace)
}

publish({ startGpsTracking, subscribeRealtimeGps, unsubscribeRealtimeGps, refreshGuardSignals })
