// Whether the server answers. A phone among the trees shows bars where nothing passes, and the browser then waits for
// minutes. Who waited in vain says `doubtLine()`: a small question decides, and is asked again until it has an answer.
import { changed } from './news'

declare module './news' {
  interface News {
    /** The server answers again, or no longer. */
    line: { there: boolean }
    /** A copy was put back on the server: what the page has read no longer holds. */
    restored: void
  }
}

/** False in tests and on the server, which have no line. */
const hasLine = /^https?:$/.test(globalThis.location?.protocol ?? '')

let silent = false
/** Asked in vain: nothing needs to try until the server answers again. */
export const lineIsSilent = () => silent
/** The same, or the browser knows of no network. */
export const lineIsAway = () => silent || globalThis.navigator?.onLine === false

function tell(now: boolean) {
  if (silent === now) return
  silent = now
  changed('line', { there: !now })
  // Whoever waits for the network waits for the server.
  if (!now) dispatchEvent(new Event('online'))
}

/** When the database client, too, has heard that the network is back, and when what was still under way has failed, ms. */
const HEARD = [1000, 6000, 20_000]
/** For what could not be read meanwhile: `again` looks each time whether that is still so. */
export const whenLineReturns = (again: () => unknown) =>
  globalThis.addEventListener?.('online', () => HEARD.forEach((ms) => setTimeout(again, ms)))

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))

/** The id of the server's data. */
let data = ''

/** Any answer counts, also that there is no such file. */
async function ask(ms: number) {
  const limit = new AbortController()
  setTimeout(() => limit.abort(), ms)
  const { headers } = await fetch('/version.json', { cache: 'no-store', signal: limit.signal })
  const now = headers.get('x-data') ?? data
  if (data && now !== data) changed('restored')
  data = now
}

/** Does the server answer, but store nothing, as with a full disk? It says so with its pages. */
export const storesNothing = () =>
  hasLine
    ? fetch('/version.json', { cache: 'no-store' }).then(
        ({ headers }) => headers.get('x-storage') === 'closed',
        () => false,
      )
    : Promise.resolve(false)

/** Longer than a slow line needs for a few bytes, ms. */
const LONG = 8000
let asking: Promise<void> | undefined

/** Ends as soon as it is known: when the server has answered, or after `ms` without an answer. */
export function doubtLine(ms = 4000): Promise<void> {
  if (!hasLine || silent) return Promise.resolve()
  return (asking ??= new Promise((known) => {
    const late = setTimeout(() => {
      tell(true)
      known()
    }, ms)
    void (async () => {
      for (let answered = false; !answered;)
        answered = await ask(LONG).then(
          () => true,
          () => pause(1000).then(() => false),
        )
      clearTimeout(late)
      asking = undefined
      tell(false)
      known()
    })()
  }))
}
