// What an account has read on this device goes after its sign-out, but never what it wrote and the server has not got yet.
import { deleteDB, openDB } from 'idb'
import { app } from './backend'
import { deviceText, keepOnDevice } from './device-store'
import { LEFT_DOCUMENTS } from './sign-out'

/** For the portal: the page that signs out still has them open. */
export async function forgetLeftDocuments() {
  const uid = deviceText(LEFT_DOCUMENTS)
  if (!uid) return
  const name = `firestore/${uid}/${app.options.projectId}/main` // as the SDK names the cache of an account
  if ((await indexedDB.databases()).some((one) => one.name === name)) {
    const documents = await openDB(name)
    const unsent = documents.objectStoreNames.contains('mutations') ? await documents.count('mutations') : 1
    documents.close()
    if (!unsent) await deleteDB(name)
  }
  keepOnDevice(LEFT_DOCUMENTS, undefined)
}
