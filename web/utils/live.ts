// The real-time tree: its SDK functions, and the tree itself as `live`.
import { connectDatabaseEmulator, forceWebSockets, getDatabase, onValue, ref } from 'firebase/database'
import { app, auth, overHttps, whenEmbedded } from './backend'
import { compareClocks } from './server-clock'

export * from 'firebase/database'

// After a lost signal the SDK would try another way first, which the back end does not have, and never come back.
forceWebSockets()
export const live = getDatabase(app)

let base = app.options.databaseURL ?? ''
let space = ''

whenEmbedded(({ hostname, port, origin }) => {
  space = new URL(base).search.replace('?', '&')
  base = origin
  if (!overHttps) connectDatabaseEmulator(live, hostname, Number(port) || 80)
})

let compares = false
/** `rightNow` of `server-clock` is right from the first connection on. */
export function followServerClock() {
  if (compares) return
  compares = true
  onValue(ref(live, '.info/serverTimeOffset'), (offset) => compareClocks(Number(offset.val()) || 0))
}

/** Writes a value by one plain request, for pages that need no open connection. */
export async function putLive(path: string, value: unknown) {
  const token = (await auth.currentUser?.getIdToken()) ?? ''
  const address = `${base}/${path.split('/').map(encodeURIComponent).join('/')}.json?print=silent${space}&auth=${token}`
  const response = await fetch(address, { method: 'PUT', body: JSON.stringify(value) })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
}
