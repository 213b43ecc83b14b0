// The file store: its SDK functions, and the store itself as `storage`.
import {
  connectStorageEmulator,
  getDownloadURL as addressOf,
  getStorage,
  ref,
  type StorageReference,
} from 'firebase/storage'
import { app, onPage, overHttps, whenEmbedded } from './backend'

export * from 'firebase/storage'

export const storage = getStorage(app)

whenEmbedded(({ host, hostname, port }) => {
  if (overHttps) Object.assign(storage, { host })
  else connectStorageEmulator(storage, hostname, Number(port) || 80)
})

/**
 * For records that other people open. On the server of the page it goes without the server's name: each device may reach
 * that by another.
 */
export async function getDownloadURL(place: StorageReference): Promise<string> {
  const address = await addressOf(place)
  const { hostname, pathname, search } = new URL(address)
  return onPage && hostname === location.hostname ? pathname + search : address
}

/** A file by its path, or by the address that `getDownloadURL` gave. */
export function fileAt(pathOrAddress: string): StorageReference {
  const name = /^\/v0\/b\/[^/]+\/o\/([^?]+)/.exec(pathOrAddress)?.[1]
  return ref(storage, name ? decodeURIComponent(name) : pathOrAddress)
}
