// Whether the server answers. A phone among the trees shows bars where nothing passes, and the browser then waits for
// minutes. Who waited in vain says `doubtNetwork()`: a small question decides, and is asked again until it has an answer.
import { deviceText, keepOnDevice } from './device-store'
import { isServerAway } from './server/gateway'
import { changed, onChanged } from './news'

declare module './news' {
  interface News {
    /** The server answers again, or no longer. */
    network: { there: boolean }
    /**
     * A copy was put back on the server since this device last asked: what the page has read may no longer hold, and what was
     * entered between these two moments is gone.
     */
    restored: { lost: Date[] }
    /** The server has other pages than this one by now. */
    outdated: void
  }
}

/** False in tests and on the server, which have no network. */
const hasNetwork = /^https?:$/.test(globalThis.location?.protocol ?? '')

let silent = false
/** Asked in vain: nothing needs to try until the server answers again. */
export const networkIsSilent = () => silent
/** The same, or the browser knows of no network. */
export const networkIsAway = () => silent || globalThis.navigator?.onLine === false

/**
 * Behind "sẽ gửi": when what waits on the device will go. Where the browser has a network, it may be dead, the server
 * away, or its disk full.
 */
export const whenSent = () => (globalThis.navigator?.onLine === false ? 'khi có mạng' : 'khi máy chủ nhận được')

function tell(now: boolean) {
  if (silent === now) return
  silent = now
  changed('network', { there: !now })
  // Whoever waits for the network waits for the server.
  if (!now) dispatchEvent(new Event('online'))
}

/** When the database client, too, has heard that the network is back, and when what was still under way has failed, ms. */
const HEARD = [1000, 6000, 20_000]
/** For what could not be read meanwhile: `again` looks each time whether that is still so. */
export const whenNetworkReturns = (again: () => unknown) =>
  globalThis.addEventListener?.('online', () => HEARD.forEach((ms) => setTimeout(again, ms)))

const READ_AGAIN_MS = 30_000
const missed = new Set<() => unknown>()
function readMissed() {
  const all = [...missed]
  missed.clear()
  for (const read of all) read()
}
whenNetworkReturns(readMissed)
/**
 * What a page reads once and could not: `read` runs again when the network returns, and now and then on one that is only slow. If
 * it fails then, too, it says so anew. False where the person may not read it: no later answer is another one.
 */
export function readLater(read: () => unknown, failure?: unknown): boolean {
  if ((failure as { code?: string } | undefined)?.code === 'permission-denied') return false
  if (hasNetwork && !missed.size) setTimeout(() => networkIsAway() || readMissed(), READ_AGAIN_MS)
  missed.add(read)
  return true
}

/** The device answered in the server's place, or could not: what is shown may be old, or missing. */
export const answerSource = { fromDevice: false }

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))

/** The id of the server's data. Whose page was closed when a copy was put back hears of it at the next opening. */
const KNOWN = 'serverData'
let data = ''
/** The page's own build; who moves to a new one by himself takes it out. */
export const pageBuild = { stamp: globalThis.document?.querySelector<HTMLMetaElement>('meta[name=app-build]')?.content }

/** Any answer of the server counts, also that there is no such file. */
async function ask(ms: number) {
  const limit = new AbortController()
  setTimeout(() => limit.abort(), ms)
  const response = await fetch('/version.json', { cache: 'no-store', signal: limit.signal })
  if (isServerAway(response)) throw noAnswerError()
  const known = data || deviceText(KNOWN) || ''
  const now = response.headers.get('x-data') ?? known // the page on which a hotel's network asks for a sign-in has none
  if (known && now !== known) {
    const lost = response.headers.get('x-lost')?.split(' ') ?? []
    changed('restored', { lost: lost.flatMap((time) => (time ? new Date(time) : [])) })
  }
  if (now !== data) keepOnDevice(KNOWN, (data = now))
  const { build } = (await response.json().catch(() => ({}))) as { build?: string }
  if (build && pageBuild.stamp && build !== pageBuild.stamp) changed('outdated')
}

/** Does the server answer, but store nothing, as with a full disk? It says so with its pages. */
export const serverStoresNothing = () =>
  hasNetwork
    ? fetch('/version.json', { cache: 'no-store' }).then(
        ({ headers }) => headers.get('x-storage') === 'closed',
        () => false,
      )
    : Promise.resolve(false)

/** Longer than the slowest network needs for a few bytes, ms. */
const TIMEOUT_MS = 25_000
/** The way that a question took may be gone since: another one follows, while the first still waits. ms */
const RETRY_MS = 12_500
let asking: Promise<void> | undefined
/** How long the last answer took, ms: who knows a network as slow waits longer before it counts as dead. */
let pace = 0

async function untilAnswered() {
  let missed = false
  let asked: Promise<void>[] = []
  for (let answered = false; !answered;) {
    const since = Date.now()
    const one = ask(TIMEOUT_MS).then(() => void (pace = Date.now() - since))
    one.catch(() => (missed = true))
    asked = [...asked, one].slice(-TIMEOUT_MS / RETRY_MS)
    const heard = Promise.any(asked).then(
      () => true,
      () => pause(1000).then(() => false),
    )
    answered = await Promise.race([heard, pause(RETRY_MS).then(() => false)])
  }
  asking = undefined
  // It was away for a moment, in which something failed.
  if (missed && !silent) dispatchEvent(new Event('online'))
  tell(false)
}

/**
 * True as soon as the server has answered, false after `ms` without an answer, or where nobody can ask. Who only waits for a list
 * gives it long: once the network counts as dead, nothing more is asked for on it, and it may just be slow.
 */
export function doubtNetwork(ms = 4000): Promise<boolean> {
  if (!hasNetwork || silent) return Promise.resolve(false)
  const answer = (asking ??= untilAnswered())
  const late = pause(Math.max(ms, Math.min(2 * pace, TIMEOUT_MS))).then(() => {
    if (asking === answer) tell(true)
    return !silent
  })
  return Promise.race([answer.then(() => true), late])
}

/** When somebody asks whether the network is dead, and when nobody waits any longer, ms. */
const [DOUBT, NO_LONGER] = [6000, 60_000]
export const noAnswerError = () => Object.assign(new Error('Máy chủ không trả lời'), { code: 'unavailable' })
/**
 * On a dead network a request hangs for minutes, and would hold up whoever waits for it. What is stored again, because it was
 * given up here and arrived all the same, must change nothing. `mayEnd` may want a network that is known as dead.
 */
export function whileNetworkHolds<Result>(
  asked: Promise<Result>,
  mayEnd = (_isDead: boolean) => true,
): Promise<Result> {
  return new Promise<Result>((done, fail) => {
    const away = (isDead = silent) => mayEnd(isDead) && fail(noAnswerError())
    const unheard = onChanged('network', ({ there }) => there || away(true))
    const timers = [setTimeout(() => void doubtNetwork(), DOUBT), setTimeout(() => away(), NO_LONGER)]
    const end = () => {
      unheard()
      timers.forEach(clearTimeout)
    }
    asked.finally(end).then(done, fail)
    if (silent) away()
  })
}
