// Signing out: what a device forgets of the person, and what it keeps.
import { PUSH_TOKEN } from '#records/push'
import { auth } from '#utils/server/backend'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { forgetIdentity } from './identity'
import { modules } from '#utils/modules'
import type {} from '#utils/page/native'
import { leaveForGood } from './signed-in'
import { whenSaved } from '#utils/documents/when-saved'

/** On the device: whose account was disabled here while it was in use. The portal tells them why they stand there. */
export const CLOSED_ACCOUNT = 'closedAccount'

/** On the device: the portal's menu of the last visit. */
export const PORTAL_MENU = 'portalMenu'

/** On the device: the accounts whose documents the portal takes away (`utils/offline/left-documents`). */
export const LEFT_DOCUMENTS = 'leftDocuments'

export function leaveDocuments(uid: string) {
  const left = new Set(deviceText(LEFT_DOCUMENTS)?.split(' ')).add(uid)
  keepOnDevice(LEFT_DOCUMENTS, [...left].join(' '))
}

async function tryTo(work: () => unknown) {
  try {
    await work()
  } catch (error) {
    console.warn('[sign-out]', error)
  }
}

/** Also on pages that never asked for push messages. */
const forgetPush = async (uid: string) => (await import('./push')).FCMHandler.removeToken(uid)

/**
 * The one way out, for all pages. Signs this device out and takes along what belongs to the person: a running position
 * track, push messages, the identity keys, the copies of catalogs and lists. The garden map, the sites and the reception
 * places stay: drivers find their way with them without an account. Throws when the sign-out itself fails; then the device
 * stays as it was.
 */
export async function signOutHere() {
  const uid = auth.currentUser?.uid
  await tryTo(() => modules.NativeGpsStorage?.stopTracking({ reason: 'Đăng xuất khỏi app' }))
  // While the account may still write.
  if (uid && deviceText(PUSH_TOKEN)) await tryTo(() => whenSaved(forgetPush(uid), 3000))
  const copies = await import('#utils/lists/catalog-store').catch(() => undefined) // at hand: the sign-in opens while they go
  leaveForGood()
  await auth.signOut()
  if (uid) leaveDocuments(uid)
  forgetIdentity()
  keepOnDevice(PORTAL_MENU, undefined)
  await tryTo(() => copies?.forgetCopies())
}
