// The real-time tree: its SDK functions, and the tree itself as `liveDatabase`.
import * as sdk from 'firebase/database'
import { connectDatabaseEmulator, forceWebSockets, getDatabase, onValue, ref } from 'firebase/database'
import { backendApp, auth, overHttps, whenEmbedded } from './backend'
import { networkIsAway } from '#utils/network'
import { onChanged } from '#utils/news'
import { compareClocks } from './server-clock'

export * from 'firebase/database'

// After a lost signal the SDK would try another way first, which the back end does not have, and never come back.
forceWebSockets()
export const liveDatabase = getDatabase(backendApp)

let base = backendApp.options.databaseURL ?? ''
let space = ''

whenEmbedded(({ hostname, port, origin }) => {
  space = new URL(base).search.replace('?', '&')
  base = origin
  if (!overHttps) connectDatabaseEmulator(liveDatabase, hostname, Number(port) || 80)
})

/**
 * Behind a router that has got another address, or after a long sleep, a connection is gone without a word, and the system
 * notices after a quarter of an hour. What is under way and what is followed goes on by the new one.
 */
function connectAnew() {
  if (networkIsAway()) return
  sdk.goOffline(liveDatabase)
  sdk.goOnline(liveDatabase)
}

/** Without an answer for so long, ms. */
const SILENCE_MS = 15_000
let unanswered = 0
let silence: ReturnType<typeof setInterval> | undefined
async function heard(written: Promise<void>) {
  unanswered++
  silence ??= setInterval(connectAnew, SILENCE_MS)
  try {
    await written
  } finally {
    clearInterval(silence)
    silence = --unanswered ? setInterval(connectAnew, SILENCE_MS) : undefined
  }
}
export const set: typeof sdk.set = (...to) => heard(sdk.set(...to))
export const update: typeof sdk.update = (...to) => heard(sdk.update(...to))

/** How often a page looks at the clock, and after which gap the device must have slept, ms. */
const [LOOK, SLEEP] = [30_000, 150_000]
let compares = false
/** `rightNow` of `server-clock` is right from the first connection on. */
export function followServerClock() {
  if (compares) return
  compares = true
  onChanged('network', ({ there }) => there && connectAnew())
  let awake = Date.now()
  setInterval(() => {
    if (Date.now() - awake > SLEEP) connectAnew()
    awake = Date.now()
  }, LOOK)
  onValue(ref(liveDatabase, '.info/serverTimeOffset'), (offset) => compareClocks(Number(offset.val()) || 0))
}

/** Writes a value by one plain request, for pages that need no open connection. */
export async function putLive(path: string, value: unknown) {
  const token = (await auth.currentUser?.getIdToken()) ?? ''
  const address = `${base}/${path.split('/').map(encodeURIComponent).join('/')}.json?print=silent${space}&auth=${token}`
  const response = await fetch(address, { method: 'PUT', body: JSON.stringify(value) })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
}
