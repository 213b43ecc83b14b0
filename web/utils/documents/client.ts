// The client of the documents: what it keeps on this device and for which account, its tabs, and the network.
import { onAuthStateChanged, type User } from 'firebase/auth'
import * as sdk from 'firebase/firestore'
import { backendApp, auth, isOnPage, overHttps, whenEmbedded } from '#utils/server/backend'
import { mayCacheDocuments } from '#utils/device-store'
import '#utils/server/foreign-answers'
import { whenOthersRest } from '#utils/page/idle'
import { networkIsAway, networkIsSilent } from '#utils/network'
import { changed, onChanged } from '#utils/news'

/** The SDK's cache rests on both, and without one of them no document would come. */
const cache = isOnPage && 'indexedDB' in globalThis && mayCacheDocuments()

/** Tests share a process: what one of them read must not turn up in the next. */
const memory = () => sdk.memoryLocalCache(isOnPage ? {} : { garbageCollector: sdk.memoryEagerGarbageCollector() })

export const db = sdk.initializeFirestore(backendApp, {
  ...(overHttps && { host: location.host, ssl: true }),
  // The tabs of one browser share a cache, and what was written offline is kept until it has arrived.
  localCache: cache ? sdk.persistentLocalCache({ tabManager: sdk.persistentMultipleTabManager() }) : memory(),
  ignoreUndefinedProperties: true,
})

declare module '#utils/news' {
  interface News {
    /** The documents' client has come: some pages begin without it. */
    documentsCame: void
  }
}
changed('documentsCame')

whenEmbedded(({ hostname, port }) => overHttps || sdk.connectFirestoreEmulator(db, hostname, Number(port) || 80))

interface Started {
  _firestoreClient?: { _offlineComponents?: object; _uninitializedComponentsProvider?: { _offline: object } }
}
/**
 * What cannot be sent is lost with the page: the browser opens no database here (storage refused, profile damaged, disk full at
 * the start). The client goes over to its memory by itself then, and tells nobody but its log.
 */
export function keepsNothing(): boolean {
  if (!cache) return isOnPage
  // No public member says it: where a new version no longer has these, the device counts as one that keeps.
  const { _offlineComponents: used, _uninitializedComponentsProvider: wanted } = (db as Started)._firestoreClient ?? {}
  return !!used && !!wanted && used !== wanted._offline
}

/**
 * Several people may share a device: each account has a cache of its own, with what it wrote offline. The SDK names
 * the cache when documents are first used, so another account in the same page takes a reload.
 */
function takeCacheOf(account: User | null) {
  if (account) Object.assign(db, { _persistenceKey: account.uid })
}

/** Then the device's store is opened, whoever still waits for the page, ms: what is saved may have to wait there. */
const TIMEOUT_MS = 3000
/**
 * What was left from an earlier visit is sent only once documents are used. To open their store takes a phone as long as to draw
 * the page's first rows, which come first where there is a network.
 */
async function useSoon() {
  if (!networkIsAway()) await Promise.race([whenOthersRest(), new Promise((done) => setTimeout(done, TIMEOUT_MS))])
  await sdk.waitForPendingWrites(db).catch(() => {})
}

/** Under such a key each tab keeps the lists that it follows. */
const TAB = 'firestore_clients_'
/** First the tab that starts has the device for itself, ms. */
const START_MS = 2000
/**
 * One tab asks the server for the lists of all. When it starts, it takes for closed whoever gave no sign of life lately (the device
 * slept, the browser halted that tab) or gave one ahead of the clock, which was set back; their lists would stay as they are. So
 * the others name theirs again: the client does it whenever a listener begins or ends.
 */
function answerNewTabs() {
  let soon: ReturnType<typeof setTimeout> | undefined
  addEventListener('storage', ({ key, oldValue, newValue }) => {
    if (!key?.startsWith(TAB) || oldValue || !newValue) return
    soon ??= setTimeout(() => {
      soon = undefined
      if (auth.currentUser) sdk.onSnapshot(sdk.doc(db, '_health/check'), { error() {} })()
    }, START_MS)
  })
}

if (cache) {
  answerNewTabs()
  takeCacheOf(auth.currentUser)
  onAuthStateChanged(auth, (account) => {
    takeCacheOf(account)
    if (account) void useSoon()
  })
}

let isOff = false
export function disableNetwork(of: sdk.Firestore) {
  isOff = true
  return sdk.disableNetwork(of)
}
/** The SDK takes an open connection that is enabled once more for a closed one, and its next answer ends the whole client. */
export async function enableNetwork(of: sdk.Firestore) {
  if (!isOff) return
  isOff = false
  await sdk.enableNetwork(of)
}

/** On a network where nothing passes the SDK would wait ten seconds before it answers from the device. */
async function followNetwork() {
  await auth.authStateReady()
  if (!auth.currentUser) return
  takeCacheOf(auth.currentUser)
  await (networkIsSilent() ? disableNetwork(db) : enableNetwork(db))
}
onChanged('network', followNetwork)
if (isOnPage && networkIsSilent()) void followNetwork()
