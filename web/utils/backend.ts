// The application and its sign-in. Documents, files, live values and functions open in files of their own
// (`utils/db`, `utils/files`, `utils/live`, `utils/functions`), so that a page loads only what it uses.
import { initializeApp, type FirebaseOptions } from 'firebase/app'
import { browserLocalPersistence, connectAuthEmulator, indexedDBLocalPersistence, initializeAuth } from 'firebase/auth'
import { doubtLine, lineIsAway } from './line'

/** The hosted back end's web configuration as JSON, set at build time; without it the back end that serves the page. */
const hosted = import.meta.env?.VITE_BACKEND as string | undefined

/** False in tests and on the server, which runs the same rules. */
export const onPage = /^https?:$/.test(globalThis.location?.protocol ?? '')

/**
 * The page and its embedded back end stand behind HTTPS. The SDK's door for embedded back ends knows only HTTP there, so
 * documents, files and live values take the page's address as that of a hosted service.
 */
export const overHttps = onPage && !hosted && location.protocol === 'https:'

const embedded: FirebaseOptions = {
  apiKey: 'embedded',
  projectId: 'suite',
  storageBucket: 'suite',
  databaseURL: `${overHttps ? location.origin : 'http://localhost'}?ns=suite`,
}

export const app = initializeApp(hosted ? (JSON.parse(hosted) as FirebaseOptions) : embedded)

export const auth = initializeAuth(app, { persistence: [indexedDBLocalPersistence, browserLocalPersistence] })

/** At its start the SDK asks the server about the person whom it knows, and says nobody's name until it has an answer or
 * half a minute is over. A network that does not answer is as good as none: then the person stays as he is stored. */
const PATIENCE = 2500

function askBriefly() {
  const { fetch } = globalThis
  const limit = new AbortController()
  const brief: typeof fetch = (target, options) =>
    /\/accounts:lookup\?|\/v1\/token\?/.test(String(target))
      ? fetch(target, { ...options, signal: limit.signal })
      : fetch(target, options)
  globalThis.fetch = brief
  const giveUp = () => limit.abort()
  setTimeout(giveUp, PATIENCE)
  // Where nothing else comes through either, all that follows begins from what the device knows.
  const late = setTimeout(() => void doubtLine(1500).then(() => lineIsAway() && giveUp()), 500)
  void auth.authStateReady().then(() => {
    clearTimeout(late)
    if (globalThis.fetch === brief) globalThis.fetch = fetch
  })
}

let address: URL | undefined
const waiting: ((address: URL) => void)[] = []

/** Each service names here how it connects to an embedded back end: at once, or as soon as one is known. */
export function whenEmbedded(connectService: (address: URL) => void) {
  if (address) connectService(address)
  else waiting.push(connectService)
}

/** Takes the embedded back end at this address for everything. Pages do it by themselves, tests once per process. */
export function connect(url: string) {
  if (address?.href === new URL(url).href) return
  if (address) throw new Error(`Already connected to ${address.href}`)
  address = new URL(url)
  for (const connectService of waiting.splice(0)) connectService(address)
}

whenEmbedded(({ origin }) => connectAuthEmulator(auth, origin, { disableWarnings: true }))

if (onPage) askBriefly()
if (onPage && !hosted) connect(location.origin)
