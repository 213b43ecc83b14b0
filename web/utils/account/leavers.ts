// An account that is disabled while its owner is at work: every open page goes back to the portal.
import { isEmployed, type Personnel, PERSONNEL } from '#records/personnel'
import { auth } from '#utils/server/backend'
import { db, doc, onSnapshot } from '#utils/db'
import { keepOnDevice } from '#utils/device-store'
import { CLOSED_ACCOUNT, signOutHere } from './sign-out'

let stopWatching = () => {}

/** People without a record are partners, or new: pages tell them what they may open. */
export function watchLeaving(uid: string, leave: () => unknown = toPortal) {
  stopWatching()
  stopWatching = onSnapshot(
    doc(db, PERSONNEL, uid),
    (snapshot) => {
      const person = snapshot.data() as Personnel | undefined
      // The device's copy may be older than a new beginning.
      if (!person || snapshot.metadata.fromCache || isEmployed(person)) return
      stopWatching()
      void leave()
    },
    (error) => console.warn('[leavers]', error.message),
  )
}

async function toPortal() {
  // A page goes as soon as it is signed out, and can tell nothing any more.
  keepOnDevice(CLOSED_ACCOUNT, auth.currentUser?.email?.split('@')[0])
  try {
    await signOutHere()
  } catch (error) {
    console.warn('[leavers]', error)
  }
  location.href = '/'
}
