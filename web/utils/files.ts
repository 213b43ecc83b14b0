// The file store: its SDK functions, and the store itself as `storage`.
import {
  connectStorageEmulator,
  getDownloadURL as addressOf,
  getStorage,
  ref,
  type StorageReference,
  type UploadMetadata,
  type UploadTask,
  uploadBytesResumable as startUpload,
} from 'firebase/storage'
import { app, onPage, overHttps, whenEmbedded } from './backend'
import { doubtLine, whileLine } from './line'

export * from 'firebase/storage'

export const storage = getStorage(app)

whenEmbedded(({ host, hostname, port }) => {
  if (overHttps) Object.assign(storage, { host })
  else connectStorageEmulator(storage, hostname, Number(port) || 80)
})

/** An upload that stands still this long on a dead line has failed: the SDK would wait for ten minutes. */
const STANDSTILL = 25_000
/** A line that answers a small question so soon is not busy with the upload, ms. */
const AT_ONCE = 1000

function watch(task: UploadTask, size: number) {
  // The device takes a whole photo into its buffers at once. On a slow line nothing moves then until it is through, and begun
  // anew each time it would never arrive: it gets as long as 1 kB/s takes.
  const until = Date.now() + STANDSTILL + size
  let patience = STANDSTILL
  let timer: ReturnType<typeof setTimeout> | undefined
  let moved = 0
  let isOver = false
  function wait() {
    clearTimeout(timer)
    if (!isOver) timer = setTimeout(stands, patience)
  }
  async function stands() {
    const before = moved
    if (Date.now() > until || !(await doubtLine(STANDSTILL))) return void task.cancel()
    const since = Date.now()
    await doubtLine()
    if (moved === before && !isOver && Date.now() - since < AT_ONCE) {
      // Its connection is gone without a word, as behind a router with a new address. What has arrived is not sent again.
      patience *= 2
      task.pause()
      task.resume()
    }
    wait()
  }
  task.on('state_changed', () => {
    moved++
    wait()
  })
  const end = () => {
    isOver = true
    clearTimeout(timer)
  }
  task.then(end, end)
}

export function uploadBytesResumable(place: StorageReference, file: Blob, about?: UploadMetadata): UploadTask {
  const task = startUpload(place, file, about)
  watch(task, file.size)
  return task
}
export async function uploadBytes(place: StorageReference, file: BlobPart, about?: UploadMetadata) {
  await uploadBytesResumable(place, file instanceof Blob ? file : new Blob([file]), about)
}

/**
 * For records that other people open. On the server of the page it goes without the server's name: each device may reach
 * that by another.
 */
export async function getDownloadURL(place: StorageReference): Promise<string> {
  const address = await whileLine(addressOf(place))
  const { hostname, pathname, search } = new URL(address)
  return onPage && hostname === location.hostname ? pathname + search : address
}

/** A file by its path, or by the address that `getDownloadURL` gave. */
export function fileAt(pathOrAddress: string): StorageReference {
  const name = /^\/v0\/b\/[^/]+\/o\/([^?]+)/.exec(pathOrAddress)?.[1]
  return ref(storage, name ? decodeURIComponent(name) : pathOrAddress)
}
