// Every scan leaves a patrol with its photo: in the company's store, or on the device until the network is back. About
// somebody whom nobody knows the managers hear at once.
import { showToast } from '#components/toast'
import { momentOf, PHOTO_TIMEOUT, sendOrKeep, storeEvidence, storePhoto } from '#diemdanh/checkin/evidence'
import type { Person } from '#diemdanh/checkin/core/record'
import { whenOnline } from '#diemdanh/network'
import { dataAddress, pictureOf, updateOfflineBadge } from '#diemdanh/offline/queue'
import { offlineDB, whenStored } from '#diemdanh/offline/store'
import { here, myRecord } from '#diemdanh/page'
import { findNearestLot } from '#diemdanh/place/lots'
import { PATROLS, STRANGER_ALERTS } from '#records/checkins'
import type { Patrol, StrangerAlert } from '#records/patrols'
import { newCode } from '#utils/codes'
import { serverTimestamp, setDoc } from '#utils/db'
import { whenSent } from '#utils/network'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'
import { whenSaved } from '#utils/documents/when-saved'
import { type KeptPatrol, patrolRecord, strangerAlert } from './core/patrol'
import { addToRecentPatrols, copyOf, isOwn, loadRecentPatrols, patrolQueue } from './recent'

const now = () => serverTimestamp() as unknown as Date

/** One name for each scan, however often it is sent. */
const uploadPhoto = (id: string, photo: Blob, time: string) =>
  storePhoto(`patrol_evidence/patrol_${new Date(time).getTime()}_${id}.jpg`, photo)

/** Answers the key of the device's copy. */
export async function savePatrolToIndexedDB(patrol: KeptPatrol & { documentId?: string }) {
  const key = await patrolQueue.add(patrol)
  await updateOfflineBadge()
  return key
}

export interface SavedPatrol {
  id: string
  patrol: KeptPatrol
}

/** Fails when it could be kept nowhere. */
export async function savePatrolLog(
  result: Patrol['checkResult'],
  person?: Person,
  photo?: Blob,
): Promise<SavedPatrol> {
  const place = here.position && { ...here.position }
  const patrol = patrolRecord({
    person: result === 'IDENTIFIED' ? person : undefined,
    at: new Date(rightNow()),
    place,
    lot: place ? findNearestLot(place.latitude, place.longitude) : null,
    by: { uid: me.id, name: myRecord()?.name ?? '' },
  })
  const id = newCode()
  const online = navigator.onLine
  const imageBase64 = photo ? await dataAddress(photo) : null
  let end: 'stored' | 'kept' | undefined
  end = await sendOrKeep(
    async () => {
      if (photo) patrol.evidencePhotoUrl = await uploadPhoto(id, photo, patrol.patrolTime)
      const made = (): Patrol => {
        const times = { patrolTime: momentOf(new Date(patrol.patrolTime)), createdAt: now() }
        return { ...patrol, ...times, imageBase64: null, syncStatus: 'synced' }
      }
      await storeEvidence(PATROLS, id, made, 'patrolBy')
    },
    async () => {
      const key = await savePatrolToIndexedDB({ ...patrol, documentId: id, imageBase64, syncStatus: 'pending' })
      return async () => {
        await patrolQueue.remove({ id: key })
        if (end) await loadRecentPatrols() // stands there as one that waits
      }
    },
    syncOfflinePatrols,
    PHOTO_TIMEOUT, // nobody stands in line, and an alert wants its photo
  )
  if (!online) showToast(`📴 Đã lưu offline - sẽ đồng bộ ${whenSent()}`, 'warning')
  addToRecentPatrols({ ...patrol, id, imageBase64, syncStatus: end === 'stored' ? 'synced' : 'pending' })
  if (result === 'UNKNOWN' && navigator.onLine)
    sendStrangerAlert({ id, patrol }).catch((error) => console.warn('[alert]', error))
  return { id, patrol }
}

const told = new Map<string, Promise<boolean>>()

/** Once for each patrol, under its id. False while it waits for the network. */
export function sendStrangerAlert({ id, patrol }: SavedPatrol): Promise<boolean> {
  const before = told.get(id)
  if (before) return before
  const alert: StrangerAlert = { ...strangerAlert(patrol, myRecord() ?? {}), createdAt: now() }
  const later = storeEvidence(
    STRANGER_ALERTS,
    id,
    () => alert,
    'reportedBy',
    (place, made) => setDoc.later(place, made()),
  )
  const sending = whenSaved(later)
  told.set(id, sending)
  sending.catch(() => told.delete(id))
  return sending
}

export async function syncOfflinePatrols() {
  if (!offlineDB || !navigator.onLine) return
  const starts = (count: number) => showToast(`🔄 Đang đồng bộ ${count} lượt kiểm tra...`, 'info')
  const { sent } = await patrolQueue.send(
    async ({ documentId, id: _key, lostPhoto: _lost, imageBase64, syncStatus: _state, patrolTime, ...patrol }) => {
      const evidencePhotoUrl = imageBase64 ? await uploadPhoto(documentId, pictureOf(imageBase64), patrolTime) : ''
      if (!(await copyOf(documentId))) return // deleted while the photo was on its way
      const times = { patrolTime: new Date(patrolTime), createdAt: now() }
      const record: Patrol = { ...patrol, ...times, evidencePhotoUrl, syncedFromOffline: true }
      await storeEvidence(PATROLS, documentId, () => record, 'patrolBy')
    },
    { starts, only: isOwn },
  )
  if (!sent) return
  showToast(`✅ Đã đồng bộ ${sent} lượt kiểm tra`, 'success')
  await updateOfflineBadge()
  await loadRecentPatrols()
}
whenOnline(30, syncOfflinePatrols)
/** What a closed page left behind finds no change of the network. */
whenStored(() => setTimeout(syncOfflinePatrols, 6000))

publish({ savePatrolLog, sendStrangerAlert, savePatrolToIndexedDB, syncOfflinePatrols })
