// What an account has read on this device goes after its sign-out, but never what it wrote and the server has not got yet.
import { deleteDB } from 'idb'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { LEFT_DOCUMENTS } from '#utils/account/sign-out'
import { cacheOf, heldWrites } from './unsent'
import { openPagesOf } from '#utils/server/whose-page'

/** A page with typed text may still wait for its person: without its documents it could store nothing any more. */
const isOpen = async (uid: string) =>
  (await globalThis.navigator?.locks?.request(openPagesOf(uid), { ifAvailable: true }, (lock) => !lock)) ?? false

/** For the portal: the page that signs out still has them open. */
export async function forgetLeftDocuments() {
  const left = deviceText(LEFT_DOCUMENTS)?.split(' ') ?? []
  const stay: string[] = []
  for (const uid of left)
    if (await isOpen(uid)) stay.push(uid)
    else if ((await heldWrites(uid)) === 0) await deleteDB(cacheOf(uid))
  keepOnDevice(LEFT_DOCUMENTS, stay.join(' ') || undefined)
}
