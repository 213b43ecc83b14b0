// The application and its sign-in. Documents, files, live values and functions open in files of their own
// (`utils/db`, `utils/server/files`, `utils/server/live`, `utils/server/functions`), so that a page loads only what it uses.
import { initializeApp, type FirebaseOptions } from 'firebase/app'
import {
  type AuthError,
  browserLocalPersistence,
  connectAuthEmulator,
  indexedDBLocalPersistence,
  initializeAuth,
  type User,
} from 'firebase/auth'
import { doubtNetwork, networkIsAway } from '#utils/network'

/** The hosted back end's web configuration as JSON, set at build time; without it the back end that serves the page. */
const hosted = import.meta.env?.VITE_BACKEND as string | undefined

/** False in tests and on the server, which runs the same rules. */
export const isOnPage = /^https?:$/.test(globalThis.location?.protocol ?? '')

/**
 * The page and its embedded back end stand behind HTTPS. The SDK's door for embedded back ends knows only HTTP there, so
 * documents, files and live values take the page's address as that of a hosted service.
 */
export const overHttps = isOnPage && !hosted && location.protocol === 'https:'

const embedded: FirebaseOptions = {
  apiKey: 'embedded',
  projectId: 'suite',
  storageBucket: 'suite',
  databaseURL: `${overHttps ? location.origin : 'http://localhost'}?ns=suite`,
}

export const backendApp = initializeApp(hosted ? (JSON.parse(hosted) as FirebaseOptions) : embedded)

export const auth = initializeAuth(backendApp, { persistence: [indexedDBLocalPersistence, browserLocalPersistence] })

/** A network that does not answer is as good as none: then the person stays as he is stored, ms. */
const TIMEOUT_MS = 2500

/**
 * At its start the SDK asks the server about the person whom it knows, and says nobody's name until it has an answer or
 * half a minute is over. The page does not wait for it: the server looks at the account with every question anyway. Only
 * what it says of an account that is closed, or named otherwise, is taken up behind that. A sign-in that has run out is
 * renewed first, but not for long.
 */
function knowAtOnce() {
  const { fetch } = globalThis
  const limit = new AbortController()
  let asked: Promise<Response | undefined> | undefined
  /** Others may have wrapped this one by then, and go on calling it. */
  let isStarting = true
  const brief: typeof fetch = (target, options) => {
    if (!isStarting) return fetch(target, options)
    const isLook = /\/accounts:lookup\?/.test(String(target))
    const answer = fetch(target, /\/v1\/token\?/.test(String(target)) ? { ...options, signal: limit.signal } : options)
    if (!isLook) return answer
    asked = answer.catch(() => undefined)
    return Promise.reject(new TypeError('Nobody waits for it.')) // as without a network: the person stays as he is stored
  }
  globalThis.fetch = brief
  const giveUp = () => limit.abort()
  setTimeout(giveUp, TIMEOUT_MS)
  // Where nothing else comes through either, all that follows begins from what the device knows.
  const late = setTimeout(() => void doubtNetwork(1500).then(() => networkIsAway() && giveUp()), 500)
  void auth
    .authStateReady()
    .then(async () => {
      isStarting = false
      if (globalThis.fetch === brief) globalThis.fetch = fetch
      const known = auth.currentUser
      const answer = await asked
      if (answer || !asked) clearTimeout(late)
      if (auth.currentUser !== known) return // signed in anew meanwhile
      if (answer?.status === 400 && !(await isRenewed(known, await answer.json()))) await auth.signOut() // nobody's any more
      if (answer?.ok && !isAsStored(await answer.json())) await known?.reload()
    })
    .catch((error: unknown) => console.warn('[account]', error))
}
/** A device whose clock went back takes a sign-in for valid that has run out an hour after it was given. */
const isRenewed = async (known: User | null, { error }: { error?: { message?: string } }) =>
  error?.message === 'TOKEN_EXPIRED' &&
  !!(await known?.getIdToken(true).catch(({ code }: AuthError) => code === 'auth/network-request-failed'))
const isAsStored = ({ users: [now] = [] }: { users?: { displayName?: string; photoUrl?: string }[] }) =>
  (now?.displayName ?? '') === (auth.currentUser?.displayName ?? '') &&
  (now?.photoUrl ?? '') === (auth.currentUser?.photoURL ?? '')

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

if (isOnPage) knowAtOnce()
if (isOnPage && !hosted) connect(location.origin)
