// The file store: its SDK functions, and the store itself as `storage`.
import { connectStorageEmulator, getStorage } from 'firebase/storage'
import { app, whenEmbedded } from './backend'

export * from 'firebase/storage'

export const storage = getStorage(app)

whenEmbedded(({ hostname, port }) => connectStorageEmulator(storage, hostname, Number(port) || 80))
