// The file store: its SDK functions, and the store itself as `storage`.
import {
  connectStorageEmulator,
  getBlob as blobOf,
  getBytes as bytesOf,
  getDownloadURL as addressOf,
  getStorage,
  ref,
  type StorageReference,
  type UploadMetadata,
  type UploadTask,
  uploadBytesResumable as startUpload,
} from 'firebase/storage'
import { backendApp, auth, isOnPage, overHttps, whenEmbedded } from './backend'
import { watchMoving } from './download'
import { noAnswerError, whileNetworkHolds } from '#utils/network'
import { checkWhose } from './whose-page'

export * from 'firebase/storage'

export const storage = getStorage(backendApp)

whenEmbedded(({ host, hostname, port }) => {
  if (overHttps) Object.assign(storage, { host })
  else connectStorageEmulator(storage, hostname, Number(port) || 80)
})

/**
 * `sent` ends with the task, and also where the task never does: the SDK asks for the sign-in before each step, without a network
 * one that has run out is not renewed, and the SDK waits on for ever, whatever is cancelled.
 */
function watch(task: UploadTask, file: Blob) {
  let fail = (_why: unknown) => {}
  const failed = new Promise<never>((_, no) => (fail = no))
  const sent = Promise.race([task.then((snapshot) => snapshot), failed])
  auth.currentUser?.getIdToken().catch(fail)
  // Browsers no longer read a file that was saved or moved since it was chosen; the SDK would try for ever.
  file
    .slice(0, 1)
    .arrayBuffer()
    .catch((error) => {
      fail(error)
      task.cancel()
    })
  const { moves, end } = watchMoving({
    dead() {
      task.cancel()
      setTimeout(() => fail(noAnswerError())) // behind what the SDK itself says
    },
    anew() {
      task.pause() // what has arrived is not sent again
      task.resume()
    },
    // The device takes a whole photo into its buffers at once. On a slow network nothing moves then until it is through, and
    // begun anew each time it would never arrive: it gets as long as 1 kB/s takes.
    until: Date.now() + 25_000 + file.size,
  })
  task.on('state_changed', moves)
  sent.then(end, end)
  return { task, sent }
}

/**
 * Who waits for the file waits for `sent`, not for the task. A photo that was sent in a colleague's name would be his for good,
 * and the record that needs it could not be stored.
 */
export function uploadBytesResumable(place: StorageReference, file: Blob, about?: UploadMetadata) {
  checkWhose()
  return watch(startUpload(place, file, about), file)
}
export async function uploadBytes(place: StorageReference, file: BlobPart, about?: UploadMetadata) {
  await uploadBytesResumable(place, file instanceof Blob ? file : new Blob([file]), about).sent
}

/** A large file may take long; a dead network ends the wait. */
const whileAlive = <Result>(asked: Promise<Result>) => whileNetworkHolds(asked, (isDead) => isDead)
export const getBytes = (place: StorageReference) => whileAlive(bytesOf(place))
export const getBlob = (place: StorageReference) => whileAlive(blobOf(place))

/**
 * For records that other people open. On the server of the page it goes without the server's name: each device may reach
 * that by another.
 */
export async function getDownloadURL(place: StorageReference): Promise<string> {
  const address = await whileNetworkHolds(addressOf(place))
  const { hostname, pathname, search } = new URL(address)
  return isOnPage && hostname === location.hostname ? pathname + search : address
}

/** A file by its path, or by the address that `getDownloadURL` gave. */
export function fileAt(pathOrAddress: string): StorageReference {
  const name = /^\/v0\/b\/[^/]+\/o\/([^?]+)/.exec(pathOrAddress)?.[1]
  return ref(storage, name ? decodeURIComponent(name) : pathOrAddress)
}
