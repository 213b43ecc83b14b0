// Records a check-in, whichever way it was made. Without a network it waits on the device, with its own time and place.
import { showToast } from '#components/toast'
import { here, isManager, myRecord } from '#diemdanh/page'
import { keepCheckin, syncOfflineQueue, updateOfflineBadge } from '#diemdanh/offline/queue'
import { findNearestLot } from '#diemdanh/place/lots'
import type { Checkin, CheckinMethod } from '#records/checkins'
import { newCode } from '#utils/codes'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'
import { checkinRecord, type Person } from './core/record'
import { sendCheckin, sendOrKeep } from './evidence'

export type { Person }

/** Who was chosen in the form for a check-in by hand, and why. */
export const byHand = { person: undefined as Person | undefined, reason: '' }

/** A photo of earlier has its own time and place; one that has waited on the device also the id that it bears since then. */
export interface Taken {
  at: Date
  place: Checkin['location'] | null
  documentId?: string
  by?: { uid: string; name: string }
}

/** Of a photo that is taken now. */
export const momentAndPlace = () => ({
  at: new Date(rightNow()),
  place: here.position && { ...here.position },
})

/** Answers "stored", "waits" for a reviewer, or "kept" on the device. Without a person it is for the one chosen by hand. */
export async function saveCheckin(
  person: Person | undefined,
  method: CheckinMethod,
  photo?: Blob,
  confidence?: number,
  taken?: Taken,
): Promise<'stored' | 'waits' | 'kept'> {
  const who = person ?? byHand.person
  if (!who) throw new Error('Chưa chọn người để điểm danh')
  const {
    at,
    place,
    by = { uid: me.id, name: myRecord()?.name ?? '' },
    documentId = newCode(),
  }: Taken = taken ?? momentAndPlace()
  const lot = place ? findNearestLot(place.latitude, place.longitude) : null
  const how = { method, confidence, reason: byHand.reason, manager: isManager() }
  const record = checkinRecord({ person: who, ...how, at, place, lot, by })
  const { isUnsure, lookalike } = who
  if (isUnsure) {
    const why = lookalike ? ` hay ${lookalike.name}? Hai khuôn mặt rất giống nhau` : '? Khuôn mặt chưa đủ giống'
    showToast(`${who.name}${why}: chờ người duyệt.`, 'warning')
  }
  if (taken?.documentId) {
    return (await sendCheckin(documentId, record, photo, at)) === 'waits' || isUnsure ? 'waits' : 'stored'
  }
  let sent: 'counts' | 'waits' | undefined
  const end = await sendOrKeep(
    async () => {
      sent = await sendCheckin(documentId, record, photo, at, true)
    },
    () => keepCheckin(photo, { documentId, record, at }),
    syncOfflineQueue,
  )
  if (end === 'kept') await updateOfflineBadge()
  return isUnsure || (end === 'stored' && sent === 'waits') ? 'waits' : end
}

publish({ saveCheckin })
