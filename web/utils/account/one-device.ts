// Where an account may be signed in on one device only, the former device goes back to the portal.
import { SESSIONS, type Session } from '#records/sessions'
import { db, doc, onSnapshot } from '#utils/db'
import { deviceText } from '#utils/device-store'
import { forgetIdentity } from './identity'
import { settings } from '#utils/settings'
import { signOutHere } from './sign-out'

let stopWatching = () => {}

/** Sends this device to the portal when another one takes the account over. Devices without a token stay. */
export function watchOtherDevices(
  uid: string,
  { enabled = settings.oneDeviceSignIn as boolean, leave = toPortal as () => unknown } = {},
) {
  stopWatching()
  if (!enabled || !deviceText('sessionToken')) return
  stopWatching = onSnapshot(
    doc(db, SESSIONS, uid),
    (snapshot) => {
      const { sessionToken } = (snapshot.data() ?? {}) as Session
      // Another tab may have signed in anew on this device: its token counts.
      if (!sessionToken || sessionToken === deviceText('sessionToken')) return
      stopWatching()
      forgetIdentity()
      void leave()
    },
    (error) => console.warn('[identity]', error),
  )
}

async function toPortal() {
  // Signed in, but without a token, the device would be let back in by the portal.
  try {
    await signOutHere()
  } catch (error) {
    console.warn('[identity]', error)
  }
  alert('Tài khoản đã đăng nhập từ thiết bị khác')
  location.href = 'index.html'
}
