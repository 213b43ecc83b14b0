// What an account has read on this device goes after its sign-out, but never what it wrote and the server has not got yet.
import { deleteDB } from 'idb'
import { deviceText, keepOnDevice } from './device-store'
import { LEFT_DOCUMENTS } from './sign-out'
import { cacheOf, heldWrites } from './unsent'

/** For the portal: the page that signs out still has them open. */
export async function forgetLeftDocuments() {
  const uid = deviceText(LEFT_DOCUMENTS)
  if (!uid) return
  if ((await heldWrites(uid)) === 0) await deleteDB(cacheOf(uid))
  keepOnDevice(LEFT_DOCUMENTS, undefined)
}
