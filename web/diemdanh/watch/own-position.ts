// The position of whoever has this page open, for those who watch: only with a valid agreement, and not beside the
// sharing of a guard, which records by itself.
import { guards } from '#diemdanh/core/roles'
import { trangThaiViTri } from '#diemdanh/guard/commitment'
import { sharing } from '#diemdanh/network'
import { myRecord, type Place } from '#diemdanh/page'
import { metresApart } from '#diemdanh/place/core/lots'
import { GUARD_POINTS, OWN_POINTS } from '#records/guards'
import { today } from '#utils/dates'
import { collection, db, doc, serverTimestamp, writeBatch } from '#utils/db'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { OWN_PACE } from './constants'
import { ownPlace } from './state'

let last: { place: Place; at: number } | undefined
let busy = false
/** Who has not agreed is asked about again only now and then: positions come every second. */
let refused = { uid: '', at: 0 }

/** At every position of the device; a failed record is tried again with the next one. */
export async function updateMyGpsLocation(place = ownPlace()) {
  const user = myRecord()
  if (!place || !user?.uid || busy || sharing.share || sharing.nativeGuardMode) return
  if (last && (Date.now() - last.at < OWN_PACE.ms || metresApart(last.place, place) < OWN_PACE.metres)) return
  if (refused.uid === user.uid && Date.now() - refused.at < OWN_PACE.askAgain) return
  busy = true
  try {
    if ((await trangThaiViTri(user.uid)) !== 'agree') {
      refused = { uid: user.uid, at: Date.now() }
      return
    }
    const { uid, name = '', department = '', departmentName = '', position = '', positionName = '' } = user
    const { latitude, longitude, accuracy } = place
    const point = {
      employeeId: uid,
      employeeName: name,
      departmentId: department,
      departmentName,
      positionId: position,
      positionName,
      isSecurity: guards({ positionName }),
      latitude,
      longitude,
      accuracy,
      timestamp: serverTimestamp(),
    }
    const batch = writeBatch(db)
    batch.set(doc(collection(db, GUARD_POINTS)), { ...point, device: navigator.userAgent.slice(0, 100) })
    batch.set(doc(collection(db, OWN_POINTS)), { ...point, date: today() })
    last = { place, at: Date.now() }
    await batch.commitLater()
  } catch (error) {
    console.error('[gps]', error)
    last = undefined
  } finally {
    busy = false
  }
}

onChanged('ownPosition', updateMyGpsLocation)
publish({ updateMyGpsLocation })
