// The log of what happens to a guard's location, kept on the device while there is no network.
import { showToast } from '#components/toast'
import { whenOnline } from '#diemdanh/network'
import { waiting, whenStored } from '#diemdanh/offline/store'
import { isSecurityGuard, myRecord } from '#diemdanh/page'
import { GUARD_EVENTS, type GuardEvent } from '#records/guards'
import { dayOf } from '#utils/dates'
import { collection, db, doc, serverTimestamp, setDoc } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'
import { liveIdentity } from './state'

const queue = waiting<GuardEvent>('gpsEventsQueue')

/**
 * Tries the server first and falls back to the queue. A failure of either is only logged, so a
 * caller need not catch anything, and for whoever is no guard nothing is written.
 */
export async function logGpsEvent(eventType: string, description = '') {
  if (!myRecord() || !isSecurityGuard()) return
  const at = new Date(rightNow())
  const event: GuardEvent = {
    ...liveIdentity(),
    eventType,
    description,
    date: dayOf(at),
    localTimestamp: at.toISOString(),
    device: navigator.userAgent?.slice(0, 100) || 'unknown',
    timestamp: at.toISOString(),
  }
  // The id is made here, before the first attempt, and goes into the queue with the event. If a
  // write arrives but its answer is lost, the later sync writes over the same document and adds no
  // second one.
  const place = doc(collection(db, GUARD_EVENTS))
  try {
    if (!navigator.onLine) throw new Error('Không có mạng')
    await setDoc(place, { ...event, timestamp: serverTimestamp() })
  } catch (error) {
    console.warn('[gps_events]', error)
    await queue.add({ ...event, documentId: place.id } as GuardEvent).catch(console.warn)
  }
}

export async function syncGpsEventsQueue() {
  if (!navigator.onLine) return
  // On a shared phone, events with a colleague's odoo_id stay in the queue until he signs in.
  const { sent } = await queue.send(
    ({ id: _id, documentId, ...event }) => {
      // Keeps the moment of the event: logged at 08:00 and sent at 09:30, it stays at 08:00.
      const timestamp = new Date(event.localTimestamp)
      return setDoc(doc(db, GUARD_EVENTS, documentId), { ...event, timestamp, syncedFromOffline: true })
    },
    { only: ({ odoo_id }) => odoo_id === me.id },
  )
  if (sent) showToast(`📝 Da dong bo ${sent} su kien GPS`, 'info')
}

whenOnline(25, syncGpsEventsQueue)
whenStored(() => setTimeout(syncGpsEventsQueue, 7000))
publish({ logGpsEvent, syncGpsEventsQueue })
